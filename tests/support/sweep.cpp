#include "sweep.h"

#include <future>

#include <zorp10/init.h>

#include "catalogue.h"
#include "comes_true.h"

using printserver::Answer;
using printserver::Bend;
using printserver::Received;

namespace {

#if defined(__SANITIZE_ADDRESS__)
constexpr std::optional<std::size_t> sanitizers_share = 0;
#elif defined(__SANITIZE_THREAD__)
constexpr std::optional<std::size_t> sanitizers_share = 1;
#else
constexpr std::optional<std::size_t> sanitizers_share;
#endif

// Most of a round is the pause before a repetition. Each takes a dozen descriptors. Under a sanitizer its stage takes so much
// processor time that more of them at once would starve the other tests.
constexpr std::size_t rounds_at_once = sanitizers_share ? 16 : 48;

// The plain build plays every round. Of a sweep with many faults each sanitizer plays another third, which still has every
// request and, from three requests on, every fault.
bool is_played(std::size_t request, std::size_t fault, std::size_t faults)
{
    return !sanitizers_share || faults <= 3 || (request + fault) % 3 == sanitizers_share;
}

const char *name_of(Fault fault)
{
    switch (fault) {
    case Fault::none: return "without a fault";
    case Fault::cut_before_work: return "cut before its work";
    case Fault::cut_after_work: return "cut after its work";
    case Fault::refusal: return "refused";
    case Fault::restart_before_work: return "with a restart before its work";
    case Fault::restart_after_work: return "with a restart after its work";
    case Fault::late_reply: return "answered too late";
    case Fault::no_reply: return "without a reply";
    case Fault::no_outputs: return "without its outputs";
    case Fault::gone: return "with the server gone and a cancel";
    }
    return "";
}

bool is_read(const Received &call)
{
    const printserver::CatalogueEntry *const entry = printserver::catalogue_entry(call.name);
    return entry && std::ranges::any_of(entry->parameters, &printserver::Parameter::output);
}

bool is_write(const Received &call)
{
    const printserver::CatalogueEntry *const entry = printserver::catalogue_entry(call.name);
    return entry && !entry->verdict && !call.one_way && !is_read(call);
}

bool can_befall(Fault fault, const Received &call)
{
    if (fault == Fault::refusal || fault == Fault::late_reply) return !call.one_way;
    if (fault == Fault::no_outputs && call.name == "JOBM_getJobAttribute") return false;
    return (fault != Fault::no_reply && fault != Fault::no_outputs) || is_read(call);
}

Bend bend_for(Fault fault, const Received &call, TessaryResult refusal)
{
    const Answer no_work = Answer::only(0);
    const Answer all_absent{.values = {}, .complete = true};
    switch (fault) {
    case Fault::none: break;
    case Fault::cut_before_work: return {.answer = no_work, .cut = Bend::Cut::before_reply};
    case Fault::cut_after_work: return {.cut = Bend::Cut::before_reply};
    case Fault::refusal: return {.answer = call.fingerprint.empty() ? Answer::only(refusal) : Answer::result(refusal)};
    case Fault::restart_before_work: return {.answer = no_work, .restarts = true};
    case Fault::restart_after_work: return {.restarts = true};
    case Fault::late_reply: return {.after_work = Answer::only(ZORPCORE_NO_REPLY)}; // as the core says it, without the wait
    case Fault::no_reply: return {.after_work = Answer::only(0)};
    case Fault::no_outputs: return {.after_work = call.name.ends_with("_query_api_version") ? all_absent : Answer::result(0)};
    case Fault::gone: return {.hold = true};
    }
    return {};
}

bool has_ended(TessaryNBTicket *ticket) { return nb_running_work(ticket) == ZORPCORE_NO_WORK; }

} // namespace

Faults operator+(Faults some, const Faults &more)
{
    some.insert(some.end(), more.begin(), more.end());
    return some;
}

Round::Round(const ConnectionOptions &options, Fault fault, std::size_t request, std::optional<std::string> &undisturbed,
             Writes writes)
    : Stage(options), fault(fault), automatic_(options.automatic), request_(request), writes_(writes), undisturbed_(undisturbed)
{
    if (fault == Fault::gone) INIT_setTimeout(handle, 0, nullptr);
}

void Round::aim_at(printserver::PrintServer &other, std::vector<std::string> beginnings)
{
    target_ = &other;
    beginnings_ = std::move(beginnings);
}

void Round::begin()
{
    target_->bend_chosen([this](const Received &call) { return choose(call); });
}

