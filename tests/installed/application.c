/* Calls nothing of the core itself, so that the library has to find it. Needs no server. */
#include <zorp10/auth.h>
#include <zorp10/discov.h>

/* The library exports a helper of this name, and must go on calling its own. */
int is_host_local(void) { return 0; }

int main(void)
{
    const int takes_good = AUTH_analyzePassword("letterpress") == TESSARY_RESULT_OK;
    const int refuses_short = AUTH_analyzePassword("press") == TESSARY_RESULT_AUTH_PWD_LIMIT_FAIL;
    int32 is_local = 0;
    DISCOV_isHostLocal("127.0.0.1", &is_local, 0);
    return takes_good && refuses_short && is_local ? 0 : 1;
}
