// A container and its children, on their way into an archive, out of one, or to another server.
#pragma once

#include <string>
#include <vector>

#include "api/containers/model.h"
#include "api/shared/step.h"

namespace zorp10::archive {

using Ids = std::vector<std::string>;

struct ContainerContents {
    std::string type; // as the container's attribute has it
    Ids children;     // none: it is a job like any other
    std::vector<std::string> tags;
    bool is_child = false;  // of some container
    bool is_listed = false; // the server has told all of the job's attributes
};

// Fills the contents from the list of all attributes. A job whose list is refused counts as a single one, unless it has a
// container's type: it would go without its children, so the refusal is the result.
TessaryResult read_children(TessarySessionHandle *session, const char *job_id, ContainerContents &contents);
// Each asks for its own attribute afterwards. When that brings nothing or is refused, what the list has said stands.
TessaryResult read_type(TessarySessionHandle *session, const char *job_id, ContainerContents &contents);
TessaryResult read_membership(TessarySessionHandle *session, const char *job_id, ContainerContents &contents);

// From the attributes in an archive's file.
ContainerContents contents_in(const TessaryAttributes *attributes);

// Ties the copy of a container to the copies of its children, which stand in the order of its contents.
TessaryResult rebuild(TessarySessionHandle *session, const ContainerContents &contents, const char *container, Ids children);

// For the end of work that isn't repeated. Nobody else would clear it, so this waits for a connection that is being
// re-established.
TessaryResult clear_attribute(TessarySessionHandle *session, const char *job_id, const char *key);

// For the copy of a child whose container hasn't come along. Without an ID nothing is sent. It fails only when nothing is
// known of the write.
TessaryResult set_free(TessarySessionHandle *session, const char *job_id);

// Runs the jobs of a container one after the other, each with an equal share of the caller's progress, and counts them there.
// Half a container is of no use, so a cancel stops nothing while the connection stands.
class ContainerProgress {
public:
    ContainerProgress(TessaryNBTicket *caller, const ContainerContents &contents)
        : caller_(caller), jobs_(std::ssize(contents.children) + 1)
    {
    }

    TessaryResult next_job(const std::function<TessaryResult(TessaryNBTicket *)> &start);
    void pass_over(); // a job that needs no work

private:
    float32 percent() const { return percent_done(ended_, jobs_); }

    TessaryNBTicket *const caller_;
    const int64 jobs_;
    int64 ended_ = 0;
};

} // namespace zorp10::archive
