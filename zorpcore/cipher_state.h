// A connection's cipher state as callers of the core pass it around: the C record is the head of this object, and whoever
// gets one from outside may rely on that, since only the core makes them.
#pragma once

#include "cipher.h"
#include "zorpcore.h"

namespace zorpcore {

struct CipherState : zorpcore_cipher {
    std::shared_ptr<Cipher> cipher;
};

} // namespace zorpcore
