// What a step's end means. It is done, or the server refuses it or says that there is none, or nothing is known.
//
// A body that goes on to write, delete, finalize, print or grant something, to reuse a result or to report work as done never
// builds on a step of which nothing is known: it rolls back and ends with that step's result. Steps that only tidy up or inform,
// and bodies that only show something, may go on without.
#pragma once

#include <utility>

#include "api/shared/results.h"
#include "services/body_run.h"
#include "services/call.h"

namespace zorp10 {

// No reply has come, and the next request would probably wait as long. This is only a part of is_unknown().
constexpr bool is_out_of_reach(TessaryResult result)
{
    return result == TESSARY_RESULT_CONNECTION_FAILED || result == TESSARY_RESULT_TIMEOUT;
}

// The work may or may not be done, and what was asked for may or may not be there. A reply that makes no sense, a session that
// the server has lost and a lack of memory on either side tell no more than silence does.
constexpr bool is_unknown(TessaryResult result)
{
    return is_out_of_reach(result) || result == TESSARY_RESULT_PROTOCOL_ERROR || result == TESSARY_RESULT_INVALID_HANDLE ||
           result == TESSARY_RESULT_SYSTEM_ERROR;
}

// For the call that has the server read an uploaded file: whether it may still be reading, so that the file has to stay. When it
// has answered, whatever it says, it has read what it wanted.
constexpr bool may_still_read(TessaryResult result) { return result == TESSARY_RESULT_CANCELED || is_out_of_reach(result); }

// For a step whose refusal doesn't count.
constexpr TessaryResult failure_if_unknown(TessaryResult result) { return is_unknown(result) ? result : TESSARY_RESULT_OK; }

// For the read of a value, where any other refusal may hide one: some servers refuse the read when there is none.
constexpr TessaryResult failure_unless_none(TessaryResult result)
{
    const bool is_none = result == TESSARY_RESULT_ITEM_NOT_FOUND || result == TESSARY_RESULT_KEY_NOT_FOUND;
    return is_none ? TESSARY_RESULT_OK : result;
}

// Before a step that leaves the work half done without those behind it. TESSARY_RESULT_TIMEOUT when the call has been cancelled
// and has waited in vain for the server, since none of them would be waited for.
inline TessaryResult failure_if_in_vain(TessaryServerHandle *server)
{
    return BodyRun::waits_no_more_for(read(server->uid)) ? TESSARY_RESULT_TIMEOUT : TESSARY_RESULT_OK;
}

// Before the next of several items: a call has waited in vain for the server, which hasn't been heard since.
inline bool keeps_silent(TessaryServerHandle *server) { return trpc_keeps_silent(read(server->uid), 0); }

// While it lives, a call with outputs that ends with 0 is TESSARY_RESULT_PROTOCOL_ERROR when no reply has come, or one that lacks
// a count, number or flag for which there is a place. So is a download that ends before the length that it was told. That goes
// for all calls below, those of steps on inner tickets too.
class WholeAnswers : OnBehalfOf {
public:
    WholeAnswers() : OnBehalfOf({.run = Caller::current().run, .needs_whole_answers = true, .needs_whole_files = true}) {}
};

// The same for downloads only. One that is told no length is taken as it comes.
class WholeFiles : OnBehalfOf {
public:
    WholeFiles() : OnBehalfOf({.run = Caller::current().run, .needs_whole_files = true}) {}
};

// Makes one call in that way, without a ticket: ask(FT_fileExists, files, path, &is_there).
template <class Call, class... Arguments>
TessaryResult ask(Call *call, Arguments &&...arguments)
{
    const WholeAnswers whole;
    return call(std::forward<Arguments>(arguments)..., nullptr);
}

// A NULL text, list or record may be a server's way to say "none", so only the body knows which of them it can't do without.
constexpr TessaryResult with_output(TessaryResult result, bool came)
{
    return failed(result) || came ? result : TESSARY_RESULT_PROTOCOL_ERROR;
}

} // namespace zorp10
