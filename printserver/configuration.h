// The configuration of a print server: categories of bytes, the archives that are made of them, and the report.
#pragma once

#include <zorp10/sysconf.h>

#include "files.h"

namespace printserver {

class Configuration : public Service {
public:
    using Categories = std::map<std::string, std::string>; // the bytes of each, by its name

    Configuration(PrintServer &server, Files &files);
    void add_samples() override;

    void set(Categories categories);
    Categories categories() const;

    // All of it, to and from an archive that is named as in file transfer. One that is missing or damaged is refused. A restore
    // changes the categories that both the server and the archive have.
    void save_to(std::string_view path) const;
    void restore_from(std::string_view path);

private:
    Reply save_categories(const Request &request);
    Reply restore_categories(const Request &request);
    Reply write_report(const Request &request);
    TessarySaveRestoreStatus copy(const std::string &name, const Categories &from, Categories &to) const;
    std::string new_file(std::string_view bytes);

    Files &files_;
    Categories categories_;
    int files_made_ = 0;
};

} // namespace printserver
