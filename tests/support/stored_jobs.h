// Jobs and containers with data, put straight into a print server, and what has become of them.
#pragma once

#include <zorp10/jobm.h>

#include "server_test.h"

inline std::string data_for(const std::string &title) { return "the pages of " + title; }

inline std::string add_job(printserver::WholeServer &server, const std::string &title, std::optional<std::string> data = {})
{
    return server.printing.add_job({{"title", title}}, data.value_or(data_for(title)), title);
}

// Marks the children as the container's, and gives its entry that lists them, tagged by their positions.
inline printserver::Attribute enlist(printserver::WholeServer &server, const std::string &container, const Texts &children,
                                     const std::string &type)
{
    Attributes list;
    for (const std::string &child : children) {
        server.jobs.set(child, "inContainer", container);
        list.entries.push_back({std::to_string(list.entries.size()), child});
    }
    return {"containerJob", type, list};
}

// Children that aren't there yet are added. Every job's ID is its title.
inline std::string add_container(printserver::WholeServer &server, const std::string &title, const Texts &children,
                                 const char *type = "batch")
{
    for (const std::string &child : children)
        if (!server.jobs.has(child)) add_job(server, child);
    const printserver::Attribute list = enlist(server, title, children, type);
    server.jobs.merge(add_job(server, title), {list});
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
