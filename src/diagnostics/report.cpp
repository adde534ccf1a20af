#include "diagnostics/report.h"

#include "config/context.h"
#include "files/staged_file.h"

namespace diagnostics {

library::Result<Json> storage_info(sql::Connection& connection, const std::string& user, const std::string& workspace) {
    TRY_LET(const auto workspace_row,
            connection.first_integer("SELECT id FROM local_workspaces WHERE user_id=? AND workspace_id=?", user,
                                     workspace));
    const std::int64_t scope = workspace_row.value_or(0);
    // Each image counts once, however many cards, thumbnails and downloads share it.
    TRY_LET(const auto bytes,
            connection.first_integer(
                "SELECT coalesce(sum(size),0) FROM ( SELECT bytes_hash,max(size) AS size FROM ("
                " SELECT bytes_hash,byte_count AS size FROM local_assets WHERE scope=?1 "
                "UNION ALL SELECT bytes_hash,byte_count FROM local_thumbnails WHERE scope=?1 "
                "UNION ALL SELECT bytes_hash,json_extract(reference,'$.byteCount') FROM local_download_assets "
                "WHERE scope=?1 ) GROUP BY bytes_hash )",
                scope));
    if (!bytes || *bytes < 0) return std::unexpected(library::LibraryError::Storage);
    TRY_LET(const auto pending,
            connection.first_integer("SELECT count(*) FROM local_outbox WHERE scope=? AND sync_retired=0 "
                                     "AND coalesce(json_extract(sync_receipt,'$.status'),'')!='applied'",
                                     scope));
    TRY_LET(const auto schema, connection.first_integer("PRAGMA user_version"));
    return Json{{"associatedBytes", bytes}, {"pendingOperations", pending}, {"schemaVersion", schema}};
}

library::Result<void> save_report(const std::filesystem::path& target, Json storage) {
    const Json report{
        {"appVersion", config::version}, {"format", 1}, {"platform", "linux"}, {"storage", std::move(storage)}};
    if (!target.has_parent_path()) return std::unexpected(library::LibraryError::Storage);
    TRY_LET(auto staged, files::StagedFile::create(target.parent_path()));
    TRY(staged.write(indented(report)));
    return staged.commit(target);
}

}  // namespace diagnostics
