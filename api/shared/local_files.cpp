/*
 * Sorts regular files from pipes, terminals and the like by the mode that the system reports,
 * since only the former can be read again or read without waiting. It also prints to standard
 * error.
 */
#include "api/shared/local_files.h"

#include <algorithm>
#include <cstdarg>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "pipe_signal.h"
#include "services/frame.h"

namespace zorp10 {

void note_first_use(const LocalFile &file)
{
    struct stat status {};
    // A file whose state can't be learned counts as one that can't be taken from its start again.
    if (fstat(fileno(file.get()), &status) != 0 || !S_ISREG(status.st_mode)) forbid_any_repetition();
}

void to_standard_error(const char *format, ...)
{
    const zorpcore::NoPipeSignal quiet(stderr);
    std::va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
}

std::optional<std::string> read_file(const std::string &path, std::size_t most)
{
    // Opening a pipe would wait for its writer, or wake one. Nor does this wait for a pipe that takes the file's place meanwhile.
    struct stat status {};
    if (stat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode)) return "";
    const int descriptor = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
    if (descriptor < 0) return std::nullopt;
    const LocalFile file(fdopen(descriptor, "r"));
    if (!file) {
        // Until fdopen succeeds nothing owns the descriptor; afterwards the file closes it.
        close(descriptor);
        return std::nullopt;
    }
    // Asks about what was really opened, and brings the size used below.
    if (fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) return "";
    // With 5000 bytes on disk and a limit of 4096, this makes room for 4096. If the file has
    // shrunk since, the resize cuts the text to what was read.
    std::string bytes(std::min(static_cast<std::size_t>(status.st_size), most), '\0');
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file.get()));
    if (std::ferror(file.get())) bytes.clear();
    return bytes;
}

} // namespace zorp10
