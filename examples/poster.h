/* A file to send, and the progress of sending it. */
#include <zorp10/common.h>

/* Gives its path. Remove it afterwards. */
const char *draw_poster(void);

/* With a ticket a call only starts, and the ticket tells how far it is. Shows that, and gives the call's result. */
TessaryResult wait_for(const char *what, TessaryResult started, TessaryNBTicket *ticket);
