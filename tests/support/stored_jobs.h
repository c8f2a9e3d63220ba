// Jobs and containers with data, put straight into a print server, and what has become of them.
#pragma once

#include <zorp10/jobm.h>

#include "server_test.h"
#include "taken.h"

inline std::string data_for(const std::string &title) { return "the pages of " + title; }

inline std::string add_job(printserver::WholeServer &server, const std::string &title, std::optional<std::string> data = {})
{
    const std::string id = server.jobs.add({{"title", title}}, title);
    server.files.write(server.printing.source(id), data.value_or(data_for(title)));
    return id;
}

// Children that aren't there yet are added. Every job's ID is its title.
inline std::string add_container(printserver::WholeServer &server, const std::string &title, const Texts &children,
                                 const char *type = "batch")
{
    Attributes list;
    for (const std::string &child : children) {
        if (!server.jobs.has(child)) add_job(server, child);
        server.jobs.set(child, "inContainer", title);
        list.entries.push_back({std::to_string(list.entries.size()), child});
    }
    server.jobs.merge(add_job(server, title), {{"containerJob", type, list}});
    return title;
}

// Its title, with whatever is special about it: "box[a b]" has two children that know of it, "a?" has other data than it was
// added with, "a(hidden)" isn't shown, and "a(stray)" names a container that doesn't have it.
inline std::string describe(printserver::WholeServer &server, const std::string &id)
{
    if (!server.jobs.has(id)) return "no job";
    const Attributes job = server.jobs.attributes(id);
    const auto children_of = [&](const std::string &container) {
        std::map<std::string, std::string> by_tag;
        const Attributes all = server.jobs.has(container) ? server.jobs.attributes(container) : Attributes();
        if (const auto *const list = all.find("containerJob"); list && list->nested)
            for (const auto &child : list->nested->entries) by_tag[child.key] = *child.value;
        Texts ids;
        for (const auto &[tag, child] : by_tag) ids.push_back(child);
        return ids;
    };
    std::string text = job.value("title").value_or("");
    if (server.printing.data(id) != data_for(text)) text += '?';
    if (job.value("display hidden?") == "yes") text += "(hidden)";
    if (const auto in = job.value("inContainer"); in && !std::ranges::count(children_of(*in), id)) text += "(stray)";
    std::string children;
    for (const std::string &child : children_of(id)) {
        const bool knows = server.jobs.has(child) && server.jobs.value(child, "inContainer") == id;
        children += ' ' + (knows ? describe(server, child) : "lost");
    }
    return children.empty() ? text : text + '[' + children.substr(1) + ']';
}

// Of all its jobs, sorted.
inline Texts describe(printserver::WholeServer &server)
{
    Texts all;
    for (const std::string &id : server.jobs.ids()) all.push_back(describe(server, id));
    std::ranges::sort(all);
    return all;
}

// Sorted; none if the directory isn't there.
inline Texts names_in(const std::filesystem::path &directory)
{
    Texts names;
    std::error_code ignored;
    for (const auto &entry : std::filesystem::directory_iterator(directory, ignored)) names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}
