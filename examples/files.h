/* Uploads a file, lists it on the server and downloads it again. */
#include <zorp10/common.h>

TessaryResult transfer_a_poster(TessaryServerHandle *server);
