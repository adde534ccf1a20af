/*
 * Builds incident reports and checks them against one closed schema. Small predicates judge single
 * values, and report() joins them into a verdict on a whole JSON object, which Input::try_from
 * combines with a limit on the dumped size. The constructor for native failures fills in the keys
 * itself and doesn't run that check. The with_ methods leave their object as it is and return a
 * changed copy; with_comment sends its copy through try_from again, because the comment is free
 * text.
 */
#include "incident/report.h"

#include <algorithm>
#include <chrono>
#include <functional>

#include "base/identifier.h"
#include "base/text.h"
#include "incident/catalog.h"
#include "incident/operation.h"
#include "incident/origin.h"

namespace incident {
namespace {

constexpr const char* refused = "Некорректные данные отчёта.";
// The shared upper bound of durationMs, syncElapsedMs and the three counters in state().
constexpr std::uint64_t largest_count = 2'147'483'647;

bool digit(char c) { return c >= '0' && c <= '9'; }
bool letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool hexadecimal(char c) { return digit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }

// Refuses empty text, so callers may read text.front() after it behind an &&. Swapping the two
// operands would read the front of an empty view.
template <typename Allowed>
bool made_of(std::string_view text, std::size_t longest, Allowed allowed) {
    return !text.empty() && text.size() <= longest && std::ranges::all_of(text, allowed);
}

bool one_of(const Json& value, std::initializer_list<std::string_view> words) {
    return value.is_string() && std::ranges::find(words, value.text()) != words.end();
}

// Both bounds are included. A value for which unsigned_integer() gives no number fails in the same
// way as one out of range.
bool whole_number(const Json& value, std::uint64_t least, std::uint64_t largest) {
    const auto number = value.unsigned_integer();
    return number && *number >= least && *number <= largest;
}

// Groups of 8, 4, 4, 4 and 12 hexadecimal digits in either case. The version and variant digits of
// the UUID aren't looked at.
bool hyphenated_uuid(std::string_view text) {
    if (text.size() != 36) return false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool hyphen = i == 8 || i == 13 || i == 18 || i == 23;
        if (hyphen ? text[i] != '-' : !hexadecimal(text[i])) return false;
    }
    return true;
}

// Takes 24 or 32 hexadecimal digits without hyphens, or the hyphenated form of 36 characters.
bool request_id(std::string_view text) {
    const bool plain = (text.size() == 24 || text.size() == 32) && std::ranges::all_of(text, hexadecimal);
    return plain || hyphenated_uuid(text);
}

// The first character has to be a digit: "24.04" and "6.1.0-rc+2" pass, "v1.0" doesn't.
bool version_text(const Json& value) {
    const std::string_view text = value.text();
    return made_of(text, 64, [](char c) { return digit(c) || letter(c) || c == '+' || c == '.' || c == '-'; }) &&
           digit(text.front());
}

// "2026-12-25T00:00:00.000Z", a moment that exists.
bool utc_time(std::string_view text) {
    // In the pattern a "d" stands for any digit and every other character for itself, so the
    // comparison also fixes the places of the separators.
    constexpr std::string_view form = "dddd-dd-ddTdd:dd:dd.dddZ";
    if (text.size() != form.size()) return false;
    for (std::size_t i = 0; i < form.size(); ++i) {
        if (form[i] == 'd' ? !digit(text[i]) : text[i] != form[i]) return false;
    }
    // Runs after the pattern has matched, so it meets digits alone and needs no error path. For
    // the month in "2026-12-25T00:00:00.000Z", number(5, 2) goes from 0 to 1 to 12.
    const auto number = [&](std::size_t at, std::size_t length) {
        int value = 0;
        for (const char c : text.substr(at, length)) value = value * 10 + (c - '0');
        return value;
    };
    const std::chrono::year_month_day date{std::chrono::year(number(0, 4)),
                                           std::chrono::month(static_cast<unsigned>(number(5, 2))),
                                           std::chrono::day(static_cast<unsigned>(number(8, 2)))};
    // ok() knows the length of months and leap years: 2026-02-29 is refused, 2028-02-29 passes. A
    // leap second, written as 60, is refused as well.
    return date.ok() && number(11, 2) <= 23 && number(14, 2) <= 59 && number(17, 2) <= 59;
}

// This is what closes the schema: the callback returns false for a key it doesn't know, and one
// such key refuses the whole object. An empty object fails too, so an optional section such as
// "context" has to be left out rather than sent with nothing in it.
bool every_member(const Json& value, const std::function<bool(std::string_view, const Json&)>& valid) {
    const Json::Object* members = value.members();
    return members && !members->empty() &&
           std::ranges::all_of(*members, [&](const auto& member) { return valid(member.first, member.second); });
}

// Serves the context of both versions and, with the rules of version 2, the fields of events.
// Version 1 knows requestId, httpStatus and a free-form screen. Version 2 takes the screen from
// the catalogue and adds code, operation and phase.
bool context_field(std::string_view key, const Json& value, bool version2) {
    const std::string_view text = value.text();
    if (key == "requestId") return request_id(text);
    if (key == "httpStatus") return whole_number(value, 400, 599);
    // Has to stand before the general refusal of version 1 below, or reports of that version could
    // no longer name a screen.
    if (key == "screen" && !version2) {
        return made_of(text, 80, [](char c) { return letter(c) || digit(c) || c == '.' || c == '_' || c == '-'; }) &&
               letter(text.front());
    }
    if (!version2) return false;
    if (key == "screen") return in_catalog(Words::Screens, text);
    if (key == "code") return in_catalog(Words::Codes, text);
    if (key == "operation") return in_catalog(Words::Operations, text);
    return key == "phase" && in_catalog(Words::Phases, text);
}

// A place in one of the interface's built files, whose names end in a hash: "desktop-B3xk29aQ.js".
bool frame(const Json& value) {
    std::string_view module = value["module"].text();
    // The three keys are each checked in this function, so a count of exactly three leaves no room
    // for a fourth, unknown one.
    if (!value.is_object() || value.members()->size() != 3 || !module.ends_with(".js")) return false;
    module.remove_suffix(3);
    const bool plain =
        std::ranges::all_of(module, [](char c) { return letter(c) || digit(c) || c == '-' || c == '_'; });
    bool hashed = false;
    // Tries each hyphen as the border between name and hash, since the hash may contain hyphens
    // itself. In "desktop-B3xk29aQ" the size is 16 and the hyphen is at 7, which leaves 16 - 7 - 1
    // = 8 characters of hash, the fewest allowed. Starting at 1 demands a name before the hyphen,
    // and 96 is the longest name.
    for (std::size_t at = 1; at <= 96 && at < module.size(); ++at) {
        const std::size_t hash = module.size() - at - 1;
        hashed = hashed || (module[at] == '-' && hash >= 8 && hash <= 16);
    }
    return plain && hashed && whole_number(value["line"], 1, 10'000'000) &&
           whole_number(value["column"], 1, 10'000'000);
}

// Like every_member, refuses an empty container: a list with nothing in it has to be left out of
// the report.
bool list(const Json& value, std::size_t longest, bool (*valid)(const Json&)) {
    const Json::Array* items = value.items();
    return items && !items->empty() && items->size() <= longest && std::ranges::all_of(*items, valid);
}

// Asks for an age, a phase, a result and at least one of screen and operation. The other keys are
// optional, but are judged when present.
bool event(const Json& value) {
    return value.contains("ageMs") && value.contains("phase") && value.contains("result") &&
           (value.contains("screen") || value.contains("operation")) &&
           every_member(value, [](std::string_view key, const Json& field) {
               if (key == "ageMs") return whole_number(field, 0, 300'000);
               if (key == "durationMs") return whole_number(field, 0, largest_count);
               if (key == "result") return in_catalog(Words::Results, field.text());
               return context_field(key, field, true);
           });
}

// Events go from the oldest to the newest, so ages may not rise: 5000, 1200, 1200, 0 passes, while
// 0, 5000 fails. list() must come first, because it proves that each event has a whole ageMs
// before the projection dereferences it.
bool events(const Json& value) {
    return list(value, 12, event) && std::ranges::is_sorted(*value.items(), std::greater(), [](const Json& event) {
               return *event["ageMs"].unsigned_integer();
           });
}

bool state(const Json& value, bool linux_platform) {
    // Looked up before the walk over the members, so that the verdict on syncPhase and
    // syncElapsedMs doesn't depend on where syncStatus stands. Both are accepted only while the
    // status is "running".
    const bool running = linux_platform && value["syncStatus"].text() == "running";
    return every_member(value, [&](std::string_view key, const Json& field) {
        if (key == "storage") return one_of(field, {"available", "unavailable"});
        if (key == "lowDiskSpace") return field.is_bool();
        // On other platforms a state may hold storage and lowDiskSpace and nothing else.
        if (!linux_platform) return false;
        if (key == "syncStatus") return one_of(field, {"idle", "running", "paused", "failed"});
        if (key == "lease") return one_of(field, {"valid", "expired", "unavailable"});
        if (key == "pendingOperations" || key == "frozenOperations" || key == "conflicts") {
            return whole_number(field, 0, largest_count);
        }
        if (key == "syncPhase") return running && in_catalog(Words::Phases, field.text());
        return key == "syncElapsedMs" && running && whole_number(field, 0, largest_count);
    });
}

// The loop demands the keys that a report can't do without; the walk afterwards judges every key
// that is there. A new key has to be added to the walk, or each report that carries it is refused.
bool report(const Json& value) {
    for (const char* key : {"version", "incidentId", "occurredAt", "kind", "platform", "network"}) {
        if (!value.contains(key)) return false;
    }
    // Read ahead because it decides how context, events and state are judged. Any version other
    // than 2 counts as the first here, but the walk refuses all except 1 and 2.
    const bool version2 = value["version"] == Json(2);
    const bool linux_platform = value["platform"].text() == "linux";
    return every_member(value, [&](std::string_view key, const Json& field) {
        if (key == "version") return whole_number(field, 1, 2);
        if (key == "incidentId") return hyphenated_uuid(field.text());
        if (key == "occurredAt") return utc_time(field.text());
        if (key == "kind") {
            return one_of(field, {"manual", "application_error", "bootstrap_error", "profile_open",
                                  "webview_terminated", "native_panic"});
        }
        if (key == "platform") return one_of(field, {"linux", "web", "pwa"});
        if (key == "network") return one_of(field, {"online", "offline", "unknown"});
        if (key == "architecture") return one_of(field, {"x86_64", "aarch64"});
        if (key == "osVersion" || key == "engineVersion" || key == "appVersion") return version_text(field);
        if (key == "buildId") {
            return made_of(field.text(), 64, [](char c) { return letter(c) || digit(c) || c == '-' || c == '_'; });
        }
        if (key == "channel") return one_of(field, {"stable", "beta", "development"});
        if (key == "schemaVersion" || key == "protocolVersion") return whole_number(field, 1, 10'000);
        if (key == "frames") return list(field, 5, frame);
        if (key == "context") {
            return every_member(field, [&](std::string_view name, const Json& context) {
                return context_field(name, context, version2);
            });
        }
        if (key == "events") return version2 && events(field);
        if (key == "state") return version2 && state(field, linux_platform);
        return key == "comment" && field.is_string() && text::length(field.text()) <= 1000;
    });
}

// Writes the form that utc_time() accepts. Rounding down, first to the millisecond and then to the
// day, keeps the time of day from being negative, even for moments before 1970.
std::string time_text(std::chrono::system_clock::time_point moment) {
    using namespace std::chrono;
    const auto time = floor<milliseconds>(moment);
    const auto day = floor<days>(time);
    const year_month_day date(day);
    const hh_mm_ss clock(time - day);
    char text[40];
    std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02d.%03dZ", static_cast<int>(date.year()),
                  static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                  static_cast<int>(clock.hours().count()), static_cast<int>(clock.minutes().count()),
                  static_cast<int>(clock.seconds().count()), static_cast<int>(clock.subseconds().count()));
    return text;
}

}  // namespace

Input::Input(Kind kind) {
    struct Facts {
        const char* kind;
        const char* code;
        // Empty when no operation is to be named; the context then has a code but neither
        // operation nor phase.
        std::optional<Operation> stage;
    };
    const Facts facts = kind == Kind::ProfileOpen
                            ? Facts{"profile_open", "profile_open_failed", Operation{"profile_open", "read_local"}}
                        : kind == Kind::WebviewTerminated ? Facts{"webview_terminated", "webview_terminated", {}}
                                                          : Facts{"native_panic", "native_panic", reported_operation()};
    Json context{{"code", facts.code}};
    if (facts.stage) {
        context.set("operation", facts.stage->operation);
        context.set("phase", facts.stage->phase);
    }
    // The schema version isn't given here: with_schema_version() sets it later on a copy.
    value_ = origin(std::nullopt).json();
    value_.set("version", 2);
    // The with_ methods keep this id, and draft_path() names the draft's file after it.
    value_.set("incidentId", library::new_operation_id());
    value_.set("occurredAt", time_text(std::chrono::system_clock::now()));
    value_.set("kind", facts.kind);
    value_.set("network", "unknown");
    value_.set("context", std::move(context));
}

// The size is measured on the compact text, and exactly 8192 bytes still pass. Every refusal gives
// the same message, whichever rule was broken.
std::expected<Input, std::string> Input::try_from(Json value) {
    if (!report(value) || value.dump().size() > largest_report) return std::unexpected(refused);
    return Input(std::move(value));
}

Input Input::with_code(std::string_view code) const {
    Input changed = *this;
    if (in_catalog(Words::Codes, code)) {
        // The context is copied, changed and put back whole, so an operation and a phase in it
        // survive the new code.
        Json context = value_["context"];
        context.set("code", code);
        changed.value_.set("context", std::move(context));
    }
    return changed;
}

Input Input::with_time(std::chrono::system_clock::time_point moment) const {
    Input changed = *this;
    changed.value_.set("occurredAt", time_text(moment));
    return changed;
}

std::expected<Input, std::string> Input::with_comment(const std::string& comment) const {
    Json value = value_;
    if (comment.empty()) {
        value.erase("comment");
    } else {
        value.set("comment", comment);
    }
    // The whole report is checked again, since a longer comment can break the limit on its own
    // length or the one on the report. One message answers for both.
    auto changed = try_from(std::move(value));
    if (!changed) return std::unexpected("Размер отчёта превышает 8 КиБ. Сократите комментарий.");
    return changed;
}

// Nothing or 0 gives an unchanged copy: a schemaVersion that is already set stays.
Input Input::with_schema_version(std::optional<std::uint64_t> version) const {
    Input changed = *this;
    // 0 stands for "not known yet", which a report says by leaving the key out.
    if (version && *version > 0) changed.value_.set("schemaVersion", *version);
    return changed;
}

}  // namespace incident
