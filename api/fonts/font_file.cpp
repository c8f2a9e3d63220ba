#include "api/fonts/font_file.h"

#include <algorithm>
#include <array>

#include <sys/stat.h>

#include "api/shared/local_files.h"
#include "api/shared/results.h"
#include "api/shared/texts.h"

namespace zorp10 {
namespace {

using std::string_view;

constexpr std::size_t header_size = 6;
constexpr char marker = '\x80';
enum SegmentType : char { text_segment = 1, binary_segment = 2, end_segment = 3 };

bool begins_segment(string_view header, SegmentType type)
{
    return header.size() > 1 && header[0] == marker && header[1] == type;
}
bool begins_data(string_view header) { return begins_segment(header, text_segment) || begins_segment(header, binary_segment); }

std::size_t data_length(string_view header)
{
    std::size_t length = 0;
    for (std::size_t at = header_size - 1; at > 1; --at) length = length << 8 | static_cast<unsigned char>(header[at]);
    return length;
}

// Names

constexpr std::size_t searched_bytes = (1 << 20) - 1;

string_view up_to(string_view text, string_view any_of) { return text.substr(0, text.find_first_of(any_of)); }
string_view up_to_nul(string_view bytes) { return bytes.substr(0, bytes.find('\0')); }

// Empty when the key is missing.
string_view behind(string_view text, string_view key)
{
    const std::size_t at = text.find(key);
    return at == text.npos ? string_view() : text.substr(at + key.size());
}

// Nothing without a line end: the text may have been cut there.
std::optional<string_view> first_line(string_view text)
{
    const string_view line = up_to(text, "\r\n");
    return line.size() < text.size() ? std::optional(line) : std::nullopt;
}

string_view rest_of_line(string_view text, string_view key) { return first_line(behind(text, key)).value_or(""); }

// %!PS-AdobeFont-1.0: Name 001.000
string_view name_in_comment(string_view text)
{
    return up_to(without_leading_space(behind(rest_of_line(text, "PS-AdobeFont"), ":")), white_space);
}

// /FontName /Name def
string_view defined_name(string_view text) { return up_to(behind(rest_of_line(text, "/FontName"), "/"), white_space); }

// /FontType 3 def. Only the first digit counts.
bool is_type_3(string_view text)
{
    const string_view value = behind(text, "/FontType");
    const auto line = first_line(value);
    return (line ? without_leading_space(*line) : value).starts_with('3');
}

std::optional<NamedFont> named(NamedFont::Kind kind, string_view name)
{
    return name.empty() ? std::nullopt : std::optional(NamedFont{kind, std::string(name)});
}

std::optional<NamedFont> identify(string_view bytes)
{
    if (bytes.size() < header_size || bytes[0] != marker) {
        const string_view text = up_to_nul(bytes);
        return is_type_3(text) ? named(NamedFont::Kind::type_3, defined_name(text)) : std::nullopt;
    }
    const string_view text = up_to_nul(bytes.substr(header_size));
    string_view name = name_in_comment(text);
    if (name.empty()) name = defined_name(text);
    if (begins_data(bytes)) return named(NamedFont::Kind::binary, name);
    // The first segment's type stands for the font's, also where it is that of the end.
    return begins_segment(bytes, end_segment) ? named(NamedFont::Kind::type_3, name) : std::nullopt;
}

// The text form

// Reads 4096 bytes at a time. No piece of a segment reaches across two reads.
class Reader {
public:
    explicit Reader(const char *path) : file_(open_unbuffered(path, "re")), size_(font_file_size(path)) {}

    bool is_open() const { return file_ != nullptr; }
    bool has_failed() const { return std::ferror(file_.get()) != 0; }
    float32 percent() const { return percent_; }

    // Empty at the file's end, and after a failure.
    string_view piece(std::size_t most)
    {
        if (rest_.empty()) read_on();
        const string_view taken = rest_.substr(0, most);
        rest_.remove_prefix(taken.size());
        return taken;
    }

    // Shorter only where piece() is empty.
    std::string header()
    {
        std::string bytes(piece(header_size));
        if (bytes.size() < header_size) bytes += piece(header_size - bytes.size());
        return bytes;
    }

private:
    void read_on()
    {
        const std::size_t size = std::fread(buffer_.data(), 1, buffer_.size(), file_.get());
        rest_ = {buffer_.data(), has_failed() ? 0 : size};
        read_ += std::ssize(rest_);
        if (size_ > 0 && read_ <= size_)
            percent_ = static_cast<float32>(3 + 95 * static_cast<double>(read_) / static_cast<double>(size_));
    }

    const LocalFile file_;
    const int64 size_;
    std::array<char, 4096> buffer_;
    string_view rest_; // of the last read
    int64 read_ = 0;
    float32 percent_ = 3;
};

std::string with_line_feeds(string_view piece)
{
    std::string text(piece);
    std::ranges::replace(text, '\r', '\n');
    return text;
}

std::string hexadecimal_lines(string_view piece)
{
    constexpr std::size_t bytes_a_line = 32;
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text;
    for (std::size_t at = 0; at < piece.size(); at += bytes_a_line) {
        for (const unsigned char byte : piece.substr(at, bytes_a_line)) text += {digits[byte >> 4], digits[byte & 15]};
        text += '\n';
    }
    return text;
}

TessaryResult write_segment(Reader &reader, string_view header, const WritePiece &write)
{
    const auto convert = begins_segment(header, text_segment) ? with_line_feeds : hexadecimal_lines;
    for (std::size_t left = data_length(header); left > 0;) {
        const string_view piece = reader.piece(left);
        if (piece.empty()) return reader.has_failed() ? TESSARY_RESULT_SYSTEM_ERROR : TESSARY_RESULT_BAD_PARAM;
        if (const TessaryResult written = write(convert(piece), reader.percent()); failed(written)) return written;
        left -= piece.size();
    }
    return TESSARY_RESULT_OK;
}

// Good files often have only two bytes of their end segment, or none of it.
bool ends_font(string_view header)
{
    return header.size() < header_size ? !begins_data(header) : begins_segment(header, end_segment);
}

} // namespace

int64 font_file_size(const char *path)
{
    struct stat status {};
    return stat(path, &status) == 0 ? status.st_size : 0;
}

std::optional<NamedFont> font_get_name_and_type(const char *path)
{
    const auto bytes = read_file(path, searched_bytes);
    return bytes ? identify(*bytes) : std::nullopt;
}

TessaryResult pants_dl_font(const char *path, const WritePiece &write)
{
    Reader reader(path);
    if (!reader.is_open()) return TESSARY_RESULT_FILE_NOT_FOUND;
    for (;;) {
        const std::string header = reader.header();
        if (reader.has_failed()) return TESSARY_RESULT_SYSTEM_ERROR;
        if (ends_font(header)) return write("%%EOF", 99);
        if (header.size() < header_size || !begins_data(header)) return TESSARY_RESULT_BAD_PARAM;
        if (const TessaryResult written = write_segment(reader, header, write); failed(written)) return written;
    }
}

} // namespace zorp10
