// The record of a found server, while it belongs to the library.
#pragma once

#include <memory>
#include <string_view>

#include "layers.h"

namespace zorp10 {

struct ReleaseServer {
    void operator()(TessaryDiscoveredQuarnEx *server) const { trpc_blocking_DISCOV_freeDiscoveredQuarnEx(server, nullptr); }
};
using Server = std::unique_ptr<TessaryDiscoveredQuarnEx, ReleaseServer>;

// All of these throw std::bad_alloc when the library heap has no room.
template <class T>
T *new_array(std::size_t count) // of zeros; NULL for none
{
    if (count == 0) return nullptr;
    void *const block = tessary_core_calloc(static_cast<int32>(count), sizeof(T));
    return block ? static_cast<T *>(block) : throw std::bad_alloc();
}
char *new_text(std::string_view text);
Server new_server(std::string_view name);
void set_address(TessaryDiscoveredQuarnEx &server, std::string_view address);
void add_device(TessaryDiscoveredQuarnEx &server, std::string_view name); // all of the server's names must come so

} // namespace zorp10
