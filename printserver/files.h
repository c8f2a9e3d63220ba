// The files of a print server, kept in a scratch folder: sessions, transfers, listings and locks.
#pragma once

#include <filesystem>

#include "printserver.h"

namespace printserver {

class Files {
public:
    explicit Files(PrintServer &server); // teaches it all calls on files

    // What clients know as "/". It goes away with the server and this.
    const std::filesystem::path &folder() const;

    // Sessions are opened with these alone from now on. At first everybody gets one.
    void set_login(std::string username, std::string password);

private:
    class Store;
    std::shared_ptr<Store> store_; // the server's, too
};

} // namespace printserver
