// What a server is and how much room it has, also where it lacks the newer calls.
#include "api/server/information.h"

#include "api/shared/fallback.h"
#include "api/shared/outcome.h"
#include "api/shared/owned.h"
#include "api/shared/session.h"

using namespace zorp10;

namespace {

constexpr const char *product_name_files[] = {"/not-scsi0/product.name", "/not-scsi0/persist/product.name"};
constexpr int32 longest_product_name = 1023;

using ServerInfo = Owned<TessaryServerInfo, SERVER_freeInfo>;

constexpr int64 in_bytes(int32 kibibytes) { return int64{kibibytes} * 1024; }

// The first file that can be read, as it stands.
TessaryResult read_product_name(TessaryServerHandle *server, Text &product)
{
    Session files(server, trpc_blocking_FT_openSession, trpc_blocking_FT_closeSession);
    TessaryResult result = files.result();
    if (failed(result)) return result;

    for (const char *const file : product_name_files) {
        char name[longest_product_name];
        int32 length = longest_product_name;
        result = trpc_blocking_FT_read(files, file, name, 0, &length, nullptr);
        if (failed(result)) continue;
        product = new_text({name, static_cast<std::size_t>(length)});
        break;
    }
    return result;
}

TessaryResult disk_from_older_record(TessaryServerHandle *server, int64 *disk_free, int64 *disk_total)
{
    ServerInfo info;
    if (const TessaryResult result = read_server_info(server, info.out()); failed(result)) return result;
    put(disk_free, in_bytes(info->disk_available));
    put(disk_total, in_bytes(info->disk_total));
    return TESSARY_RESULT_OK;
}

// The disk figures of several servers.
struct Disks {
    int32 count = 0;
    OwnedArray<char *> servers{&count};
    OwnedArray<int64> free{&count};
    OwnedArray<int64> total{&count};
};

// An older server speaks only for itself.
TessaryResult list_own_disk(TessaryServerHandle *server, Disks &disks)
{
    int64 free = 0;
    int64 total = 0;
    if (const TessaryResult result = trpc_blocking_SERVER_getDiskInfo(server, &free, &total, nullptr); failed(result))
        return result;

    disks.count = 1;
    *disks.servers.out() = allocate<char *>();
    *disks.free.out() = allocate<int64>();
    *disks.total.out() = allocate<int64>();
    disks.servers[0] = copy_of(server->hostname).release();
    disks.free[0] = free;
    disks.total[0] = total;
    return TESSARY_RESULT_OK;
}

Owned<TessaryServerInfo64> widened(const TessaryServerInfo &older, int64 disk_free, int64 disk_total)
{
    auto info = new_record<TessaryServerInfo64>();
    copy_of(older.name).hand_to(&info->name);
    copy_of(older.version).hand_to(&info->version);
    copy_of(older.serial_number).hand_to(&info->serial_number);
    copy_of(older.locale).hand_to(&info->locale);
    copy_of(older.timezone).hand_to(&info->timezone);
    info->disk_available = disk_free;
    info->disk_total = disk_total;
    info->memory_available = in_bytes(older.memory_available);
    info->memory_total = in_bytes(older.memory_total);
    info->epoch_time = older.epoch_time;
    info->uptime = older.uptime;
    return info;
}

} // namespace

TessaryResult zorp10::read_server_info(TessaryServerHandle *server, TessaryServerInfo **info)
{
    const TessaryResult result = trpc_blocking_SERVER_getInfo(server, info, nullptr);
    return with_output(result, *info);
}

TessaryResult trpc_blocking_SERVER_getProductID(TessaryServerHandle *server_handle, char **product_id, TessaryNBTicket *)
{
    if (!product_id) return TESSARY_RESULT_BAD_PARAM;
    clear(product_id);
    Text product;
    const TessaryResult result =
        with_fallback([&] { return trpc_physical_SERVER_getProductID(server_handle, product.out(), nullptr); },
                      [&] { return read_product_name(server_handle, product); }, product);
    if (!failed(result)) product.hand_to(product_id);
    return result;
}

TessaryResult trpc_blocking_SERVER_getDiskInfo(TessaryServerHandle *server_handle, int64 *disk_free, int64 *disk_total,
                                               TessaryNBTicket *)
{
    return with_fallback([&] { return trpc_physical_SERVER_getDiskInfo(server_handle, disk_free, disk_total, nullptr); },
                         [&] { return disk_from_older_record(server_handle, disk_free, disk_total); });
}

TessaryResult trpc_blocking_SERVER_getDiskInfoEx(TessaryServerHandle *server_handle, char ***servers, int64 **disk_free,
                                                 int64 **disk_total, int32 *num_servers, TessaryNBTicket *)
{
    Disks disks;
    const auto ask_server = [&] {
        return trpc_physical_SERVER_getDiskInfoEx(server_handle, disks.servers.out(), disks.free.out(), disks.total.out(),
                                                  &disks.count, nullptr);
    };
    const auto compose = [&] {
        if (!servers || !disk_free || !disk_total || !num_servers) return TESSARY_RESULT_BAD_PARAM;
        clear(servers, disk_free, disk_total, num_servers);
        return list_own_disk(server_handle, disks);
    };
    if (const TessaryResult result = with_fallback(ask_server, compose, disks.servers, disks.free, disks.total); failed(result))
        return result;
    disks.servers.hand_to(servers, num_servers);
    disks.free.hand_to(disk_free);
    disks.total.hand_to(disk_total);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_SERVER_getInfo64(TessaryServerHandle *server_handle, TessaryServerInfo64 **info, TessaryNBTicket *)
{
    Owned<TessaryServerInfo64> record;
    const auto ask_server = [&] { return trpc_physical_SERVER_getInfo64(server_handle, record.out(), nullptr); };
    const auto compose = [&] {
        // The disk call may know more than fits into the older record.
        int64 disk_free = 0;
        int64 disk_total = 0;
        TessaryResult result = trpc_blocking_SERVER_getDiskInfo(server_handle, &disk_free, &disk_total, nullptr);
        if (failed(result)) return result;

        clear(info);
        ServerInfo older;
        result = read_server_info(server_handle, older.out());
        if (!failed(result)) record = widened(*older, disk_free, disk_total);
        return result;
    };
    const TessaryResult result = with_fallback(ask_server, compose, record);
    if (!failed(result)) record.hand_to(info);
    return result;
}
