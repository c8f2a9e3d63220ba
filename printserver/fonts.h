// The font store of a print server, and the archives that are made of it.
#pragma once

#include <zorp10/font.h>

#include "files.h"

namespace printserver {

class Fonts : public Service {
public:
    struct Font {
        std::int32_t device = 0;
        std::string name;
        std::int32_t format = TESSARY_FONT_FORMAT_PS;
        std::int32_t pdl = TESSARY_SERVER_PDL_PSCRIPT;
        std::string filename{};
        std::string cmap{};
        std::string bytes{}; // of its file

        bool operator==(const Font &) const = default;
        Value to_value() const;
    };
    using Store = std::vector<Font>;

    // Clients rely on these, and never make them.
    static constexpr char staging_folder[] = "/harddisk0/tmp/TRPCFONTARCH/";
    static constexpr char type_3_folder[] = "/not-scsi0/adobe/fonts/";

    Fonts(PrintServer &server, Files &files);
    void add_samples() override;

    void set(Store store); // also makes the two folders
    Store store() const;

private:
    Reply list(const Request &call) const;
    void install(const Request &call);
    void back_up(const Request &call) const;
    bool remove(std::int64_t device, const std::string &name);

    Files &files_;
    Store store_;
};

} // namespace printserver