std::optional<Bend> Round::choose(const Received &call)
{
    if (fault == Fault::gone && has_struck_) return Bend{.hold = true}; // or it would overtake a push that is held
    const bool is_the_workflows = call.name != "trpc_ping" && call.name != "are_all_services_ready";
    const bool is_aimed_at =
        std::ranges::any_of(beginnings_, [&](const std::string &text) { return call.name.starts_with(text); });
    if (!failed.empty() || !is_the_workflows || !is_aimed_at) return std::nullopt;
    requests.push_back({.name = call.name,
                        .fingerprint = call.fingerprint,
                        .one_way = call.one_way,
                        .arguments = {},
                        .connection = call.connection});
    if (writes_ == Writes::only_acknowledged && is_write(call)) return Bend{.wordless = true};
    if (fault == Fault::none || requests.size() != request_ + 1) return std::nullopt;
    failed = call.name;
    has_struck_ = true;
    return bend_for(fault, call, refusal);
}

void Round::end()
{
    INIT_serverIsReady(handle, nullptr); // the last pushes may still be on their way
    target_->bend_chosen({});
    if (!automatic_ || failed.empty() || target_ != &server) return;
    constexpr int own_connection = 1; // the server's first; the workflow may have made others
    if (is_among(restarts) || (is_among(cuts) && requests.back().connection == own_connection)) {
        EXPECT_TRUE(connection.comes_back());
    }
}

TessaryResult Round::run(const std::function<TessaryResult(TessaryNBTicket *)> &start,
                         const std::function<bool(TessaryNBTicket *)> &has_enough)
{
    const auto workflow = [&] {
        Ticket ticket;
        if (const TessaryResult started = start(ticket); started != TESSARY_RESULT_OK) return started;
        if (fault != Fault::gone && !has_enough) return ticket.result();

        const auto must_go = [&] { return fault == Fault::gone && has_struck_; };
        while (!has_ended(ticket) && !must_go()) {
            if (has_enough && has_enough(ticket)) NB_cancel(ticket);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        if (!must_go()) return ticket.result();
        target_->stop();
        NB_cancel(ticket);
        if (!comes_true([&] { return has_ended(ticket); })) {
            ADD_FAILURE() << "the cancel doesn't end the call";
            target_->start();
        }
        return ticket.result();
    };
    if (fault != Fault::gone) return disturb(workflow);

    begin();
    const TessaryResult result = workflow();
    if (Ticket behind_pushes; !has_struck_ && INIT_serverIsReady(handle, behind_pushes) == TESSARY_RESULT_OK)
        comes_true([&] { return has_ended(behind_pushes) || has_struck_; }); // the last of them may still be on their way
    target_->bend_chosen({});
    if (has_struck_) INIT_forceDisconnect(handle); // or the test's own closes might wait for the server for ever
    return result;
}

bool Round::listens(TessaryNBTicket *ticket)
{
    int32 count = 0;
    NB_checkTicket(ticket, nullptr, &count, nullptr);
    return count > 0;
}

void Round::expect_same_end(TessaryResult result, const std::string &state)
{
    if (fault == Fault::none) {
        EXPECT_EQ(result, TESSARY_RESULT_OK);
        if (!undisturbed_) undisturbed_ = state;
    }
    if (result == TESSARY_RESULT_OK) {
        EXPECT_EQ(state, undisturbed_.value_or("what the first round never told"));
    }
}

void sweep(const Faults &faults, const ConnectionOptions &options, const std::function<void(Round &)> &test)
{
    std::optional<std::string> undisturbed;
    const auto play = [&](Fault fault, std::size_t request, const std::string &told,
                          Round::Writes writes = Round::Writes::answered) {
        SCOPED_TRACE(told + name_of(fault));
        Round round(options, fault, request, undisturbed, writes);
        test(round);
        return round.requests;
    };
    const std::vector<Received> requests = play(Fault::none, 0, "");
    ASSERT_FALSE(requests.empty()) << "the workflow makes no request inside Round::disturb";
    if (std::ranges::any_of(requests, is_write))
        play(Fault::none, 0, "writes acknowledged without a reply, ", Round::Writes::only_acknowledged);

    const std::size_t rounds = requests.size() * faults.size();
    std::atomic<std::size_t> next = 0;
    const auto play_on = [&] {
        for (std::size_t round; (round = next++) < rounds;) {
            const Fault fault = faults[round % faults.size()];
            const std::size_t n = round / faults.size();
            if (can_befall(fault, requests[n]) && is_played(n, round % faults.size(), faults.size()))
                play(fault, n, "request " + std::to_string(n + 1) + ", " + requests[n].name + ", ");
        }
    };
    std::vector<std::future<void>> players(std::min(rounds, rounds_at_once));
    for (auto &player : players) player = std::async(std::launch::async, play_on);
    for (auto &player : players) player.get();
}
