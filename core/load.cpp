// The core library beneath: this library runs on one version of it and on no other.
#include <cstdio>
#include <cstdlib>

#include "services/tag.h"
#include "layers.h"
#include "pipe_signal.h"
#include "zorpcore.h"

namespace {

constexpr char expected_core[] = "R3.6.043";

[[gnu::constructor]] void tessary_lib_init()
{
    if (tessary_core_check_lib_version(expected_core, zorp10::core_tag)) return;
    const zorpcore::NoPipeSignal quiet(stderr);
    std::fprintf(stderr, "\nERROR: tessary_core library version mismatch (%s, %s), Exiting!\n", expected_core,
                 tessary_core_report_version());
    std::exit(-1);
}

} // namespace

void trpc_blocking_tessary_load() { _tessary_initialize(); }

void trpc_blocking_tessary_unload() { _tessary_uninitialize(); }

void trpc_blocking_get_tessary_version(char *version)
{
    if (version) std::snprintf(version, TESSARY_VERSION_SIZE, "%s", tessary_core_report_version());
}

void trpc_blocking_tessary_setTraceHook(void (*callback)(char *, void *), void *local_state)
{
    tessary_trpc_trace_set_hook(callback, local_state);
}

void trpc_blocking_tessary_set_assert_callback(void (*callback)(char *, char *, int))
{
    tessary_core_set_assert_callback(callback);
}

// Nothing to avoid here: it stands for applications that also run where there is.
void trpc_blocking_avoid_broken_winsock_select() {}
