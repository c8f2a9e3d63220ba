#include "files.h"

#include <stdio.h>

#include <zorp10/ft.h>
#include <zorp10/nb.h>

static void show_progress(char *ticket)
{
    float32 percent = 0;
    NB_checkTicket((TessaryNBTicket *)ticket, &percent, NULL, NULL);
    printf(" %.0f%%", percent);
    fflush(stdout);
}

/* With a ticket a call only starts, and the ticket tells how far it is. */
static TessaryResult wait_for(const char *what, TessaryResult started, TessaryNBTicket *ticket)
{
    TessaryResult result = started;
    if (started != TESSARY_RESULT_OK) return result;
    printf("%s:", what);
    NB_registerProgressCallback(ticket, 20, 0, ticket, show_progress);
    NB_blockAndCheck(ticket, &result);
    NB_destroy(ticket);
    printf("\n");
    return result;
}

static void show_folder(TessarySessionHandle *files, const char *folder)
{
    TessaryDirList *list = NULL;
    if (FT_dirList(files, folder, &list, NULL) != TESSARY_RESULT_OK || !list) return;
    for (int32 i = 0; i < list->num_elements; ++i) printf("  %s, %ld bytes\n", list->elements[i], (long)list->fsize[i]);
    FT_freeDirList(files->server_handle, list, NULL);
}

static void draw_poster(const char *path)
{
    FILE *const poster = fopen(path, "w");
    for (int line = 0; poster && line < 20000; ++line) fprintf(poster, "%*s\n", 40 + line % 41, "zorp10");
    if (poster) fclose(poster);
}

TessaryResult transfer_a_poster(TessaryServerHandle *server)
{
    TessarySessionHandle files;
    TessaryResult result = FT_openSession(server, &files, NULL);
    if (result != TESSARY_RESULT_OK) return result;

    const char *const path = "zorp10-poster.txt";
    TessaryNBTicket ticket;
    NB_zero(&ticket);
    draw_poster(path);
    result = wait_for("Upload", FT_putFile(&files, path, "/poster.txt", &ticket), &ticket);
    show_folder(&files, "/");
    if (result == TESSARY_RESULT_OK) result = wait_for("Download", FT_getFile(&files, "/poster.txt", path, &ticket), &ticket);
    remove(path);
    FT_closeSession(&files, NULL);
    return result;
}
