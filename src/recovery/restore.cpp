#include "files/staged_file.h"
#include "recovery/internal.h"
#include "store/migrations.h"

// The order of the steps is what keeps one whole profile on the disk at every moment: the current state is preserved
// before the restore is decided by its marker, and after that each step can be repeated from the beginning.
namespace recovery {
namespace {

namespace fs = std::filesystem;

Result<bool> is_there(const fs::path& path) {
    std::error_code error;
    const bool found = fs::exists(path, error);
    if (error) return std::unexpected(Error::system(error.value()));
    return found;
}

Result<Manifest> usable_checkpoint(const fs::path& checkpoint) {
    TRY_LET(Manifest manifest, verify(checkpoint));
    if (manifest.schema > store::migrations().size()) {
        return std::unexpected("Копия создана более новой версией приложения.");
    }
    return manifest;
}

Result<void> preserve(const fs::path& data) {
    TRY_LET(const fs::path preserved, snapshot_directory(data, "preserved"));
    for (const char* name :
         {"session.sqlite3", "session.sqlite3-wal", "session.sqlite3-shm", "session.sqlite3-journal"}) {
        TRY_LET(const bool present, is_there(data / name));
        if (present) TRY(copy_durable(data / name, preserved / name));
    }
    TRY(copy_assets(data, preserved, Assets::AsTheyAre));
    TRY(files::sync_directory(preserved));
    return {};
}

Result<void> restore_assets(const fs::path& data, const fs::path& checkpoint, const Manifest& manifest) {
    const fs::path directory = data / "assets-v1";
    std::error_code error;
    fs::create_directories(directory, error);
    if (error) return std::unexpected(Error::system(error.value()));
    for (const std::string& name : manifest.assets) {
        const auto present = hash(directory / name);
        if (present && *present == name) continue;
        TRY_LET(auto staged, files::StagedFile::create(directory));
        TRY(copy_into(checkpoint / "assets-v1" / name, staged.path()));
        TRY(staged.commit(directory / name));
    }
    return {};
}

Result<void> restore_database(const fs::path& data, const fs::path& checkpoint, const Manifest& manifest) {
    TRY_LET(auto staged, files::StagedFile::create(data));
    TRY(copy_into(checkpoint / "session.sqlite3", staged.path()));
    TRY_LET(const std::string staged_hash, hash(staged.path()));
    if (staged_hash != manifest.database_hash) return std::unexpected("Checkpoint staging failed");
    // Before the rename: SQLite would replay the old logs into the restored database.
    TRY(remove_if_present(data / "session.sqlite3-journal"));
    TRY(remove_if_present(data / "session.sqlite3-shm"));
    TRY(remove_if_present(data / "session.sqlite3-wal"));
    TRY(staged.commit(data / "session.sqlite3"));
    return {};
}

}  // namespace

Result<void> restore(const fs::path& data) {
    TRY_LET(const fs::path checkpoint, lookup(data, "latest"));
    // A copy from a newer program is refused now: once decided, a restore is carried out at the next chance.
    TRY(usable_checkpoint(checkpoint));
    TRY(preserve(data));
    TRY(atomic_write(marker(data, "restore-pending"), checkpoint.filename().string()));
    return finish_pending_restore(data);
}

Result<void> restore_later(const fs::path& data) { return atomic_write(marker(data, "restore-asked"), "1"); }

bool take_restore_request(const fs::path& data) {
    std::error_code error;
    return fs::remove(marker(data, "restore-asked"), error);
}

Result<void> finish_pending_restore(const fs::path& data) {
    TRY_LET(const bool pending, is_there(marker(data, "restore-pending")));
    if (!pending) return {};
    TRY_LET(const fs::path checkpoint, lookup(data, "restore-pending"));
    TRY_LET(const Manifest manifest, usable_checkpoint(checkpoint));
    TRY(restore_assets(data, checkpoint, manifest));
    TRY(restore_database(data, checkpoint, manifest));
    TRY(mark_started(data));
    return remove_if_present(marker(data, "restore-pending"));
}

}  // namespace recovery
