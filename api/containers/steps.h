// What making, changing and claiming a container have in common.
#pragma once

#include <string>

#include "api/containers/model.h"

namespace zorp10::containers {

// Whether a caller's array has as many texts as it is said to. A count below 1 needs none.
bool all_there(char **texts, int32 count);

// From a caller's arrays. Nothing: a text is missing.
std::optional<Children> children_from(char **ids, char **tags, int32 count);

// Whether the read of an attribute tells what the job holds: some servers refuse it where there is no value.
constexpr bool is_conclusive(TessaryResult read)
{
    return read == TESSARY_RESULT_OK || read == TESSARY_RESULT_ITEM_NOT_FOUND || read == TESSARY_RESULT_KEY_NOT_FOUND;
}

// Notes the server's time as that of the container's last change.
void stamp(TessarySessionHandle *session, const char *container);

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

    // Adds the job's values of the keys that have none yet. What is empty or can't be read is left out.
    Settings &capture(TessarySessionHandle *session, const char *scope, const char *job_id);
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
    void gather(TessarySessionHandle *session, const Children &children);
    // Makes every write, and gives the first failure.
    TessaryResult write_on(TessarySessionHandle *session, const char *container);
    // What the children are to lose. They keep it as long as the container doesn't have it.
    const Settings &moved() const { return moved_; }

private:
    Settings container_priority_;
    Settings container_only_;
    Settings child_priority_;
    Settings moved_;
};

// Writes on children. A refusal doesn't count, since the child may have been deleted. Once the server doesn't answer, nothing
// more is sent, and the operation has to end with that result: its children aren't all marked.
class ChildWriter {
public:
    explicit ChildWriter(TessarySessionHandle *session) : session_(session) {}

    void set(const char *child, const char *key, const char *value);
    void give(const char *child, const Settings &settings);
    void take_away(const char *child, const Settings &settings);

    TessaryResult result() const { return result_; }

private:
    void note(TessaryResult written);

    TessarySessionHandle *session_;
    TessaryResult result_ = TESSARY_RESULT_OK;
};

} // namespace zorp10::containers
