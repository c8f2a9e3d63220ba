// Files of a test's own.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <sstream>

inline std::string contents(const std::filesystem::path &file)
{
    std::stringstream text;
    text << std::ifstream(file, std::ios::binary).rdbuf();
    return text.str();
}
inline void fill(const std::filesystem::path &file, std::string_view with) { std::ofstream(file, std::ios::binary) << with; }

// Bytes of which no two pieces are alike.
inline std::string sample(std::size_t size)
{
    std::string bytes(size, '\0');
    std::uint32_t value = 1;
    for (char &byte : bytes) byte = static_cast<char>((value = value * 1664525 + 1013904223) >> 24);
    return bytes;
}
