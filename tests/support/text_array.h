// An array of texts as the operations take it: TextArray{"Duplex", nullptr, id}. An empty one is NULL.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include <zorp10/common.h>

class TextArray {
public:
    struct Element : std::optional<std::string> {
        Element(const char *text) : optional(text ? optional(text) : std::nullopt) {}
        Element(const std::string &text) : optional(text) {}
    };

    TextArray(std::initializer_list<Element> texts) : texts_(texts) {}
    TextArray(const std::vector<std::string> &texts) : texts_(texts.begin(), texts.end()) {}
    TextArray(const TextArray &other) : texts_(other.texts_) {}
    TextArray &operator=(const TextArray &) = delete;

    operator char **() { return array_.empty() ? nullptr : array_.data(); }
    int32 count() const { return static_cast<int32>(array_.size()); }

private:
    std::vector<char *> pointers()
    {
        std::vector<char *> all;
        for (Element &text : texts_) all.push_back(text ? text->data() : nullptr);
        return all;
    }

    std::vector<Element> texts_;
    std::vector<char *> array_ = pointers();
};
