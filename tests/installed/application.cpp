// Only has to build: C++ hands a string literal to nothing but a const parameter, and links to C names only when told so.
#include <zorp10/feat.h>
#include <zorp10/ft.h>
#include <zorp10/init.h>
#include <zorpcore.h>

int main()
{
    TessaryServerHandle *server = nullptr;
    INIT_connect("press", "operator", "letterpress", "application", "key", "trpc", -1, -1, 10, 1, 0, &server, nullptr);
    char *value = nullptr;
    FEAT_getFeatureValue(server, "Hot Folders", &value, nullptr);
    TessarySessionHandle files{};
    FT_openSession(server, &files, nullptr);
    FT_putFile(&files, "poster.pdf", "/poster.pdf", nullptr);
    FT_write(&files, "/note", "urgent", 0, 6, nullptr);
    return INIT_disconnect(server, nullptr);
}
