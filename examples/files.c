#include "files.h"

#include <stdio.h>

#include <zorp10/ft.h>
#include <zorp10/nb.h>

#include "poster.h"

static void show_folder(TessarySessionHandle *files, const char *folder)
{
    TessaryDirList *list = NULL;
    if (FT_dirList(files, folder, &list, NULL) != TESSARY_RESULT_OK || !list) return;
    for (int32 i = 0; i < list->num_elements; ++i) printf("  %s, %ld bytes\n", list->elements[i], (long)list->fsize[i]);
    FT_freeDirList(files->server_handle, list, NULL);
}

TessaryResult transfer_a_poster(TessaryServerHandle *server)
{
    TessarySessionHandle files;
    TessaryResult result = FT_openSession(server, &files, NULL);
    if (result != TESSARY_RESULT_OK) return result;

    const char *const path = draw_poster();
    TessaryNBTicket ticket;
    NB_zero(&ticket);
    result = wait_for("Upload", FT_putFile(&files, path, "/poster.txt", &ticket), &ticket);
    show_folder(&files, "/");
    if (result == TESSARY_RESULT_OK) result = wait_for("Download", FT_getFile(&files, "/poster.txt", path, &ticket), &ticket);
    remove(path);
    FT_closeSession(&files, NULL);
    return result;
}
