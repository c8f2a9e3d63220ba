// What a server shows to its TLS clients: a certificate for its address and localhost, signed by an authority of its own. Both
// are made at start, and the keys never leave the process.
#pragma once

#include <memory>
#include <string>

#include <openssl/ssl.h>

namespace printserver {

class Certificate {
public:
    explicit Certificate(const std::string &address);
    ~Certificate();
    Certificate(const Certificate &) = delete;
    Certificate &operator=(const Certificate &) = delete;

    SSL_CTX *context() const { return context_.get(); }
    const std::string &authority_file() const { return file_; } // what clients must trust; goes away with this object

private:
    struct Free {
        void operator()(SSL_CTX *context) const { SSL_CTX_free(context); }
    };
    std::unique_ptr<SSL_CTX, Free> context_;
    std::string file_;
};

} // namespace printserver
