// The record of a found server, while it belongs to the library.
#pragma once

#include "api/shared/owned.h"

namespace zorp10 {

using Server = Owned<TessaryDiscoveredQuarnEx>;

// All of these throw std::bad_alloc when the library heap has no room.
Server new_server(std::string_view name);
void set_address(TessaryDiscoveredQuarnEx &server, std::string_view address);
void add_device(TessaryDiscoveredQuarnEx &server, std::string_view name); // all of the server's names must come so

} // namespace zorp10
