#pragma once

#include <string>
#include <vector>

namespace zorpcore {

// OpenSSL has one queue of errors for each thread, and takes any that it finds there for those of its latest step. While this
// lives the queue is ours, and begins empty. Then the application, which may use OpenSSL itself, finds it as it was.
class OwnErrors {
public:
    OwnErrors();
    ~OwnErrors();
    OwnErrors(const OwnErrors &) = delete;
    OwnErrors &operator=(const OwnErrors &) = delete;

private:
    struct Error {
        unsigned long code;
        std::string file;
        int line;
        std::string function;
        std::string data;
    };
    std::vector<Error> applications_;
};

} // namespace zorpcore
