// The user name and password with which a handle's sessions are opened. They may be revised while calls read them.
// Without memory all of these throw std::bad_alloc, so that nothing is done in the name of nobody.
#pragma once

#include <new>

#include "services/call.h"

namespace zorp10 {

struct Credentials {
    CoreBlock username;
    CoreBlock password;
};

// Copies. A text that isn't there stays NULL.
inline Credentials credentials_of(TessaryServerHandle *handle)
{
    char *username = nullptr;
    char *password = nullptr;
    if (tessary_copy_credentials(handle, &username, &password) != 0) throw std::bad_alloc();
    return {CoreBlock(username), CoreBlock(password)};
}

inline void set_credentials(TessaryServerHandle *handle, const char *username, const char *password)
{
    if (tessary_replace_credentials(handle, username, password) != 0) throw std::bad_alloc();
}

// Makes a call that takes the handle's login ahead of its other arguments, and waits for it.
template <class Call, class... Arguments>
TessaryResult call_as_user(Call *call, TessaryServerHandle *server, Arguments... arguments)
{
    if (!server) return TESSARY_RESULT_INVALID_HANDLE;
    const Credentials login = credentials_of(server);
    return call(server, login.username.get(), login.password.get(), arguments..., nullptr);
}

} // namespace zorp10
