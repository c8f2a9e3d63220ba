#include "printing.h"

#include <semaphore.h>
#include <stdio.h>
#include <string.h>

#include <zorp10/dl.h>
#include <zorp10/jobm.h>
#include <zorp10/nb.h>

#include "poster.h"

/* Callbacks run on a thread of the library. This one tells the main thread when a job has begun, and when it is done. */
static void show_status(TessaryJobEvent *event, void *milestone)
{
    const TessaryAttributes *const changed = event->attributes;
    for (int32 i = 0; changed && i < changed->num_attributes; ++i) {
        const char *const status = changed->values[i];
        if (strcmp(changed->keys[i], "status") != 0 || !status) continue;
        printf("  %s is %s\n", event->JobID, status);
        if (strcmp(status, "spooling") == 0 || strcmp(status, "done printing") == 0) sem_post(milestone);
    }
}

static void show_message(TessaryBackchannelEvent *event, void *unused)
{
    (void)unused;
    printf("  %s says: %s\n", event->JobID, event->buf ? event->buf : "");
}

/* A subscription runs until its ticket is cancelled, and is live once that has counted 1. */
static TessaryResult wait_until_live(TessaryResult started, TessaryNBTicket *ticket)
{
    return started == TESSARY_RESULT_OK ? NB_waitForProgress(ticket, 0, 1) : started;
}

static TessaryResult show_results(TessarySessionHandle *job)
{
    printf("  results: ");
    for (int32 ended = 0; !ended;) {
        char text[256];
        int32 length = sizeof text;
        const TessaryResult result = DL_readResultBuffer(job, text, &length, &ended, NULL);
        if (result != TESSARY_RESULT_OK) return result;
        fwrite(text, 1, (size_t)length, stdout);
    }
    return TESSARY_RESULT_OK;
}

static TessaryResult fill_job(TessarySessionHandle *job, const char *path, sem_t *milestone)
{
    char id[64];
    TessaryResult result = DL_getJobID(job, id, NULL);
    if (result != TESSARY_RESULT_OK) return result;
    sem_wait(milestone); /* here and below only to keep the lines on the screen in order */
    printf("  the new job's ID is %s\n", id);

    TessaryNBTicket ticket;
    NB_zero(&ticket);
    result = wait_for("sending", DL_writeFile(job, path, &ticket), &ticket);
    if (result == TESSARY_RESULT_OK) result = DL_endData(job, NULL);
    if (result != TESSARY_RESULT_OK) return result;
    sem_wait(milestone);
    return show_results(job); /* they can only be read before the close */
}

static TessaryResult print(TessaryServerHandle *server, sem_t *milestone)
{
    printf("Printing it\n");
    TessarySessionHandle job;
    TessaryResult result = DL_openSession(server, "direct", "Poster", "operator", &job, NULL);
    if (result != TESSARY_RESULT_OK) return result;

    const char *const path = draw_poster();
    result = fill_job(&job, path, milestone);
    remove(path);
    if (result == TESSARY_RESULT_OK) return DL_closeSession(&job, NULL);
    DL_cancel(&job, NULL); /* nobody knows how much of the file it holds */
    return result;
}

TessaryResult print_a_poster(TessaryServerHandle *server)
{
    TessarySessionHandle jobs;
    TessaryResult result = JOBM_openSession(server, &jobs, NULL);
    if (result != TESSARY_RESULT_OK) return result;

    sem_t milestone;
    sem_init(&milestone, 0, 0);
    TessaryNBTicket events;
    TessaryNBTicket messages;
    NB_zero(&events);
    NB_zero(&messages);
    result = wait_until_live(JOBM_getEventsEx(&jobs, 0, show_status, &milestone, &events), &events);
    if (result == TESSARY_RESULT_OK)
        result = wait_until_live(DL_readBackchannelEvents(server, NULL, show_message, NULL, &messages), &messages);
    if (result == TESSARY_RESULT_OK) result = print(server, &milestone);

    NB_cancel_block_destroy(&messages);
    NB_cancel_block_destroy(&events);
    sem_destroy(&milestone);
    JOBM_closeSession(&jobs, NULL);
    return result;
}
