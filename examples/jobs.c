/*
 * Prints a line for each job, with all lookups in one session that is opened and closed here.
 */
#include "jobs.h"

#include <stdio.h>

#include <zorp10/jobm.h>
#include <zorp10/misc.h>

/* A job need not have an attribute, and may be gone by now. */
static void show_attribute(TessarySessionHandle *jobs, const char *job_id, const char *key, int width)
{
    char *value = NULL;
    /* The result is ignored because value starts as NULL, and a lookup that leaves it so prints
       "?". */
    JOBM_getJobAttribute(jobs, job_id, key, &value, NULL);
    /* The minus pads on the right: width 20 aligns the statuses behind short titles, and 0 adds
       nothing. */
    printf("  %-*s", width, value ? value : "?");
    tessary_free(value);
}

TessaryResult show_jobs(TessaryServerHandle *server)
{
    TessarySessionHandle jobs;
    TessaryResult result = JOBM_openSession(server, &jobs, NULL);
    if (result != TESSARY_RESULT_OK) return result;

    char **ids = NULL;
    int32 count = 0;
    result = JOBM_getAllJobs(&jobs, &ids, &count, NULL);
    if (result == TESSARY_RESULT_OK) printf("It holds %d jobs\n", count);
    for (int32 i = 0; result == TESSARY_RESULT_OK && i < count; ++i) {
        printf("  %s", ids[i]);
        show_attribute(&jobs, ids[i], "title", 20);
        show_attribute(&jobs, ids[i], "status", 0);
        printf("\n");
    }
    freeStringList(ids, count); /* also after a failure */

    JOBM_closeSession(&jobs, NULL);
    return result;
}
