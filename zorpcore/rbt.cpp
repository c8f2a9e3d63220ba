// Red-black trees. The sentinel is shared by all trees of the process, so nothing here ever writes to it.
#include <utility>

#include "zorpcore.h"

namespace {

using Side = rbt_node *rbt_node::*;

rbt_node nil{nullptr, &nil, &nil, &nil, 0};

// Puts the node's child on one side into the node's own place; the node becomes that child's child on the other side.
void lift_child(rbt_node **root, rbt_node *node, Side side, Side other)
{
    rbt_node *child = node->*side;
    node->*side = child->*other;
    if (child->*other != &nil) (child->*other)->parent = node;
    child->*other = node;
    child->parent = node->parent;
    if (node->parent == &nil)
        *root = child;
    else
        (node->parent->left == node ? node->parent->left : node->parent->right) = child;
    node->parent = child;
}

// A new node is red, and a red node has no red child: moves the clash upwards until it can be turned away.
void balance(rbt_node **root, rbt_node *node)
{
    while (node->parent->red) {
        rbt_node *parent = node->parent;
        rbt_node *grandparent = parent->parent;
        const bool on_left = parent == grandparent->left;
        const Side side = on_left ? &rbt_node::left : &rbt_node::right;
        const Side other = on_left ? &rbt_node::right : &rbt_node::left;
        rbt_node *uncle = grandparent->*other;
        grandparent->red = 1;
        if (uncle->red) {
            parent->red = uncle->red = 0;
            node = grandparent;
            continue;
        }
        if (node == parent->*other) {
            lift_child(root, parent, other, side);
            std::swap(node, parent);
        }
        parent->red = 0;
        lift_child(root, grandparent, side, other);
    }
    (*root)->red = 0;
}

} // namespace

rbt_node *rbt_get_NIL(void) { return &nil; }

void *rbt_insert(rbt_node **root, void *payload, rbt_compare compare, int32 replace)
{
    rbt_node *parent = &nil;
    rbt_node **place = root;
    while (*place != &nil) {
        parent = *place;
        const int32 order = compare(payload, parent->payload);
        if (order == 0) return replace ? std::exchange(parent->payload, payload) : parent->payload;
        place = order < 0 ? &parent->left : &parent->right;
    }
    auto *node = static_cast<rbt_node *>(tessary_core_malloc(sizeof(rbt_node)));
    if (!node) return nullptr;
    *node = {payload, parent, &nil, &nil, 1};
    *place = node;
    balance(root, node);
    return payload;
}

void *rbt_find(rbt_node *root, const void *probe, rbt_compare compare)
{
    while (root != &nil) {
        const int32 order = compare(probe, root->payload);
        if (order == 0) return root->payload;
        root = order < 0 ? root->left : root->right;
    }
    return nullptr;
}

void rbt_freenode(rbt_node *node)
{
    if (node != &nil) tessary_core_free(node);
}
