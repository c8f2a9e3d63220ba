// Standard input, output and error, without which scripts and services may start a program.
#pragma once

#include <fcntl.h>
#include <unistd.h>

namespace zorpcore {

// The system gives the place of a missing one to whatever is opened next, and a socket or a file there gets what the process
// writes to standard error. So before a connection, and before what may be opened without one, the null device takes these
// places.
inline void fill_standard_descriptors()
{
    int number;
    while ((number = open("/dev/null", O_RDWR)) >= 0 && number <= STDERR_FILENO) continue;
    if (number >= 0) close(number);
}

} // namespace zorpcore
