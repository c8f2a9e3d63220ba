/*
 * Keeps named categories of bytes and moves them to and from archives, which are packed lists of
 * name and bytes stored through Files. Saving and restoring by category both go through copy(), in
 * opposite directions, and it gives the status of each name. Callers of the service and file
 * transfer see the same folder under two paths, and transfer_path() leads from the first to the
 * second.
 */
#include "configuration.h"

#include "saved_records.h"

namespace printserver {

namespace {

using Categories = Configuration::Categories;

// One folder, as file transfer and as this service know it.
const std::string transfer_folder = "/not-scsi0/tmp/";
const std::string own_folder = "/scsi0/tmp/";

// Swaps the folder and keeps the rest: "/scsi0/tmp/configuration1" becomes
// "/not-scsi0/tmp/configuration1". A path outside the folder is refused as a file that isn't
// there.
std::string transfer_path(const std::string &own_path)
{
    if (!own_path.starts_with(own_folder)) throw Refused{TESSARY_RESULT_FILE_NOT_FOUND};
    return transfer_folder + own_path.substr(own_folder.size());
}

Categories categories_in(const std::string &archive)
{
    // If a name stands twice in the archive, the first one counts: building a map from a range
    // doesn't overwrite.
    const auto categories = unpack<std::pair<std::string, std::string>>(archive);
    return {categories.begin(), categories.end()};
}

} // namespace

Configuration::Configuration(PrintServer &server, Files &files) : Service(server), files_(files)
{
    teach("SYSCONF_listServerCategories", [this](const Request &) { return reply(std::views::keys(categories_)); });
    teach("SYSCONF_saveConfiguration", [this](const Request &) { return reply(transfer_path(new_file(pack(categories_)))); });
    teach("SYSCONF_saveConfigByCategories", &Configuration::save_categories);
    teach("SYSCONF_restoreConfiguration", [this](const Request &call) { restore_from(transfer_path(call.text("filename"))); });
    teach("SYSCONF_restoreConfigByCategories", &Configuration::restore_categories);
    teach("SYSCONF_getSystemConfiguration", &Configuration::write_report);
    answer("SYSCONF_printSystemConfiguration", reply(TESSARY_ECS_OK));
}

void Configuration::add_samples()
{
    set({{"colour", "profile=coated"}, {"network", "dhcp=on"}, {"queues", "print hold direct"}});
}

void Configuration::set(Categories categories)
{
    const auto held = lock();
    categories_ = std::move(categories);
    files_.make_folder(transfer_folder); // for uploaded archives
}

Categories Configuration::categories() const
{
    const auto held = lock();
    return categories_;
}

// categories() gives a copy made under the lock, so packing and writing work on one consistent
// state without holding it here.
void Configuration::save_to(std::string_view path) const { files_.write(path, pack(categories())); }

void Configuration::restore_from(std::string_view path)
{
    const auto held = lock();
    // The archive is read and unpacked completely before the first category changes, so a failure
    // here leaves the configuration as it was.
    const Categories archive = categories_in(files_.read(path));
    // The statuses are dropped on purpose: a name that the server lacks is passed over and the
    // others are still restored.
    for (const std::string &name : std::views::keys(archive)) copy(name, archive, categories_);
}

Reply Configuration::save_categories(const Request &request)
{
    Categories archive;
    // Making the column also fills the archive. It needs a statement of its own, because the order
    // in which the arguments of reply() are evaluated isn't fixed, and the archive could be packed
    // while still empty.
    const Value statuses =
        column(request.texts("categories"), [&](const auto &name) { return copy(name, categories_, archive); });
    return reply(statuses, new_file(pack(archive)));
}

Reply Configuration::restore_categories(const Request &request)
{
    const Categories archive = categories_in(files_.read(transfer_path(request.text("filename"))));
    // One status for each requested name, in the order of the request. Categories that aren't
    // named stay as they are.
    return reply(column(request.texts("categories"), [&](const auto &name) { return copy(name, archive, categories_); }));
}

Reply Configuration::write_report(const Request &)
{
    std::string report = "Configuration\n";
    // The map is sorted, so the lines come in order of name, such as "network: dhcp=on".
    for (const auto &[name, bytes] : categories_) report += name + ": " + bytes + "\n";
    return reply(new_file(report), TESSARY_ECS_OK);
}

TessarySaveRestoreStatus Configuration::copy(const std::string &name, const Categories &from, Categories &to) const
{
    // The server's own list is asked first, whichever way the copy goes. A name it lacks is
    // unknown even if the archive has it, so a restore never adds a category. Not found means that
    // the server has it and the source doesn't, which can't happen when saving.
    if (!categories_.contains(name)) return TESSARY_SAVE_RESTORE_STATUS_CAT_UNKNOWN;
    if (!from.contains(name)) return TESSARY_SAVE_RESTORE_STATUS_CAT_NOT_FOUND;
    to[name] = from.at(name);
    return TESSARY_SAVE_RESTORE_STATUS_OK;
}

// Gives its path as this service knows it.
std::string Configuration::new_file(std::string_view bytes)
{
    // Counted up before use, so the first file is configuration1 and later ones don't overwrite
    // it.
    const std::string path = own_folder + "configuration" + std::to_string(++files_made_);
    files_.write(transfer_path(path), bytes);
    return path;
}

} // namespace printserver
