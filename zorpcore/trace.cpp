// What the core tells developers: its debug trace, failed checks, the settings of the call trace; and version, time and text.
//
// Environment: ZORP_TRACE is the call trace's target, ZORP_TRACE_DETAIL its detail bits, ZORP_DEBUG the debug mask.
#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <limits>
#include <mutex>
#include <set>
#include <string>

#include "pipe_signal.h"
#include "zorpcore.h"

namespace {

constexpr char version[] = "R3.6.043";
static_assert(sizeof version <= ZORPCORE_VERSION_SIZE);

int32 number_from_environment(const char *name)
{
    const char *text = std::getenv(name);
    return text ? static_cast<int32>(std::strtol(text, nullptr, 0)) : 0;
}

// A copy that lasts as long as the process: readers hold on to a target that has been replaced. NULL for no text.
const char *kept_target(const char *text)
{
    static std::mutex lock;
    static auto &targets = *new std::set<std::string>;
    if (!text || !*text) return nullptr;
    const std::lock_guard held(lock);
    return targets.insert(text).first->c_str();
}

std::atomic<const char *> call_trace_target{kept_target(std::getenv("ZORP_TRACE"))};
std::atomic<int32> call_trace_detail{number_from_environment("ZORP_TRACE_DETAIL")};
std::atomic<int32> debug_mask{number_from_environment("ZORP_DEBUG")};
std::mutex call_trace_lock;

struct DebugHook {
    void (*function)(char *line, void *state) = nullptr;
    void *state = nullptr;
};
std::mutex hook_lock;
DebugHook debug_hook;
std::atomic<void (*)(char *, char *, int)> assert_callback;

std::string formatted(const char *format, std::va_list arguments)
{
    std::va_list again;
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, again);
    va_end(again);
    std::string text(length > 0 ? static_cast<std::size_t>(length) : 0, '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}

} // namespace

// --- Debug trace.

void tessary_trace1(const char *source, int32 line, const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    std::string text = formatted(format, arguments);
    va_end(arguments);
    if (source) text.insert(0, std::string(source) + ":" + std::to_string(line) + ": ");

    hook_lock.lock();
    const DebugHook hook = debug_hook;
    hook_lock.unlock(); // a hook may trace
    if (hook.function) return hook.function(text.data(), hook.state);
    const zorpcore::NoPipeSignal quiet(stderr);
    std::fputs(text.c_str(), stderr);
}

void tessary_trpc_trace_set_hook(void (*hook)(char *line, void *state), void *state)
{
    const std::lock_guard held(hook_lock);
    debug_hook = {hook, state};
}

void tessary_perror(const char *text) { tessary_trace1(nullptr, 0, "%s: %m\n", text); }

int32 trpc_tessary_global_get_debug_bitmask(void) { return debug_mask; }
void trpc_tessary_global_set_debug_bitmask(int32 mask) { debug_mask = mask; }

void tessary_core_set_assert_callback(void (*callback)(char *expression, char *source, int line)) { assert_callback = callback; }

void tessary_core_do_assert(const char *expression, const char *source, int32 line)
{
    if (const auto callback = assert_callback.load())
        callback(const_cast<char *>(expression), const_cast<char *>(source), line);
    else
        tessary_trace1(source, line, "check failed: %s\n", expression);
}

// --- Call trace.

const char *trpc_tessary_global_get_dumpfile(void) { return call_trace_target.load(std::memory_order_acquire); }
void trpc_tessary_global_set_dumpfile(const char *target) { call_trace_target = kept_target(target); }

int32 tessary_core_get_dumpfile_counter(void)
{
    static std::atomic<uint64> drawn;
    return static_cast<int32>(drawn++ % std::numeric_limits<int32>::max()) + 1;
}

int32 tessary_core_get_dumpfile_detail_level(void) { return call_trace_detail; }
void tessary_core_set_dumpfile_detail_level(int32 bits) { call_trace_detail = bits; }
void tessary_core_take_dumpfile_mutex(void) { call_trace_lock.lock(); }
void tessary_core_give_dumpfile_mutex(void) { call_trace_lock.unlock(); }

int32 tessary_core_set_dumpfile_exit_flag(int32 call_id, int32)
{
    // A call asks right after it has marked, if it asks at all, so its mark may make room for that of a much later call.
    static std::array<std::atomic<int32>, 4096> marks;
    return marks[static_cast<uint32>(call_id) % marks.size()].exchange(call_id) == call_id ? call_id : 0;
}

// --- Version, time and text.

int32 tessary_core_check_lib_version(const char *expected_version, const char *)
{
    return expected_version && std::strcmp(expected_version, version) == 0;
}

const char *tessary_core_report_version(void) { return version; }

// The core is ready once it is loaded, and its idle threads end by themselves.
int32 _tessary_initialize(void) { return 0; }
int32 _tessary_uninitialize(void) { return 0; }

int64 tessary_core_time(int64 *seconds)
{
    const int64 now = std::time(nullptr);
    if (seconds) *seconds = now;
    return now;
}

char tessary_printable_char(uint8 byte) { return byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.'; }
