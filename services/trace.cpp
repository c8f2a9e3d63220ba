#include "services/trace.h"

#include <array>
#include <cerrno>
#include <cstdlib>

#include <pthread.h>
#include <sys/time.h>
#include <unistd.h>

#include "pipe_signal.h"
#include "services/records.h"
#include "standard_descriptors.h"

namespace zorp10 {
namespace {

constexpr int32 posix_thread = 8; // a detail bit

const char *tags(Way way)
{
    switch (way) {
    case Way::in: return "IN";
    case Way::out: return "OUT";
    case Way::in_out: return "IN,OUT";
    default: return "OUT,MALLOC";
    }
}

// A pipe opens when its reader has come, and no signal ends that wait.
std::FILE *open_target(const char *path)
{
    zorpcore::fill_standard_descriptors();
    std::FILE *target;
    while (!(target = std::fopen(path, "a")) && errno == EINTR) continue;
    return target;
}

// A block of the trace. It is formatted in memory, so that the trace lock is held only while it is written.
class Block {
public:
    Block() : detail_(tessary_core_get_dumpfile_detail_level()), stream_(open_memstream(&text_, &length_)) {}
    ~Block()
    {
        if (stream_) std::fclose(stream_);
        std::free(text_);
    }
    Block(const Block &) = delete;
    Block &operator=(const Block &) = delete;

    explicit operator bool() const { return stream_; }
    std::FILE *stream() const { return stream_; }
    int32 detail() const { return detail_; }

    void write(const char *target)
    {
        std::fputc('\n', stream_);
        std::fflush(stream_);
        tessary_core_take_dumpfile_mutex();
        write_to(target);
        tessary_core_give_dumpfile_mutex();
    }

private:
    void write_to(const char *target) const
    {
        const std::string_view name = target;
        std::FILE *const standard = name == "stderr" ? stderr : name == "-" || name == "stdout" ? stdout : nullptr;
        std::FILE *const to = standard ? standard : open_target(target);
        const zorpcore::NoPipeSignal quiet(to ? standard : stderr); // which is told of a failure, and else left alone
        if (!to) {
            std::fprintf(stderr, "TRPCDUMP[%s] : ERROR opening dumpfile\n", target);
            return;
        }
        write_header(to);
        std::fwrite(text_, 1, length_, to);
        if (!standard) std::fclose(to);
    }

    void write_header(std::FILE *to) const
    {
        timeval now{};
        gettimeofday(&now, nullptr);
        std::fprintf(to, "T=%ld.%06ld pid=%d ", now.tv_sec, now.tv_usec, getpid());
        if (detail_ & posix_thread) std::fprintf(to, "(ptid %ld) ", static_cast<long>(pthread_self()));
        std::fprintf(to, "(tid %d) \n", gettid());
    }

    int32 detail_;
    char *text_ = nullptr;
    std::size_t length_ = 0;
    std::FILE *stream_;
};

enum class Moment { entry, exit };

// Nobody knows what an output holds before the call has set it, so until then it is shown as if the caller had given none, and
// what an input points to by its address alone.
void write_parameters(Block &block, const Operation &operation, const Slot *arguments, Moment moment, bool outputs_set)
{
    const auto parameters = operation.parameters;
    std::array<Slot, max_parameters> shown;
    for (std::size_t i = 0; i < parameters.size(); ++i)
        if (outputs_set || !is_output(parameters[i])) shown[i] = arguments[i];
    const Values values(operation, shown.data());

    for (const Item &item : parameters) {
        std::fprintf(block.stream(), "  %s  (%s)\n", item.declaration, tags(item.way));
        if (moment == Moment::entry && is_output(item)) {
            std::fprintf(block.stream(), "    %s = (value is ignored during INPUT)\n", item.name);
        } else if (moment == Moment::exit && item.way == Way::in) {
            std::fprintf(block.stream(), "    %s = (value is unmodified during OUTPUT)\n", item.name);
        } else {
            const bool elsewhere = item.shape == Shape::pointer || item.shape == Shape::pointer_to_pointer;
            const bool known = outputs_set || !elsewhere || item.bound >= 0;
            values.write(block.stream(), item, known ? block.detail() : 0);
        }
    }
    std::fprintf(block.stream(), ") ;  /* %s */\n", operation.name);
}

void write_result(std::FILE *to, const Operation &operation, const Slot &result)
{
    switch (operation.returns) {
    case Operation::Returns::nothing: return;
    case Operation::Returns::result: {
        const auto value = result.as<TessaryResult>();
        const char *const name = operation.family->result_name(value);
        std::fprintf(to, "  TessaryResult return_value  (OUT)\n    return_value = %d (%s)\n", value, name ? name : "(null)");
        return;
    }
    case Operation::Returns::number: {
        const auto value = result.as<int32>();
        std::fprintf(to, "  int32 return_value  (OUT)\n    return_value = %d (0x%x)\n", value, value);
        return;
    }
    case Operation::Returns::pointer: {
        const auto value = result.as<void *>();
        std::fputs("  void * return_value  (OUT)\n", to);
        std::fprintf(to, value ? "    return_value = %p\n" : "    return_value = NULL\n", value);
        return;
    }
    case Operation::Returns::text: {
        const auto value = result.as<const char *>();
        std::fprintf(to, "  char *return_value  (OUT)\n    return_value = \"%s\"\n", value ? value : "(null)");
        return;
    }
    }
}

} // namespace

CallTrace::CallTrace(const Operation &operation, Layer layer, const char *target, int32 call_id)
    : operation_(operation), layer_(layer), target_(target ? target : "")
{
    if (on()) call_id_ = call_id ? call_id : tessary_core_get_dumpfile_counter();
}

void CallTrace::write_enter(const Slot *arguments) const
{
    Block block;
    if (!block) return;
    if (layer_ == Layer::nonblocking) {
        std::fprintf(block.stream(), "%s()  // <-- ENTER nonblocking function (call id %d)\n", operation_.name, call_id_);
    } else {
        std::fprintf(block.stream(), "%s(  // <-- ENTER outer wrapper (call id %d)\n", operation_.name, call_id_);
        write_parameters(block, operation_, arguments, Moment::entry, false);
    }
    block.write(target_.c_str());
}

void CallTrace::write_exit(const Slot *arguments, Slot result, Outputs outputs) const
{
    // Two layers see the outputs of a call on a ticket. The first one writes them.
    const bool pending = outputs == Outputs::pending;
    const bool two_layers = operation_.body != Operation::Body::local;
    const bool written = !pending && two_layers && tessary_core_set_dumpfile_exit_flag(call_id_, call_id_) == call_id_;

    Block block;
    if (!block) return;
    std::fprintf(block.stream(), "%s(  // <-- EXIT %s (call id %d)\n", operation_.name,
                 layer_ == Layer::nonblocking ? "nonblocking function" : "outer wrapper", call_id_);
    if (pending) {
        std::fputs("  /* EXIT parameters may not be initialized yet for this call which is asynchronous */\n) ;\n",
                   block.stream());
    } else if (written) {
        std::fprintf(block.stream(), "  /* EXIT parameters already dumped for call id %d */\n) ;\n", call_id_);
    } else {
        write_parameters(block, operation_, arguments, Moment::exit, outputs == Outputs::set);
        write_result(block.stream(), operation_, result);
    }
    block.write(target_.c_str());
}

} // namespace zorp10
