/*
 * Writes a text file under /tmp for the examples to send, and follows a started call to its end
 * while printing percentages.
 */
#include "poster.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <zorp10/nb.h>

const char *draw_poster(void)
{
    /* Static, so the path outlives the call; the next call overwrites it. */
    static char path[32];
    FILE *const poster = fdopen(mkstemp(strcpy(path, "/tmp/zorp10-poster-XXXXXX")), "w");
    for (int line = 0; poster && line < 20000; ++line) fprintf(poster, "%*s\n", 40 + line % 41, "zorp10");
    if (poster) fclose(poster);
    return path;
}

static void show_progress(char *ticket)
{
    float32 percent = 0;
    NB_checkTicket((TessaryNBTicket *)ticket, &percent, NULL, NULL);
    printf(" %.0f%%", percent);
    fflush(stdout);
}

TessaryResult wait_for(const char *what, TessaryResult started, TessaryNBTicket *ticket)
{
    TessaryResult result = started;
    if (started != TESSARY_RESULT_OK) return result;
    printf("  %s:", what);
    /* The ticket is its own local_state, which show_progress casts back. */
    NB_registerProgressCallback(ticket, 20, 0, ticket, show_progress);
    NB_blockAndCheck(ticket, &result);
    /* Destroying zeroes the ticket, so the result is read first. */
    NB_destroy(ticket);
    printf("\n");
    return result;
}
