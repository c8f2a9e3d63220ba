// The user name and password with which a handle's sessions are opened. They may be revised while calls read them.
#pragma once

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
    tessary_copy_credentials(handle, &username, &password);
    return {CoreBlock(username), CoreBlock(password)};
}

inline void set_credentials(TessaryServerHandle *handle, const char *username, const char *password)
{
    tessary_replace_credentials(handle, username, password);
}

} // namespace zorp10
