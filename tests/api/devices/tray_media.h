// What DEV_getTrayMediaDimensions says of device 0.
#pragma once

#include "devices_stage.h"

struct TrayMedia {
    explicit TrayMedia(TessaryServerHandle *handle)
    {
        char **tray_names = stale<char *>(), **size_names = stale<char *>();
        float32 *size_xd = stale<float32>(), *size_fd = stale<float32>();
        int32 *custom_size = stale<int32>(), count = 0;
        result =
            DEV_getTrayMediaDimensions(handle, 0, &tray_names, &size_names, &size_xd, &size_fd, &custom_size, &count, nullptr);
        if (tray_names == stale<char *>()) return; // the call never began
        EXPECT_EQ(tray_names || size_names || size_xd || size_fd || custom_size, count > 0);
        trays = taken(tray_names, count);
        media = taken(size_names, count);
        across = taken(size_xd, count);
        along = taken(size_fd, count);
        custom = taken(custom_size, count);
    }

    TessaryResult result;
    Texts trays, media;
    std::vector<float32> across, along;
    std::vector<int32> custom;
};
