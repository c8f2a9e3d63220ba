/* A first application: connects to a print server, asks what it is and what it can do, lists its jobs,
 * transfers a file, prints one, and leaves. */
#include <stdio.h>

#include <zorp10/feat.h>
#include <zorp10/init.h>
#include <zorp10/misc.h>
#include <zorp10/server.h>

#include "files.h"
#include "jobs.h"
#include "print_server.h"
#include "printing.h"

static int fail(const char *what, TessaryResult result)
{
    const char *const words = trpc_enum_TessaryResult_get_description(result); /* NULL for a code of the server's own */
    fprintf(stderr, "%s: %s (%d)\n", what, words ? words : "", result);
    return 1;
}

int main(void)
{
    const int32 port = start_print_server(); /* yours has the default one, -1 */

    /* Every operation answers a TessaryResult. A NULL in its last place waits for the call's end. */
    TessaryServerHandle *server = NULL;
    TessaryResult result =
        INIT_connect("127.0.0.1", "operator", "letterpress", "example", NULL, "trpc", port, -1, 10, 1, 0, &server, NULL);
    if (result != TESSARY_RESULT_OK) return fail("No connection", result);

    /* What an operation hands out is yours, until you give it back. */
    TessaryServerInfo *info = NULL;
    result = SERVER_getInfo(server, &info, NULL);
    if (result != TESSARY_RESULT_OK) return fail("No information", result);
    printf("Connected to \"%s\", version %s\n", info->name, info->version);
    SERVER_freeInfo(server, info, NULL);

    char **features = NULL;
    char **values = NULL;
    int32 count = 0;
    result = FEAT_getFeatureList(server, &features, &values, &count, NULL);
    if (result != TESSARY_RESULT_OK) return fail("No features", result);
    for (int32 i = 0; i < count && i < 2; ++i) printf("  %s: %s\n", features[i], values[i]);
    if (count > 2) printf("  and %d more features\n", count - 2);
    freeStringList(features, count);
    freeStringList(values, count);

    result = show_jobs(server);
    if (result != TESSARY_RESULT_OK) return fail("No jobs", result);

    result = transfer_a_poster(server);
    if (result != TESSARY_RESULT_OK) return fail("No transfer", result);

    result = print_a_poster(server);
    if (result != TESSARY_RESULT_OK) return fail("No print", result);

    INIT_disconnect(server, NULL);
    return 0;
}
