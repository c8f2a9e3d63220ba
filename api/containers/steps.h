// What making, changing and claiming a container have in common.
#pragma once

#include <string>

#include "api/containers/model.h"
#include "services/call_terms.h"

namespace zorp10::containers {

// Whether a caller's array has as many texts as it is said to. A count below 1 needs none.
bool all_there(char **texts, int32 count);

// From a caller's arrays. Nothing: a text is missing.
std::optional<Children> children_from(char **ids, char **tags, int32 count);

// Notes the server's time as that of the container's last change.
void stamp(TessarySessionHandle *session, const char *container);

// A container that kept it would print its old children. A refusal doesn't count, since there may be none.
TessaryResult discard_raster(TessarySessionHandle *session, const char *container);

// While the result lives, a short outage doesn't leave the work half done: a step that begins in it waits for its end.
[[nodiscard]] inline CallTerms bridge_outages(TessarySessionHandle *session)
{
    return {session->server_handle, {.insists = true}};
}

// The scopes whose keys an original container shares with its children.
inline constexpr char container_priority[] = "containerpriority"; // the container's value holds for a child that joins
inline constexpr char container_only[] = "containeronly";         // children have none while they are in it
inline constexpr char child_priority[] = "childpriority";         // a child's own value holds

// Values of the keys of one such scope, in the order in which they were found.
class Settings {
public:
    struct Setting {
        std::string key;
        std::string value;
    };

    // Adds the job's values of the keys that have none yet. What is empty or refused is left out.
    [[nodiscard]] TessaryResult capture(TessarySessionHandle *session, const char *scope, const char *job_id);
    // Without any, nothing is sent.
    TessaryResult write_on(TessarySessionHandle *session, const char *job_id) const;

    auto begin() const { return settings_.begin(); }
    auto end() const { return settings_.end(); }

private:
    std::vector<Setting> settings_;
};

// What an original container takes from its first children: of each key the first value that one of them has.
class Inheritance {
public:
    [[nodiscard]] TessaryResult gather(TessarySessionHandle *session, const Children &children);
    // Goes on after a refusal, and gives the first one. A write of which nothing is known ends it, and is the result.
    TessaryResult write_on(TessarySessionHandle *session, const char *container);
    // What the children are to lose. They keep it as long as the container doesn't have it.
    const Settings &moved() const { return moved_; }

private:
    Settings container_priority_;
    Settings container_only_;
    Settings child_priority_;
    Settings moved_;
};

// Writes on children. A refusal doesn't count, since the child may have been deleted. Once nothing is known of a step,
// no more is sent, and the operation has to end with that result: its children aren't all marked.
class ChildWriter {
public:
    explicit ChildWriter(TessarySessionHandle *session) : session_(session) {}

    void set(const char *child, const char *key, const char *value);
    void give(const char *child, const Settings &settings);
    void take_away(const char *child, const Settings &settings);
    // What the child holds of the scope.
    Settings capture(const char *child, const char *scope);
    // Only those for which it has no value.
    void fill_gaps(const char *child, const Settings &offered);

    TessaryResult result() const { return result_; }

private:
    void note(TessaryResult step);

    TessarySessionHandle *session_;
    TessaryResult result_ = TESSARY_RESULT_OK;
};

} // namespace zorp10::containers
