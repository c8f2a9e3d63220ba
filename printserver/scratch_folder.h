// A new folder that goes away with all that is in it.
#pragma once

#include <cstdlib>
#include <filesystem>

namespace printserver {

inline std::filesystem::path make_temporary_folder(const std::filesystem::path &prefix)
{
    std::string name = prefix.string() + "XXXXXX";
    if (!::mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
    return name;
}

class ScratchFolder {
public:
    ScratchFolder() = default;
    ScratchFolder(const ScratchFolder &) = delete;
    ~ScratchFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }

    const std::filesystem::path &path() const { return path_; }
    std::string operator/(std::string_view name) const { return path_ / name; }

private:
    const std::filesystem::path path_ = make_temporary_folder(std::filesystem::temp_directory_path() / "printserver-");
};

} // namespace printserver
