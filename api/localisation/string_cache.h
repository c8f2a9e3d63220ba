// All texts of one session, in memory.
#pragma once

#include "api/shared/owned.h"

namespace zorp10 {

// Texts by key, in one of the core's red-black trees.
class TextTree {
public:
    TextTree() = default;
    ~TextTree();
    TextTree(const TextTree &) = delete;
    TextTree &operator=(const TextTree &) = delete;

    void put(Text key, Text value);          // in the place of an earlier text with that key
    const char *find(const char *key) const; // NULL: there is none

private:
    rbt_node *root_ = rbt_get_NIL();
};

// It never changes, so any number of threads may search it.
class StringCache {
public:
    // Takes the texts out of a server's tree. Entries that lack their key or their value are left there.
    StringCache(std::span<char *> keys, std::span<char *> values);

    // The context may be NULL. NULL: there is no such text.
    const char *find(const char *context, const char *key) const;

private:
    TextTree context_tree_; // by "context_key"
    TextTree plain_tree_;
};

} // namespace zorp10
