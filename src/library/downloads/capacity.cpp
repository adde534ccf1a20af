/*
 * Tells whether more downloaded bytes fit the user's quota and the disk. The quota is first tested
 * against an upper bound summed from database rows; only when that bound is too high are the files
 * themselves measured. Promised keeps the bound together with the scope and the connection's
 * change count it was computed at, so a later write makes it stale unless add() accounts for that
 * write.
 */
#include "library/downloads/capacity.h"

#include <limits>
#include <system_error>

namespace library::downloads {

namespace {

std::uint64_t saturating_sum(std::uint64_t left, std::uint64_t right) {
    constexpr auto most = std::numeric_limits<std::uint64_t>::max();
    // Comparing with most - right can't overflow itself: with right = 5, a left above most - 5
    // yields most instead of wrapping to a small number that would pass the quota.
    return left > most - right ? most : left + right;
}

}  // namespace

Result<std::uint64_t> Promised::bytes(sql::Connection& connection, std::int64_t scope) {
    if (changes_ == connection.total_changes() && scope_ == scope) return bytes_;
    // total() gives 0.0 for no rows, where sum() would give NULL; being floating point, it needs
    // the cast. A negative byteCount counts as 0 and can't lower the bound.
    TRY_LET(const auto promised,
            connection.first_integer(
                "SELECT CAST((SELECT total(max(0,json_extract(reference,'$.byteCount'))) FROM local_download_assets"
                " WHERE scope=?1)+(SELECT total(byte_count) FROM local_thumbnails WHERE scope=?1) AS INTEGER)",
                scope));
    bytes_ = static_cast<std::uint64_t>(promised.value_or(0));
    changes_ = connection.total_changes();
    scope_ = scope;
    return bytes_;
}

void Promised::add(const sql::Connection& connection, std::int64_t before, std::uint64_t bytes) {
    // A sum that was already stale stays so, and the next bytes() reads it anew. Otherwise 900
    // bytes known at change 40 plus a 50-byte image become 950 at the present count.
    if (changes_ != before) return;
    bytes_ = saturating_sum(bytes_, bytes);
    changes_ = connection.total_changes();
}

Result<std::uint64_t> usage(sql::Connection& connection, const std::filesystem::path& images, std::int64_t scope) {
    // UNION drops repeated hashes, also between images and thumbnails. Thumbnails count only while
    // their entity is a member of some download.
    TRY_LET(const auto hashes, connection.rows<std::string>(
                                   "SELECT bytes_hash FROM local_download_assets WHERE scope=?1"
                                   " UNION SELECT t.bytes_hash FROM local_thumbnails t WHERE t.scope=?1 AND EXISTS("
                                   "SELECT 1 FROM local_download_members m WHERE m.scope=t.scope"
                                   " AND m.kind=t.kind AND m.entity_id=t.entity_id)",
                                   scope));
    std::uint64_t total = 0;
    for (const std::string& hash : hashes) {
        std::error_code error;
        const std::uintmax_t size = std::filesystem::file_size(images / hash, error);
        // An image that isn't there yet fails here and adds nothing.
        if (!error) total = saturating_sum(total, size);
    }
    return total;
}

std::optional<std::uint64_t> available_bytes(const std::filesystem::path& directory) {
    std::error_code error;
    const auto space = std::filesystem::space(directory, error);
    if (error) return std::nullopt;
    return space.available;
}

Result<void> check_capacity(std::uint64_t usage, std::uint64_t need, std::uint64_t quota,
                            std::optional<std::uint64_t> available) {
    // Filling the quota exactly is allowed: 90 used and 10 needed fit 100. Free space is compared
    // with the need alone, since used bytes are already on the disk; an unknown amount refuses
    // nothing.
    if (saturating_sum(usage, need) > quota) return std::unexpected(LibraryError::DownloadQuota);
    if (available && need > *available) return std::unexpected(LibraryError::NoSpace);
    return {};
}

Result<void> check_capacity(const Workspace& workspace, std::uint64_t need) {
    // A deck has many images, and looking at all files for each of them would take longer than to write it.
    const std::uint64_t quota = workspace.context.download_quota;
    Promised unknown;
    Promised& known = workspace.promised ? *workspace.promised : unknown;
    TRY_LET(const std::uint64_t promised, known.bytes(workspace.connection, workspace.scope));
    // The bound may already contain the need, as an awaited image has its row before its file.
    // With quota 100, rows promising 80 and 30 of them needed, 110 is too much; the files hold 50,
    // and 50 + 30 fits.
    if (saturating_sum(promised, need) <= quota) {
        return check_capacity(promised, need, quota, available_bytes(workspace.images));
    }
    TRY_LET(const std::uint64_t used, usage(workspace.connection, workspace.images, workspace.scope));
    return check_capacity(used, need, quota, available_bytes(workspace.images));
}

}  // namespace library::downloads
