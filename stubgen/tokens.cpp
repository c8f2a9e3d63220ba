#include "tokens.h"

#include <cctype>

namespace stubgen {
namespace {

bool is_word(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

std::size_t behind(std::string_view text, std::string_view end)
{
    const std::size_t found = text.find(end);
    return found == text.npos ? text.size() : found + end.size();
}

// A preprocessor line goes on behind a backslash.
std::size_t length_of_directive(std::string_view text)
{
    std::size_t length = behind(text, "\n");
    while (length < text.size() && text[length - 2] == '\\') length += behind(text.substr(length), "\n");
    return length;
}

// The length of what stands first, if that is nothing for us.
std::size_t skipped(std::string_view text, bool line_start)
{
    if (std::isspace(static_cast<unsigned char>(text[0]))) return 1;
    if (line_start && text[0] == '#') return length_of_directive(text);
    if (text.starts_with("//")) return behind(text, "\n");
    if (text.starts_with("/*")) return 2 + behind(text.substr(2), "*/");
    return 0;
}

std::size_t length_of_text(std::string_view text)
{
    std::size_t end = 1;
    while (end < text.size() && text[end] != '"' && text[end] != '\n') end += text[end] == '\\' ? 2 : 1;
    return end < text.size() && text[end] == '"' ? end + 1 : 0;
}

} // namespace

std::vector<Token> cut(std::string_view source, const std::string &file)
{
    std::vector<Token> tokens;
    int line = 1;
    bool line_start = true;
    while (!source.empty()) {
        std::size_t length = skipped(source, line_start);
        if (length == 0) {
            Token token{Token::Kind::sign, {}, line};
            length = 1;
            if (is_word(source[0])) {
                token.kind = std::isdigit(static_cast<unsigned char>(source[0])) ? Token::Kind::number : Token::Kind::word;
                length = std::ranges::find_if_not(source, is_word) - source.begin();
            } else if (source[0] == '"') {
                token.kind = Token::Kind::text;
                length = length_of_text(source);
                if (length == 0) throw Error({file, line}, "this text has no end");
            }
            token.text = source.substr(0, length);
            tokens.push_back(token);
            line_start = false;
        }
        const auto newlines = static_cast<int>(std::ranges::count(source.substr(0, length), '\n'));
        line += newlines;
        line_start |= newlines > 0;
        source.remove_prefix(length);
    }
    tokens.push_back({Token::Kind::end, source, line});
    return tokens;
}

} // namespace stubgen
