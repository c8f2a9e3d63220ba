// A record on standard output, for debugging.
#include <cstdio>

#include "api/shared/attributes.h"
#include "pipe_signal.h"

using namespace zorp10;

namespace {

const char *shown(const char *text) { return text ? text : "(null)"; }

void print(const TessaryAttributes *list, int64 depth)
{
    for (const Attribute entry : Entries(list)) {
        for (int64 level = 0; level <= depth; ++level) std::fputs("   ", stdout);
        std::printf("%4d [%32s : %-32s] %s\n", entry.index, shown(entry.key), shown(entry.value),
                    entry.locked ? "LOCKED" : "......");
        print(entry.nested, depth + 1);
    }
}

} // namespace

void printAttributes(const TessaryAttributes *attributes, int32 depth)
{
    const zorpcore::NoPipeSignal quiet(stdout);
    print(attributes, depth);
}
