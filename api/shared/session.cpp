#include "api/shared/session.h"

#include <limits>
#include <utility>

#include "api/shared/results.h"

namespace zorp10 {
namespace {

constexpr int32 no_session = std::numeric_limits<int32>::min(); // stays when no reply brings an ID

} // namespace

Session::Session(TessaryServerHandle *server, Open *open, Close *close)
    : Session([=](TessarySessionHandle *handle) { return open(server, handle, nullptr); }, close)
{
}

Session::Session(const std::function<TessaryResult(TessarySessionHandle *)> &open, Close *close)
    : handle_{.session_id = no_session, .server_handle = nullptr}, close_(close), result_(open(&handle_))
{
    result_ = with_output(result_, handle_.session_id != no_session);
    is_open_ = !failed(result_);
}

TessaryResult Session::close_with(Close *close)
{
    return std::exchange(is_open_, false) ? close(&handle_, nullptr) : TESSARY_RESULT_OK;
}

} // namespace zorp10
