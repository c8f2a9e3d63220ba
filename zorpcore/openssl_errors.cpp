/*
 * Moves the thread's OpenSSL errors into a vector, and on destruction puts them back as new queue
 * entries, oldest first.
 */
#include "openssl_errors.h"

#include <openssl/err.h>

namespace zorpcore {

OwnErrors::OwnErrors()
{
    const char *file = "";
    const char *function = "";
    const char *data = "";
    int line = 0;
    while (const unsigned long code = ERR_get_error_all(&file, &line, &function, &data, nullptr))
        applications_.push_back({code, file, line, function, data});
}

OwnErrors::~OwnErrors()
{
    ERR_clear_error();
    for (const Error &error : applications_) {
        ERR_new();
        ERR_set_debug(error.file.c_str(), error.line, error.function.c_str());
        // The text goes through "%s", or a percent sign in it would be taken for a format.
        ERR_set_error(ERR_GET_LIB(error.code), ERR_GET_REASON(error.code), error.data.empty() ? nullptr : "%s",
                      error.data.c_str());
    }
}

} // namespace zorpcore
