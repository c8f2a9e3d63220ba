// Fonts that are stored and deleted without the server's font service: by print jobs, or as a file in its font folder.
#include <algorithm>

#include "api/fonts/font_file.h"
#include "api/shared/outcome.h"
#include "api/shared/paths.h"
#include "api/shared/session.h"
#include "api/shared/step.h"
#include "services/call_terms.h"

using namespace zorp10;

namespace {

// A text with a place for a font's name.
struct Form {
    std::string_view before;
    std::string_view after;

    std::string with(std::string_view name) const { return std::string(before).append(name).append(after); }

    // Names come from files and callers. None may lead out of its folder, or make the text longer than 1023 bytes.
    bool takes(std::string_view name) const
    {
        const auto is_unsafe = [](unsigned char byte) { return byte < 0x20 || byte == 0x7F || byte == '\\'; };
        return is_plain_name(name) && std::ranges::none_of(name, is_unsafe) && before.size() + name.size() + after.size() < 1024;
    }
};

// Has the printer copy the rest of the job into a file. The font follows on its last line.
constexpr Form font_download_header{"/fd (fonts/", ") (w) file def \n"
                                                   "/buff 128 string def \n"
                                                   "{ %%loop \n"
                                                   "currentfile buff readstring { %%ifelse \n"
                                                   "fd exch writestring\n"
                                                   "} { %%else\n"
                                                   "dup length 0 gt { %%ifelse\n"
                                                   "fd exch writestring\n"
                                                   "} { %%else\n"
                                                   "pop \n"
                                                   "} ifelse \n"
                                                   "fd closefile \n"
                                                   "exit } ifelse } bind loop "};
constexpr Form deletion_program{"%!PS-Adobe-3.0\r\n(fonts/", ") deletefile\r\n"};
constexpr Form path_in_font_folder{"/not-scsi0/adobe/fonts//", ""}; // servers have always been sent both slashes

// For a PostScript string, which a parenthesis would end: the printer would run the rest of the name.
std::string escaped(std::string_view name)
{
    std::string text;
    for (const char byte : name) {
        if (byte == '(' || byte == ')') text += '\\';
        text += byte;
    }
    return text;
}

// It is dropped unless it is closed with DL_closeSession.
Session open_job(TessaryServerHandle *server, const char *title)
{
    return {[=](TessarySessionHandle *job) { return DL_openSession(server, "direct", title, "font", job, nullptr); }, DL_cancel};
}

TessaryResult write_text(TessarySessionHandle *job, std::string_view text, TessaryNBTicket *ticket)
{
    return DL_writeBuffer(job, text.data(), static_cast<int32>(text.size()), ticket);
}

// The ways of one font file to the printer.
class Download {
public:
    enum class Progress { shown, none };

    Download(TessaryServerHandle *server, const char *filename, TessaryNBTicket *ticket, Progress progress)
        : server_(server), filename_(filename), ticket_(ticket), watcher_(progress == Progress::shown ? ticket : nullptr)
    {
    }

    TessaryResult unchanged() const
    {
        return as_job(filename_, [&](TessarySessionHandle *job) {
            return step(2, [&](TessaryNBTicket *inner) { return DL_writeFile(job, filename_, inner); });
        });
    }

    TessaryResult in_text_form(const std::string &name) const
    {
        if (!font_download_header.takes(name)) return TESSARY_RESULT_BAD_PARAM;
        return as_job(name.c_str(), [&](TessarySessionHandle *job) {
            const auto write = [&](std::string_view text, float32 percent) {
                return step(percent, [&](TessaryNBTicket *inner) { return write_text(job, text, inner); });
            };
            const TessaryResult begun = write(font_download_header.with(escaped(name)), 2);
            return failed(begun) ? begun : pants_dl_font(filename_, write);
        });
    }

