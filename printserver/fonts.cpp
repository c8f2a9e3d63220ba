/*
 * Holds the installed fonts as records in one vector and answers the FONT_ calls from it. Font
 * files come in through Files: an install reads the bytes into the record, so listing and backup
 * need only the vector. Backup and restore turn the whole vector into bytes and back with one
 * shared list of fields. The public set and store take the lock themselves; the handlers taught in
 * the constructor don't.
 */
#include "fonts.h"

#include "saved_records.h"

namespace printserver {

namespace {

using Font = Fonts::Font;
using Store = Fonts::Store;

// A mask of 0 lets every value through, otherwise one common bit is enough: mask 6 selects 2 (6 &
// 2 = 2) but not 1 (6 & 1 = 0).
bool selects(std::int64_t mask, std::int32_t value) { return mask == 0 || (mask & value) != 0; }

// Used for both packing and unpacking, so an archive can be read only with the list it was made
// with. std::tie gives references, which lets unpacking fill a font through it.
constexpr auto fields = [](auto &font) {
    return std::tie(font.device, font.format, font.pdl, font.name, font.filename, font.cmap, font.bytes);
};

} // namespace

// All are upright, of medium weight, and not locked.
Value Font::to_value() const { return record(name, pdl, 0, format, 0, 0, filename); }

Fonts::Fonts(PrintServer &server, Files &files) : Service(server), files_(files)
{
    teach({"FONT_getFontList", "FONT_getFontListEx"}, &Fonts::list);
    teach("FONT_download", &Fonts::install);
    teach("FONT_delete", [this](const Request &call) {
        if (!remove(call.number("device_index"), call.text("font_name"))) throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
    });
    teach("FONT_backup", &Fonts::back_up);
    // The store is assigned last: if the file is missing, the present fonts stay.
    teach("FONT_restore", [this](const Request &call) { store_ = unpack<Font>(files_.read(call.text("path")), fields); });
}

void Fonts::add_samples()
{
    set({{.name = "Sample-Roman", .filename = "Sample-Roman.pfb", .cmap = "Sample-Roman-H"},
         {.name = "Ledger", .format = TESSARY_FONT_FORMAT_PCL_INTERNAL, .pdl = TESSARY_SERVER_PDL_PCL5}});
}

void Fonts::set(Store store)
{
    const auto held = lock();
    store_ = std::move(store);
    for (const char *folder : {staging_folder, type_3_folder}) files_.make_folder(folder);
}

Store Fonts::store() const
{
    const auto held = lock();
    return store_;
}

Reply Fonts::list(const Request &call) const
{
    Store chosen;
    std::ranges::copy_if(store_, std::back_inserter(chosen), [&](const Font &font) {
        return font.device == call.number("device_index") && selects(call.number("font_format_mask"), font.format) &&
               selects(call.number("pdl_mask"), font.pdl);
    });
    return call.name().ends_with("Ex") ? reply(column(chosen, &Font::cmap), chosen) : reply(chosen);
}

// The font is named for its file, and replaces one of that name.
void Fonts::install(const Request &call)
{
    const auto number = [&](const char *parameter) { return static_cast<std::int32_t>(call.number(parameter)); };
    const std::filesystem::path file = call.text("filename");
    // "in/Ledger.pfb" gives the name "Ledger", the filename "Ledger.pfb" and the cmap "Ledger-H".
    Font font{.device = number("device_index"),
              .name = file.stem(),
              .format = number("font_format"),
              .pdl = number("pdl"),
              .filename = file.filename(),
              .cmap = file.stem().string() + "-H",
              .bytes = files_.read(file.native())};
    // Comes after the file has been read, so a refused read leaves the old font in place.
    remove(font.device, font.name);
    store_.push_back(std::move(font));
}

// Makes no folder: a client that has given up may have removed it meanwhile.
void Fonts::back_up(const Request &call) const
{
    if (!is_directory(files_.place(call.text("path")).parent_path())) throw Refused{TESSARY_RESULT_FILE_NOT_FOUND};
    files_.write(call.text("path"), pack(store_, fields));
}

bool Fonts::remove(std::int64_t device, const std::string &name)
{
    return std::erase_if(store_, [&](const Font &font) { return font.device == device && font.name == name; }) > 0;
}

} // namespace printserver
