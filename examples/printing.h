/* Prints a file, and shows all that the server says about the job. */
#include <zorp10/common.h>

TessaryResult print_a_poster(TessaryServerHandle *server);
