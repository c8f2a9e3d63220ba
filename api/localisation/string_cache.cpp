#include "api/localisation/string_cache.h"

#include <array>
#include <cstring>
#include <memory>
#include <memory_resource>
#include <string>

namespace zorp10 {
namespace {

// The entry of a server's tree of texts that stands between those with a context and those without.
constexpr std::string_view separator_key = "here end the texts that belong to a context";
constexpr std::string_view separator_value = "from here on, it's just the key";

struct locl_string_entry {
    const char *key;
    Text owned_key{}; // none in an entry that is only searched for
    Text value{};
};
using Entry = std::unique_ptr<locl_string_entry>;

locl_string_entry *entry_of(void *payload) { return static_cast<locl_string_entry *>(payload); }

int32 locl_cmp(const void *left, const void *right)
{
    return std::strcmp(static_cast<const locl_string_entry *>(left)->key, static_cast<const locl_string_entry *>(right)->key);
}

void lc_free_tree(rbt_node *node)
{
    if (node == rbt_get_NIL()) return;
    lc_free_tree(node->left);
    lc_free_tree(node->right);
    const Entry entry(entry_of(node->payload));
    rbt_freenode(node);
}

Text take(char *&text) { return Text(std::exchange(text, nullptr)); }

} // namespace

TextTree::~TextTree() { lc_free_tree(root_); }

void TextTree::put(Text key, Text value)
{
    Entry entry(new locl_string_entry{key.get(), std::move(key), std::move(value)});
    void *const answer = rbt_insert(&root_, entry.get(), locl_cmp, 1);
    if (!answer) throw std::bad_alloc();
    // The tree owns the new entry now, and answers with that one or with the one that made way for it.
    if (answer != entry.release()) entry.reset(entry_of(answer));
}

const char *TextTree::find(const char *key) const
{
    const locl_string_entry wanted{key};
    const locl_string_entry *const found = entry_of(rbt_find(root_, &wanted, locl_cmp));
    return found ? found->value.get() : nullptr;
}

StringCache::StringCache(std::span<char *> keys, std::span<char *> values)
{
    TextTree *tree = &context_tree_;
    for (std::size_t i = 0; i < std::min(keys.size(), values.size()); ++i) {
        if (!keys[i] || !values[i]) continue;
        if (keys[i] == separator_key && values[i] == separator_value)
            tree = &plain_tree_;
        else
            tree->put(take(keys[i]), take(values[i]));
    }
}

const char *StringCache::find(const char *context, const char *key) const
{
    // Only a key beyond all reason needs the heap. It is never cut: it might name another text then.
    std::array<char, 16384> buffer;
    std::pmr::monotonic_buffer_resource memory(buffer.data(), buffer.size());
    std::pmr::string joined(&memory);
    if (context) {
        joined.reserve(std::strlen(context) + 1 + std::strlen(key));
        joined.append(context).append("_").append(key);
    }
    const char *const text = context_tree_.find(context ? joined.c_str() : key);
    return text ? text : plain_tree_.find(key);
}

} // namespace zorp10
