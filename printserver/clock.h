// The server's date, time, locales and time zone. What its information tells of them is kept there, so the two always agree. The
// clock stands still and shows its time without a zone's offset: what is set is read back.
#pragma once

#include <chrono>

#include "server_control.h"

namespace printserver {

class Clock : public Service {
public:
    struct Zone {
        std::optional<std::string> name;
        std::int32_t offset = 0; // minutes west of UTC
        bool has_dst = false;
    };

    static inline const std::vector<std::string> os_locales{"en_US", "de_DE", "ja_JP"};

    Clock(PrintServer &server, ServerControl &control);
    void add_samples() override;

    void set_zones(std::vector<Zone> zones); // the current one stays, listed or not

private:
    void teach_time();
    void teach_locales();
    void teach_zones();

    std::chrono::sys_days today() const;
    std::chrono::hh_mm_ss<std::chrono::seconds> time() const;
    void set_clock(std::chrono::sys_seconds now);
    void set_date(const Request &call);
    void set_time(const Request &call);
    void set_locales(const Request &call);
    void set_zone(const Request &call);

    template <class Field>
    void inform(Field ServerControl::Information::*field, std::type_identity_t<Field> value);

    ServerControl &control_;
    std::string os_locale_ = os_locales.front();
    std::int64_t date_format_ = 0;
    std::int64_t number_format_ = 0;
    std::int64_t measurement_unit_ = 0;
    std::int64_t paper_size_ = 0;
    std::vector<Zone> zones_{{"UTC"}};
    std::int64_t dst_ = 0;
};

} // namespace printserver
