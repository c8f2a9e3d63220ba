#include "printing.h"

#include <utility>

#include "sessions.h"

namespace printserver {
namespace {

// "direct" prints whatever is asked for.
TessaryInitialAction action_of(const Request &open)
{
    const std::string &printer = open.text("logical_printer");
    if (printer != "hold" && printer != "direct") throw Refused{TESSARY_RESULT_LP_NOT_FOUND};
    const std::int64_t asked = open.takes("action") ? open.number("action") : 0;
    if (asked < 0 || asked > TESSARY_INITIAL_ACTION_SEQUENTIAL_PRINT) throw Refused{TESSARY_RESULT_BAD_PARAM};
    return printer == "direct" ? TESSARY_INITIAL_ACTION_DIRECT : static_cast<TessaryInitialAction>(asked);
}

bool prints(TessaryInitialAction action)
{
    return action != TESSARY_INITIAL_ACTION_HOLD && action != TESSARY_INITIAL_ACTION_RIP_HOLD &&
           action != TESSARY_INITIAL_ACTION_PRESS_WAITING;
}

Attributes log_entry(const std::string &id, const Attributes &job)
{
    return {{"ID", id},
            {"title", job.value("title")},
            {"username", job.value("username")},
            {"pages", job.value("num pages").value_or("1")}};
}

} // namespace

Printing::Printing(PrintServer &server, Jobs &jobs, Files &files, JobLog &log)
    : Service(server), jobs_(jobs), files_(files), log_(log)
{
    teach({"DL_openSession", "DL_openSessionWithJobID", "DL_openSessionWithJobID2", "DL_openSessionWithInitialAction",
           "DL_openSessionWithJobIDAndInitialAction"},
          &Printing::open);
    teach("DL_getJobID", [this](const Request &call) { return reply(submission(call.session()).id); });

    teach({"DL_writeBuffer", "DL_pushBuffer"}, [this](const Request &call) {
        Submission &job = submission(call.session());
        add_data(job, [&] { append(job, call.text("buf")); });
    });
    teach({"DL_writeRemoteFile", "DL_writeLocalFile"}, [this](const Request &call) {
        const bool by_number = call.takes("dl_handle");
        Submission &job = submission(by_number ? static_cast<std::int32_t>(call.number("dl_handle")) : call.session());
        add_data(job, [&] { append(job, files_.read(call.text(by_number ? "filename" : "filePath"))); });
    });
    teach("DL_checkError", [this](const Request &call) { return Reply{submission(call.session()).error}; });
    answer({"DL_newSubFile", "DL_appendShowpageForEPS", "DL_signalSpoolReady"});
    teach("DL_checkJobNumber", [](const Request &call) { return reply(call["job_number"]); });

    teach("DL_endData", [this](const Request &call) { end_data(submission(call.session())); });
    teach({"DL_readResult", "DL_readResultBuffer"}, &Printing::read_results);
    teach("DL_closeSession", &Printing::close);
    teach({"DL_cancel", "DL_cancel2", "DL_cancel3", "DL_cancel4", "DL_cancel5"},
          [this](const Request &call) { discard(end_session(call)); });
    teach_sources();
}

void Printing::teach_sources()
{
    const auto only_subfile = [](const Request &call) {
        if (call.number("subfile_index") != 0) throw Refused{TESSARY_RESULT_BAD_PARAM};
    };
    teach("JOBM_getSourceFilename", [=, this](const Request &call) {
        only_subfile(call);
        return reply(source(call.text("job_id")));
    });
    teach("JOBM_replaceSource", [=, this](const Request &call) {
        only_subfile(call);
        set_data(call.text("job_id"), files_.read(call.text("path")));
    });
    teach("JOBM_getSourceDirectoryPath", [this](const Request &call) {
        return reply(std::filesystem::path(source(call.text("job_id"))).parent_path().string());
    });
    jobs_.on_removal([this](const std::string &id) {
        if (const auto source = sources_.extract(id)) files_.remove(source.mapped());
    });
}

std::string Printing::add_job(Attributes attributes, std::string_view data, std::optional<std::string> id)
{
    attributes.erase("pagePreviews");
    const auto held = lock();
    const std::string added = jobs_.add(std::move(attributes), std::move(id));
    set_data(added, data);
    return added;
}

// Files are numbered, since a client may choose any text as an ID.
std::string Printing::source(const std::string &id)
{
    const auto held = lock();
    const auto [source, is_new] = sources_.try_emplace(jobs_.known(id));
    if (is_new) files_.write(source->second = "/spool/" + std::to_string(++last_source_), "");
    return source->second;
}

void Printing::rip(const std::string &id)
{
    const auto held = lock();
    jobs_.set(id, "status", "ripping");
    jobs_.set(id, "status", "done ripping");
}

void Printing::print(const std::string &id)
{
    const auto held = lock();
    if (jobs_.value(id, "status") != "done ripping") jobs_.set(id, "status", "ripping");
    jobs_.set(id, "status", "printing");
    push_event(backchannel, 0, 0, 0, ended(id) + "the last sheet is out");
    jobs_.set(id, "status", "done printing");
    log_.add(log_entry(id, jobs_.attributes(id)));
}

void Printing::limit_jobs_to(std::size_t bytes)
{
    const auto held = lock();
    room_ = bytes;
}

Reply Printing::open(const Request &call)
{
    server.sessions().log_in(call);
    const TessaryInitialAction action = action_of(call);
    const bool names_id = call.takes("JobID") && !call.text("JobID").empty();
    const std::string id = jobs_.add(
        {{"title", call.text("jobtitle")}, {"username", call.text("jobuser")}, {"status", "spooling"}, {"device index", "0"}},
        names_id ? call.optional_text("JobID") : std::nullopt);
    return reply(server.sessions().open(call, Submission{id, action}));
}

Printing::Submission &Printing::submission(std::int32_t session) { return server.sessions().state<Submission>(session); }

// Nobody hears the refusal of a push, so it is kept for the check and the close. Nothing is added behind the gap.
void Printing::add_data(Submission &job, const std::function<void()> &add)
try {
    if (job.error) throw Refused{job.error};
    if (job.ended) throw Refused{TESSARY_RESULT_BAD_PARAM};
    add();
} catch (const Refused &refused) {
    job.error = refused.result;
    throw;
}

void Printing::append(Submission &job, std::string_view bytes)
{
    if (job.size + bytes.size() > room_) throw Refused{TESSARY_RESULT_DISK_FULL};
    files_.append(source(job.id), bytes);
    job.size += bytes.size();
}

void Printing::end_data(Submission &job)
{
    if (job.error) throw Refused{job.error};
    if (std::exchange(job.ended, true)) return;
    jobs_.merge(job.id, {{"size", std::to_string(job.size)}, {"status", "done spooling"}});
    if (job.action == TESSARY_INITIAL_ACTION_RIP_HOLD) rip(job.id);
    if (!prints(job.action)) return;
    print(job.id);
    job.results = std::to_string(job.size) + " bytes printed without errors\n";
}

Reply Printing::read_results(const Request &call)
{
    Submission &job = submission(call.session());
    const std::string piece = job.results.substr(0, static_cast<std::size_t>(std::max<std::int64_t>(call.number("length"), 0)));
    job.results.erase(0, piece.size());
    return call.takes("eoj") ? reply(piece, job.ended && job.results.empty() ? 1 : 0) : reply(piece);
}

Printing::Submission Printing::end_session(const Request &call)
{
    Submission job = std::move(submission(call.session()));
    server.sessions().close(call.session());
    return job;
}

void Printing::close(const Request &call)
{
    Submission job = end_session(call);
    if (job.error && !job.ended) discard(job);
    end_data(job);
    if (job.action == TESSARY_INITIAL_ACTION_PRINT_DELETE) discard(job);
}

// Somebody may have deleted it meanwhile.
void Printing::discard(const Submission &job)
{
    if (jobs_.has(job.id)) jobs_.remove(job.id);
}

} // namespace printserver
