/*
 * Sets up a server handle by hand: a connection from the core, a record, then the packager that
 * ties them together. Replacing the connection and the destructor take the packager off before
 * they disconnect.
 */
#include "connected.h"

#include "api/connection/connection_record.h"

Connected::Connected(const printserver::PrintServer &server, int32 version)
{
    const int32 uid = tessary_trpc_io_initialize("127.0.0.1", server.port(), &version, 5, 0, 0);
    // Thrown before there is a record or packager, as the destructor doesn't run for a constructor
    // that throws.
    if (uid <= 0) throw std::runtime_error("no connection to the print server: " + std::to_string(uid));
    record_ = zorp10::create_or_set_new_tshx(&handle_, "127.0.0.1", "trpc", nullptr, server.port());
    record_->fubar = 0;
    handle_.uid = uid;
    handle_.trpc_version = version;
    handle_.timeout_seconds = 10;
    handle_.self = &handle_;
    tessary_init_packager(&handle_, record_);
}

void Connected::replace_connection(const printserver::PrintServer &server)
{
    tessary_uninit_packager(&handle_, record_, 0);
    tessary_trpc_io_disconnect(handle_.uid);
    // A copy, since the core gets its address and may write to it.
    int32 version = handle_.trpc_version;
    tessary_set_connection(&handle_, tessary_trpc_io_initialize("127.0.0.1", server.port(), &version, 5, 0, 0));
    tessary_init_packager(&handle_, record_);
    tessary_renew_interests(&handle_);
}

Connected::~Connected()
{
    tessary_uninit_packager(&handle_, record_, 1);
    tessary_trpc_io_disconnect(handle_.uid);
    zorp10::release_tshx(record_);
    for (char *const text : {handle_.hostname, handle_.username, handle_.password}) tessary_core_free(text);
}
