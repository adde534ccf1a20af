/*
 * Keeps reports on disk below the data directory: one crash marker and a folder of drafts.
 * mark_crash writes the marker at once, while watch_signals prepares its text in advance for a
 * signal handler to write. take_crash and recovery_drafts read the files back through load(),
 * which deletes those past their lifetime and lets Input::try_from judge the others.
 */
#include "incident/storage.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <fstream>

#include "base/identifier.h"
#include "files/staged_file.h"

namespace incident {
namespace {

namespace fs = std::filesystem;
using std::chrono::seconds;

constexpr seconds lifetime = std::chrono::days(7);
constexpr const char* crash_marker = "confirmed-crash-v2.json";
constexpr const char* legacy_crash_marker = "confirmed-crash-v1.json";
constexpr const char* drafts_folder = "incident-recovery-drafts-v2";
constexpr const char* legacy_draft = "incident-draft-v1.json";

enum class Format { Current, Legacy };

// Brings a report of an older release into the form of version 1.
bool convert_legacy(Json& value) {
    if (!value.is_object()) return false;
    value.erase("comment");
    for (const char* key : {"context", "frames"}) {
        // A null here would be refused by the schema, which wants a filled object or list or no
        // key at all.
        if (value[key].is_null()) value.erase(key);
    }
    // The schema demands both keys, so they are filled in when an old file lacks them. A file that
    // names another version than 1 isn't converted.
    if (!value.contains("version")) value.set("version", 1);
    if (!value.contains("platform")) value.set("platform", "linux");
    return value["version"] == Json(1);
}

std::optional<Input> load(const fs::path& path, Format format) {
    std::error_code error;
    const auto modified = fs::last_write_time(path, error);
    if (error) return std::nullopt;
    const auto age = fs::file_time_type::clock::now() - modified;
    // A file dated in the future has no usable age: it is neither read nor deleted.
    if (age < age.zero()) return std::nullopt;
    if (std::chrono::floor<seconds>(age) >= lifetime) {
        fs::remove(path, error);
        return std::nullopt;
    }
    // Room for one byte more than allowed: when 8193 bytes arrive, the file is too large, and the
    // rest of it needn't be read.
    std::string text(largest_report + 1, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(text.data(), static_cast<std::streamsize>(text.size()));
    text.resize(static_cast<std::size_t>(std::max<std::streamsize>(file.gcount(), 0)));
    if (text.size() > largest_report) return std::nullopt;
    auto value = Json::parse(text);
    if (!value || (format == Format::Legacy && !convert_legacy(*value))) return std::nullopt;
    auto report = Input::try_from(std::move(*value));
    return report ? std::optional(std::move(*report)) : std::nullopt;
}

// All that a signal handler needs: it may neither allocate nor lock.
struct PreparedMarker {
    std::string path, text;
};
// Whoever exchanges the pointer for null owns the marker, so a second signal finds nothing and
// writes nothing.
std::atomic<const PreparedMarker*> prepared_marker = nullptr;

void leave_marker(int signal) {
    const int error = errno;
    // A fault that led here has left a better one.
    if (const PreparedMarker* marker = prepared_marker.exchange(nullptr)) {
        // O_EXCL makes open() fail when the marker exists, so this never overwrites one. The text
        // was dumped beforehand, and open, write and close may all be called in a signal handler.
        const int file = ::open(marker->path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (file >= 0) {
            (void)!::write(file, marker->text.data(), marker->text.size());
            ::close(file);
        }
    }
    errno = error;
    // The process ends as the system expects. The web engine puts a handler of its own before this one, which would
    // hear the signal again and again.
    ::signal(signal, SIG_DFL);
    ::raise(signal);
}

}  // namespace

bool Draft::legacy() const { return path.filename() == legacy_draft; }

// The name has to be the report's id: recovery_drafts() skips a file whose name and id differ.
fs::path draft_path(const fs::path& data, const Input& report) {
    return data / drafts_folder / (report.id() + ".json");
}

std::expected<void, std::string> write_json_with_timestamp(const fs::path& path, const Input& report,
                                                           std::optional<fs::file_time_type> modified) {
    const auto told = [](const library::LibraryError& error) {
        return std::unexpected(std::string(error.presentation().message));
    };
    const std::string text = report.json().dump();
    // load() refuses anything larger, so such a file could never be read back.
    if (text.size() > largest_report) return std::unexpected("Invalid incident size");
    if (!path.has_parent_path()) return std::unexpected("Missing parent");
    auto staged = files::StagedFile::create(path.parent_path());
    if (!staged) return told(staged.error());
    if (const auto written = staged->write(text); !written) return told(written.error());
    // The time is set before the commit, so the file doesn't appear under its final name with a
    // wrong one. load() counts the lifetime from this time. A failure returns before the commit.
    if (modified) {
        std::error_code error;
        fs::last_write_time(staged->path(), *modified, error);
        if (error) return std::unexpected(error.message());
    }
    if (const auto committed = staged->commit(path); !committed) return told(committed.error());
    return {};
}

void mark_crash(const fs::path& data, std::optional<std::uint64_t> schema_version) {
    (void)write_json_with_timestamp(data / crash_marker, Input(Kind::NativePanic).with_schema_version(schema_version));
}

void watch_signals(const fs::path& data, std::optional<std::uint64_t> schema_version) {
    const Input report = Input(Kind::NativePanic).with_schema_version(schema_version);
    // The earlier one stays in memory: a signal may be reading it.
    const bool first = !prepared_marker.exchange(new PreparedMarker{data / crash_marker, report.json().dump()});
    // The handlers are already in place after the first call; a later call has done its work by
    // exchanging the prepared text.
    if (!first) return;
    static char stack[65'536];  // the fault may be a full stack
    // An alternate stack belongs to the calling thread alone. SA_ONSTACK has no effect on a thread
    // that hasn't set one up.
    const stack_t alternate{.ss_sp = stack, .ss_flags = 0, .ss_size = sizeof stack};
    ::sigaltstack(&alternate, nullptr);
    struct sigaction action {};
    action.sa_handler = leave_marker;
    action.sa_flags = SA_ONSTACK;
    for (const int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT, SIGTRAP}) ::sigaction(signal, &action, nullptr);
}

std::optional<Input> take_crash(const fs::path& data) {
    auto report = load(data / crash_marker, Format::Current);
    std::error_code ignored;
    // A signal's marker was written before its time was known.
    const auto left = fs::last_write_time(data / crash_marker, ignored);
    // The text of a signal's marker dates from watch_signals(). If that ran at 09:00 and the crash
    // came at 17:30, occurredAt says 09:00 until the file's modification time replaces it. That
    // time has to be read before the marker is removed.
    if (report) report = report->with_time(std::chrono::file_clock::to_sys(left));
    if (!report) report = load(data / legacy_crash_marker, Format::Legacy);
    // Both markers go, whichever was read, so that the same crash isn't told again at the next
    // start.
    fs::remove(data / crash_marker, ignored);
    fs::remove(data / legacy_crash_marker, ignored);
    return report;
}

std::vector<Draft> recovery_drafts(const fs::path& data) {
    std::vector<Draft> drafts;
    std::error_code error;
    // A folder that is absent or can't be opened sets the error, and the loop ends without drafts.
    for (fs::directory_iterator entries(data / drafts_folder, error); !error && entries != fs::directory_iterator();
         entries.increment(error)) {
        const fs::path path = entries->path();
        const std::string name = path.stem();
        std::error_code ignored;
        if (entries->is_symlink(ignored) || path.extension() != ".json" || name.size() != 36 ||
            !library::valid_operation_id(name)) {
            continue;
        }
        // load() also deletes the file if it has expired, which prune_drafts() relies on.
        auto report = load(path, Format::Current);
        if (report && report->id() == name) drafts.push_back({path, std::move(*report)});
    }
    // occurredAt has a fixed width with the year first, so comparing the texts compares the
    // moments: "2026-12-25T…" stands before "2026-12-24T…" in the result.
    std::ranges::stable_sort(drafts, std::greater(),
                             [](const Draft& draft) { return draft.report.json()["occurredAt"].text(); });
    const fs::path legacy = data / legacy_draft;
    // Appended after the sort, so the legacy draft comes last whatever its time.
    if (auto report = load(legacy, Format::Legacy)) drafts.push_back({legacy, std::move(*report)});
    return drafts;
}

// The list is thrown away; what counts is that reading the drafts deletes the expired ones.
void prune_drafts(const fs::path& data) { recovery_drafts(data); }

}  // namespace incident
