/* Calls nothing of the core itself, so that the library has to find it. Needs no server. */
#include <zorp10/auth.h>

int main(void)
{
    const int takes_good = AUTH_analyzePassword("letterpress") == TESSARY_RESULT_OK;
    const int refuses_short = AUTH_analyzePassword("press") == TESSARY_RESULT_AUTH_PWD_LIMIT_FAIL;
    return takes_good && refuses_short ? 0 : 1;
}
