/*
 * Sends a generated file to the server, prints its entry in the server's listing and fetches it
 * back over the same local path. One session and one ticket serve both transfers, in turn.
 */
#include "files.h"

#include <stdio.h>
#include <string.h>

#include <zorp10/ft.h>
#include <zorp10/nb.h>

#include "poster.h"

static void show_file(TessarySessionHandle *files, const char *folder, const char *name)
{
    TessaryDirList *list = NULL;
    if (FT_dirList(files, folder, &list, NULL) != TESSARY_RESULT_OK || !list) return;
    for (int32 i = 0; i < list->num_elements; ++i)
        if (strcmp(list->elements[i], name) == 0) printf("  the server lists %s with %ld bytes\n", name, (long)list->fsize[i]);
    FT_freeDirList(files->server_handle, list, NULL);
}

TessaryResult transfer_a_poster(TessaryServerHandle *server)
{
    printf("Copying a poster there and back\n");
    TessarySessionHandle files;
    TessaryResult result = FT_openSession(server, &files, NULL);
    if (result != TESSARY_RESULT_OK) return result;

    const char *const path = draw_poster();
    TessaryNBTicket ticket;
    /* The ticket must be zeroed before its first use, since its ID is arbitrary until then. */
    NB_zero(&ticket);
    result = wait_for("upload", FT_putFile(&files, path, "/poster.txt", &ticket), &ticket);
    show_file(&files, "/", "poster.txt");
    /* A failed upload skips only the download; the removal and the close still follow. */
    if (result == TESSARY_RESULT_OK) result = wait_for("download", FT_getFile(&files, "/poster.txt", path, &ticket), &ticket);
    remove(path);
    FT_closeSession(&files, NULL);
    return result;
}
