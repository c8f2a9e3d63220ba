// The files of a print server, kept in a scratch folder: transfers, listings and locks.
#pragma once

#include <filesystem>
#include <map>

#include "scratch_folder.h"
#include "service.h"

namespace printserver {

class Files : public Service {
public:
    explicit Files(PrintServer &server);
    ~Files() override { server.shut_down(); } // no call is at work in the folder when it goes

    // What clients know as "/".
    const std::filesystem::path &folder() const { return folder_.path(); }
    // Where a client's path lies: below the folder, whatever it is.
    std::filesystem::path place(std::string_view path) const;

    // Whole files, for other services and tests. A missing file is refused; missing folders are made.
    std::string read(std::string_view path) const;
    void write(std::string_view path, std::string_view bytes) const;
    void append(std::string_view path, std::string_view bytes) const;
    void remove(std::string_view path) const; // a client may have done so already
    void make_folder(std::string_view path) const;

private:
    void teach_transfers();
    void teach_changes();
    void teach_listings();
    void teach_locks();
    std::filesystem::path place(const Request &request, std::string_view parameter) const;
    void stream(const Request &request);

    ScratchFolder folder_;
    std::map<std::filesystem::path, std::int32_t> locks_; // each file's session
};

} // namespace printserver
