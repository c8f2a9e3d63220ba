/*
 * Makes a P-256 authority and a localhost certificate signed by it, all in memory, and loads the
 * second with its key into a TLS server context. The authority is built first because the server's
 * certificate takes its issuer name, key identifier and signature from it. Only the authority's
 * certificate, without a key, is written to a temporary file, which the destructor removes. A
 * failed check() ends construction with an exception.
 */
#include "certificate.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <stdexcept>

#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace printserver {

namespace {

struct Free {
    void operator()(EVP_PKEY *key) const { EVP_PKEY_free(key); }
    void operator()(X509 *certificate) const { X509_free(certificate); }
    void operator()(X509_EXTENSION *extension) const { X509_EXTENSION_free(extension); }
};
using Key = std::unique_ptr<EVP_PKEY, Free>;
using Signed = std::unique_ptr<X509, Free>;

void check(bool done)
{
    if (!done) throw std::runtime_error("the print server can't make its certificate");
}

// The context tells OpenSSL whose keys the words in value refer to: "hash" is computed from the
// certificate's own public key, "keyid" is taken from the issuer. So the public key must be set
// before this is called.
void extend(X509 *certificate, X509 *issuer, int kind, const char *value)
{
    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
    const std::unique_ptr<X509_EXTENSION, Free> extension(X509V3_EXT_conf_nid(nullptr, &context, kind, value));
    check(extension && X509_add_ext(certificate, extension.get(), -1) == 1);
}

// Valid from yesterday, whatever the clocks say, and for a year.
Signed start_certificate(const char *name, long serial, EVP_PKEY *key, X509 *issuer)
{
    constexpr long day = 24 * 60 * 60;
    Signed certificate(X509_new());
    check(certificate && key && X509_set_version(certificate.get(), X509_VERSION_3) == 1);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), serial);
    // The offsets are seconds from now: -86400 for the start, 365 * 86400 for the end.
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -day);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 365 * day);
    X509_NAME *const subject = X509_get_subject_name(certificate.get());
    check(X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char *>(name), -1, -1, 0) == 1);
    // Without an issuer the certificate names itself as issuer, which makes it a root.
    check(X509_set_issuer_name(certificate.get(), issuer ? X509_get_subject_name(issuer) : subject) == 1);
    check(X509_set_pubkey(certificate.get(), key) == 1);
    return certificate;
}

std::string write_to_file(X509 *certificate)
{
    // mkstemp puts the real name in place of the six X, so path is right only after the call.
    std::string path = std::filesystem::temp_directory_path() / "zorp10-printserver-XXXXXX";
    const int number = ::mkstemp(path.data());
    std::FILE *const file = number < 0 ? nullptr : ::fdopen(number, "w");
    check(file);
    const bool written = PEM_write_X509(file, certificate) == 1;
    // fclose stands first so that the file is closed even when writing failed. Its own result
    // counts too, since buffered bytes may be written only here.
    check(std::fclose(file) == 0 && written);
    return path;
}

} // namespace

Certificate::Certificate(const std::string &address) : context_(SSL_CTX_new(TLS_server_method()))
{
    const Key authority_key(EVP_EC_gen("P-256"));
    const Signed authority = start_certificate("zorp10 stand-in authority", 1, authority_key.get(), nullptr);
    extend(authority.get(), authority.get(), NID_basic_constraints, "critical,CA:TRUE");
    extend(authority.get(), authority.get(), NID_key_usage, "critical,keyCertSign");
    extend(authority.get(), authority.get(), NID_subject_key_identifier, "hash");
    // Signing comes last: the signature covers the extensions, and one added later would make it
    // invalid.
    check(X509_sign(authority.get(), authority_key.get(), EVP_sha256()) > 0);

    const Key key(EVP_EC_gen("P-256"));
    const Signed own = start_certificate("localhost", 2, key.get(), authority.get());
    extend(own.get(), authority.get(), NID_subject_alt_name, ("DNS:localhost,IP:" + address).c_str());
    extend(own.get(), authority.get(), NID_ext_key_usage, "serverAuth");
    extend(own.get(), authority.get(), NID_authority_key_identifier, "keyid");
    check(X509_sign(own.get(), authority_key.get(), EVP_sha256()) > 0);

    // The context takes its own references to both, so the local key and certificate may be freed
    // on return.
    check(context_ && SSL_CTX_use_certificate(context_.get(), own.get()) == 1 &&
          SSL_CTX_use_PrivateKey(context_.get(), key.get()) == 1);
    file_ = write_to_file(authority.get());
}

Certificate::~Certificate() { ::unlink(file_.c_str()); }

} // namespace printserver
