// What the library reads in PostScript font files. A binary Type 1 font (PFB) is a row of segments, each with a header of six
// bytes: a marker, its type, and the length of its data, lowest byte first.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include <zorp10/common.h>

namespace zorp10 {

// 0 also for a file that isn't there.
int64 font_file_size(const char *path);

struct NamedFont {
    enum class Kind { binary, type_3 };
    Kind kind;
    std::string name; // not empty, but otherwise whatever the file says
};

// Nothing: the file can't be read, is of neither kind, or has no name in its first megabyte.
std::optional<NamedFont> font_get_name_and_type(const char *path);

// Hands the text form of a PFB file to write(), piece by piece and with the end comment, until that fails. The percentages run
// from 3 to 99. A damaged file is TESSARY_RESULT_BAD_PARAM, when all before the damage has been written.
using WritePiece = std::function<TessaryResult(std::string_view text, float32 percent)>;
TessaryResult pants_dl_font(const char *path, const WritePiece &write);

} // namespace zorp10
