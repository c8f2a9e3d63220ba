/* Lists the server's jobs with their titles and states. */
#include <zorp10/common.h>

TessaryResult show_jobs(TessaryServerHandle *server);
