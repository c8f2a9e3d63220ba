// An attribute session on a whole server, and what the tests of settings share.
#pragma once

#include <zorp10/attr.h>

#include "server_test.h"

using printserver::Settings;

constexpr int32 current = TESSARY_ATTR_FLAG_CURRENT;
constexpr int32 factory = TESSARY_ATTR_FLAG_FACTORY;
constexpr int32 unpublished = TESSARY_ATTR_FLAG_UNPUBLISHED;
constexpr int32 custom = TESSARY_ATTR_FLAG_VALUE_CUSTOM;

// Hands the base the matching pair of calls, so that a session opened as an attribute session is
// closed as one.
struct SettingsSession : OpenSession {
    explicit SettingsSession(TessaryServerHandle *handle) : OpenSession(handle, ATTR_openSession, ATTR_closeSession) {}
};

class SettingsTest : public ServerTest {
protected:
    using ServerTest::ServerTest;

    template <class... Outputs>
    void answer(const char *call, int32 result, Outputs &&...outputs)
    {
        // Bends the named call so that the server answers with this result, followed by the
        // outputs in the order given.
        server.bend(call, answering(result, outputs...));
    }

    // A reference to the server's own settings, so what a test changes here is what the server
    // works with.
    Settings &settings = server.settings;
    // Initialized after the base, which provides the handle, and destroyed before it.
    SettingsSession session{handle};
};

// Trees that no sound server has.
inline const Value none = Value::none();
// The count is taken as given and not compared with the values, so a test can make the two
// disagree. Name, flags and values may be of the wrong kind too.
inline Value odd_key(const Value &name, const Value &flags, const Value &values, int32 count)
{
    return printserver::record(name, none, 0, flags, values, count);
}
template <class... Elements>
Value array_of(Elements &&...elements)
{
    return Value::array(printserver::to_values(elements...));
}

// A key's values as "name/flags".
inline Texts values_on(const Settings &settings, int32 device, const char *name)
{
    Texts values;
    // Kept in a local, as the loop below refers to a part of it.
    const auto key = settings.key(device, name);
    for (const auto &value : key.value().values) values.push_back(value.name + "/" + std::to_string(value.flags));
    return values;
}
