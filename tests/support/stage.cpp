#include "stage.h"

#include <stdexcept>
#include <utility>

#include <zorp10/init.h>

namespace {

void insist(TessaryResult result, const std::string &step)
{
    if (result != TESSARY_RESULT_OK) throw std::runtime_error(step + " answered " + std::to_string(result));
}

} // namespace

Connection::Connection(const printserver::PrintServer &server, const ConnectionOptions &options)
{
    insist(INIT_connect(server.address().c_str(), options.username, options.password, "press", nullptr, "trpc", server.port(), -1,
                        options.timeout, options.automatic ? 0 : 1, options.automatic, &handle_,
                        options.automatic ? static_cast<TessaryNBTicket *>(keeper_) : nullptr),
           "INIT_connect");
    if (options.automatic && !comes_back()) insist(keeper_.result(), "the automatic INIT_connect");
    if (options.encrypted) insist(INIT_encrypt(handle_, nullptr), "INIT_encrypt");
    if (options.copied_inputs) insist(INIT_copyNBInputBuffers(handle_, 1), "INIT_copyNBInputBuffers");
    if (options.dedicated_thread) insist(INIT_useDedicatedThread(handle_, nullptr), "INIT_useDedicatedThread");
}

Connection::~Connection()
{
    keeper_.end();
    if (handle_) INIT_disconnect(handle_, nullptr);
}

bool Connection::comes_back() { return nb_wait_for_progress(keeper_, 1, 0, 0) == 0; }

OpenSession::OpenSession(TessaryServerHandle *handle, Open *open, Close *close) : close_(close)
{
    insist(open(handle, &session_, nullptr), "the open of a session");
}

TessaryResult OpenSession::close() { return close_ ? std::exchange(close_, nullptr)(&session_, nullptr) : TESSARY_RESULT_OK; }

std::string left_behind_on(printserver::PrintServer &server)
{
    constexpr std::int32_t channel_status = 68898; // the connection's own
    std::string left;
    for (const std::string &call : server.sessions().open_ones()) left += "a session of " + call + "; ";
    for (const std::int32_t code : server.interests())
        if (code != channel_status) left += "an interest in " + std::to_string(code) + "; ";
    return left;
}
