/* A small print server for the examples. */
#ifndef PRINT_SERVER_H
#define PRINT_SERVER_H

#include <zorp10/common.h>

/* Starts it beside this program, which it ends with. Gives its port on this machine. */
int32 start_print_server(void);

#endif