    TessaryResult into_font_folder(const std::string &name) const
    {
        if (!path_in_font_folder.takes(name)) return TESSARY_RESULT_BAD_PARAM;
        if (nb_is_canceled(ticket_)) return TESSARY_RESULT_CANCELED;
        Session files(server_, FT_openSession, FT_closeSession);
        watcher_.report(0, 1);
        if (failed(files.result())) return files.result();

        const std::string path = path_in_font_folder.with(name);
        boolean is_there = false;
        if (const TessaryResult asked = ask(FT_fileExists, files, path.c_str(), &is_there); failed(asked)) return asked;
        if (is_there) {
            files.close();
            return unchanged();
        }
        const TessaryResult uploaded = upload(files, path.c_str());
        return first_failure(uploaded, files.close());
    }

private:
    // Heeds a cancel and the handle's time limit. The percentage is reported whatever becomes of it.
    TessaryResult step(float32 percent, const std::function<TessaryResult(TessaryNBTicket *)> &start) const
    {
        const TessaryResult result = run_step(ticket_, {.seconds = time_limit(server_)}, start);
        watcher_.report(0, percent);
        return result;
    }

    TessaryResult as_job(const char *title, const std::function<TessaryResult(TessarySessionHandle *)> &fill) const
    {
        if (nb_is_canceled(ticket_)) return TESSARY_RESULT_CANCELED;
        Session job = open_job(server_, title);
        watcher_.report(0, 1);
        if (failed(job.result())) return job.result();
        if (const TessaryResult filled = fill(job); failed(filled)) return filled;
        return nb_is_canceled(ticket_) ? TESSARY_RESULT_CANCELED : job.close_with(DL_closeSession);
    }

    // Any later call, a repetition of this one included, would take half a file for an installed font.
    TessaryResult upload(TessarySessionHandle *files, const char *path) const
    {
        if (nb_is_canceled(ticket_)) return TESSARY_RESULT_CANCELED;
        forbid_repetition();
        const TessaryResult result = step(2, [&](TessaryNBTicket *inner) { return FT_putFile(files, filename_, path, inner); });
        const auto remove = [=](TessarySessionHandle *session) { return FT_delete(session, path, nullptr); };
        if (failed(result)) roll_back(files, FT_openSession, FT_closeSession, remove);
        return result;
    }

    TessaryServerHandle *const server_;
    const char *const filename_;
    TessaryNBTicket *const ticket_;
    const TicketId watcher_; // of the progress
};

TessaryResult download_postscript(TessaryServerHandle *server, const char *filename, TessaryNBTicket *ticket)
{
    if (font_file_size(filename) < 1) return TESSARY_RESULT_FILE_NOT_FOUND;
    const Download download(server, filename, ticket, Download::Progress::shown);
    const auto font = font_get_name_and_type(filename);
    if (!font) return download.unchanged();
    return font->kind == NamedFont::Kind::binary ? download.in_text_form(font->name) : download.into_font_folder(font->name);
}

bool is_pcl(TessaryFontFormatType format)
{
    return format == TESSARY_FONT_FORMAT_PCL_DISK || format == TESSARY_FONT_FORMAT_PCL_SOFT ||
           format == TESSARY_FONT_FORMAT_PCL_INTERNAL;
}

} // namespace

TessaryResult trpc_blocking_FONT_downloadEx(TessarySessionHandle *handle, const char *filename, TessaryFontFormatType font_format,
                                            TessaryNBTicket *nbticket)
{
    const bool is_postscript = font_format == TESSARY_FONT_FORMAT_PS;
    if (!is_postscript && !is_pcl(font_format)) return TESSARY_RESULT_OK; // callers may offer all their fonts, and rely on that
    if (!filename) return TESSARY_RESULT_BAD_PARAM;
    if (is_postscript) return download_postscript(handle->server_handle, filename, nbticket);
    return Download(handle->server_handle, filename, nbticket, Download::Progress::none).unchanged();
}

TessaryResult trpc_blocking_FONT_deleteEx(TessarySessionHandle *handle, const char *font_name, TessaryNBTicket *)
{
    if (!font_name || !deletion_program.takes(font_name)) return TESSARY_RESULT_BAD_PARAM;
    Session job = open_job(handle->server_handle, font_name);
    if (failed(job.result())) return job.result();
    const TessaryResult written = write_text(job, deletion_program.with(escaped(font_name)), nullptr);
    return failed(written) ? written : job.close_with(DL_closeSession);
}

void pants_function() {}
