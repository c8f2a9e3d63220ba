#pragma once

#include "api/shared/credentials.h"

namespace zorp10 {

// Makes a call that carries the handle's login, with its other inputs, and waits for it.
template <class Call, class... Inputs>
TessaryResult call_as_user(Call *call, TessaryServerHandle *server, Inputs... inputs)
{
    if (!server) return TESSARY_RESULT_INVALID_HANDLE;
    const Credentials login = credentials_of(server);
    return call(server, login.username.get(), login.password.get(), inputs..., nullptr);
}

} // namespace zorp10
