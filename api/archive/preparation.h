// What a server answers when it has made a job ready for an archive.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "api/shared/owned.h"

namespace zorp10::archive {

struct ArchiveOrder {
    bool save_thumbnail = false;
    bool save_raster = false;
    bool to_client = false;
    std::string folder{};
    bool full = false;
    bool utf8_path = false;
    float32 progress_end = 99; // of the downloads
    // Called at the last moment, for a folder that may have gone while the server was preparing the job.
    std::function<TessaryResult()> make_folder{};
};

class Preparation {
public:
    // One of the files that make up the job.
    struct File {
        const char *on_server;
        const char *name; // in the archive's directory; as the server says, so it may be NULL or lead elsewhere
        int64 size = 0;
    };

    // With a ticket it only starts the call. For the client, an answer without a list is TESSARY_RESULT_PROTOCOL_ERROR.
    TessaryResult request(TessarySessionHandle *session, const char *job_id, const ArchiveOrder &order,
                          TessaryNBTicket *ticket = nullptr);

    // After a good result. A server that keeps the archive itself needn't list its files, but silence isn't its word for it.
    bool is_answered() const { return count_ >= 0; }
    bool has_file_list() const; // as it was counted
    std::vector<File> files() const;

    const char *title() const { return title_.get(); }
    std::string description(const char *title) const;

    Text archive_name;

private:
    int32 count_ = -1;
    OwnedArray<char *> server_names_{&count_};
    OwnedArray<char *> client_names_{&count_};
    Text title_;
    Text user_;
    Text notes_[3];
};

struct Measured {
    TessaryResult result = TESSARY_RESULT_OK;
    int64 total = 0;
};
// Asks for the sizes of the files, or of those that are wanted. Only the last answer is a result: sizes are for the progress.
Measured measure(TessarySessionHandle *transfers, std::vector<Preparation::File> &files,
                 bool (*is_wanted)(const Preparation::File &) = nullptr);

} // namespace zorp10::archive
