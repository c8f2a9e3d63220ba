// A call as a service sees it: its arguments by name, and its reply fitted to what the call declares.
#pragma once

#include "attributes.h"
#include "catalogue.h"
#include "printserver.h"
#include "reply.h"

namespace printserver {

// Arguments are asked for by the names of their parameters.
class Request {
public:
    Request(const CatalogueEntry &entry, const Received &call) : entry_(entry), call_(call) {}

    const std::string &name() const { return call_.name; }
    int connection() const { return call_.connection; }
    std::int32_t session() const { return static_cast<std::int32_t>(call_.arguments.at(entry_.parameters.size()).number); }

    bool takes(std::string_view parameter) const; // for work that serves several variants of a call
    const Value &operator[](std::string_view parameter) const;

    std::int64_t number(std::string_view parameter) const { return (*this)[parameter].number; }
    const std::string &text(std::string_view parameter) const { return (*this)[parameter].text; } // or bytes; NULL is empty
    std::optional<std::string> optional_text(std::string_view parameter) const { return text_of((*this)[parameter]); }
    std::vector<std::string> texts(std::string_view parameter) const;
    std::optional<Attributes> attributes(std::string_view parameter) const { return Attributes::from((*this)[parameter]); }

    // The reply as it goes over the wire.
    Answer answer(Reply reply) const;

private:
    std::vector<Value> with_counts(std::vector<Value> given) const;
    [[noreturn]] void mistake(const std::string &what) const;

    const CatalogueEntry &entry_;
    const Received &call_;
};

} // namespace printserver
