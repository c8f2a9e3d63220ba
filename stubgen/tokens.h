// Cuts a C header into words, numbers, texts and signs. Comments and preprocessor lines are skipped.
#pragma once

#include <string_view>

#include "model.h"

namespace stubgen {

struct Token {
    enum class Kind { word, number, text, sign, end };
    Kind kind;
    std::string_view text; // in the source
    int line;
};

std::vector<Token> cut(std::string_view source, const std::string &file);

} // namespace stubgen
