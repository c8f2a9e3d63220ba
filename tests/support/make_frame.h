// A frame by itself, for those who speak the protocol without the library.
#pragma once

#include "protocol.h"

template <class Write>
zorpcore::Bytes make_frame(zorpcore::protocol::Kind kind, std::uint32_t call, Write write)
{
    using zorpcore::protocol::Header;
    zorpcore::Bytes frame(Header::size);
    zorpcore::Writer to(frame);
    write(to);
    Header{static_cast<std::uint32_t>(frame.size() - Header::size), kind, call}.write(frame.data());
    return frame;
}
