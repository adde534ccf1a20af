#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "deck_archive/contents.h"
#include "library/command.h"
#include "library/context.h"
#include "library/edits.h"

namespace library {

// The material on this device. One handle serves every workspace of the database: the tables are told apart by scope
// (a row of `local_workspaces`), the image files are shared. It owns no connection; each call is lent the store's.
class Library {
public:
    // Creates the image directory if needed, removes what an interrupted command left there and checks that
    // downloaded material is complete.
    [[nodiscard]] static Result<Library> open(sql::Connection& connection,
                                              const std::filesystem::path& data_directory);

    // One command of the interface, outside any transaction.
    [[nodiscard]] Result<Json> run(sql::Connection& connection, const Context& context, Command command);

    // The scope of a workspace, whose row is created if there is none. For writers only: readers take a missing row
    // for an empty library.
    [[nodiscard]] static Result<std::int64_t> ensure_workspace(sql::Connection& connection, const std::string& user_id,
                                                               const std::string& workspace_id);

    // Edits. `mutate` runs one in a transaction of its own, `mutate_in` in the caller's; both queue it for the server.
    [[nodiscard]] Result<Json> mutate(sql::Connection& connection, const Context& context,
                                      const std::string& operation, Json change);
    [[nodiscard]] Result<Json> mutate_in(sql::Transaction& transaction, const Context& context, std::int64_t scope,
                                         const std::string& operation, Json change);
    [[nodiscard]] Result<EditOutcome> save_card(sql::Transaction& transaction, const Context& context,
                                                std::int64_t scope, const std::string& id, std::string_view action,
                                                Json& change, RelatedEntities& related,
                                                const std::optional<Json>& note_binding);

    // Puts image data into a card projection for the interface.
    [[nodiscard]] Result<Json> hydrate(Json card) const;

    // Makes a new deck of an archive, as if the user had built it by hand, or answers the deck that this archive already
    // is. The built-in deck comes with the digest of its archive and replaces its previous version.
    [[nodiscard]] Result<Json> import_archive(sql::Connection& connection, const Context& context,
                                              const deck_archive::contents::Archive& archive);
    [[nodiscard]] Result<Json> import_archive_with_source(sql::Connection& connection, const Context& context,
                                                          const deck_archive::contents::Archive& archive,
                                                          const std::optional<std::string>& installer_digest);
    // Writes a deck into an open, empty file and gives it back, to be made durable.
    [[nodiscard]] Result<deck_archive::container::File> write_archive(sql::Connection& connection,
                                                                      const std::string& user_id,
                                                                      const std::string& workspace_id,
                                                                      const std::string& deck_id, std::int64_t now,
                                                                      deck_archive::container::File file) const;

    [[nodiscard]] Result<Json> thumbnails(sql::Connection& connection, std::int64_t scope,
                                          std::uint64_t download_quota, const thumbnails::Command& command);

    // Cards and decks that lack an image of their present state: edited ones, or those of a download root. `skip` names
    // them as "card:ID" and "deck:ID".
    [[nodiscard]] Result<std::vector<Json>> thumbnail_targets(sql::Connection& connection, std::int64_t scope,
                                                              const std::optional<std::string>& root,
                                                              const std::vector<std::string>& skip, std::size_t limit,
                                                              bool exclude_notes) const;
    // The first target of a download root that still lacks its image.
    [[nodiscard]] Result<std::vector<Json>> pending_thumbnails(sql::Connection& connection, std::int64_t scope,
                                                               const std::string& root) const;

    // DownloadQuota or NoSpace when so many more bytes of downloaded material do not fit.
    [[nodiscard]] Result<void> check_download_capacity(sql::Connection& connection, std::int64_t scope,
                                                       std::uint64_t need, std::uint64_t quota) const;

    // The images of a download root that are not on this device.
    [[nodiscard]] Result<std::vector<Json>> missing(sql::Connection& connection, std::int64_t scope,
                                                    const std::string& root) const;
    // Sends downloads with missing or damaged images to repair: all of them, or those of one scope.
    [[nodiscard]] Result<void> check_download_files(sql::Connection& connection,
                                                    std::optional<std::int64_t> scope = {}) const;

    // The built-in deck of the installation profile: installed or brought up to date at every start, until the learner
    // excludes it for good. The second form takes the archive and its thumbnails instead of the executable's own.
    [[nodiscard]] Result<void> install_onboarding(sql::Connection& connection, const Context& context);
    [[nodiscard]] Result<void> install_onboarding(sql::Connection& connection, const Context& context,
                                                  std::string_view archive_bytes, std::string_view thumbnails);
    [[nodiscard]] Result<void> exclude_installer_deck(sql::Connection& connection, const Context& context,
                                                      std::int64_t scope, const std::string& id);

    // Removes image files that no row names.
    [[nodiscard]] Result<void> recover(sql::Connection& connection) const;

    const std::filesystem::path& assets() const { return assets_; }

private:
    explicit Library(std::filesystem::path assets) : assets_(std::move(assets)) {}
    [[nodiscard]] Result<Json> open_card(sql::Connection& connection, std::int64_t scope, const std::string& id) const;
    [[nodiscard]] Result<void> seed_onboarding_thumbnails(sql::Connection& connection, const Context& context,
                                                          const std::string& digest, std::string_view thumbnails);
    [[nodiscard]] Result<void> change_deck_tag(sql::Transaction& transaction, const Context& context,
                                               std::int64_t scope, const Json& change);

    [[nodiscard]] Result<void> save_thumbnail(sql::Connection& connection, std::int64_t scope,
                                              std::uint64_t download_quota, const thumbnails::Save& request);
    [[nodiscard]] Result<Json> read_batch(sql::Connection& connection, std::int64_t scope,
                                          const thumbnails::ReadBatch& request) const;
    [[nodiscard]] Result<Json::Object> read_scope_batch(sql::Connection& connection, std::int64_t scope,
                                                        const std::string& kind, const std::vector<std::string>& ids,
                                                        const std::optional<std::string>& program,
                                                        const std::optional<std::string>& deck) const;

    std::filesystem::path assets_;
};

}  // namespace library
