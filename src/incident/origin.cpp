/*
 * Gathers facts about this build and the machine it runs on, and hands them out as JSON or as a
 * script that sets them on the window. They are read once, at the first call of origin, and copied
 * from then on; only the schema version comes from the caller each time.
 */
#include "incident/origin.h"

#include <glib.h>
#include <webkit2/webkit2.h>

#include <algorithm>

#include "config/context.h"

namespace incident {

namespace {

std::optional<std::string> read_os_version() {
    char* text = nullptr;
    std::size_t size = 0;
    if (!g_file_get_contents("/etc/os-release", &text, &size, nullptr)) return std::nullopt;
    // Text that isn't valid UTF-8 counts as having no version. The result is a string of its own,
    // so the buffer can be freed right after.
    auto version = g_utf8_validate(text, static_cast<gssize>(size), nullptr) ? os_version({text, size}) : std::nullopt;
    g_free(text);
    return version;
}

Origin gather() {
    const auto engine = std::to_string(webkit_get_major_version()) + "." + std::to_string(webkit_get_minor_version()) +
                        "." + std::to_string(webkit_get_micro_version());
    Origin facts;
    facts.platform = "linux";
#if defined(__aarch64__)
    facts.architecture = "aarch64";
#else
    facts.architecture = "x86_64";
#endif
    facts.os_version = read_os_version();
    facts.engine_version = engine;
    facts.app_version = config::version;
    // An empty id stays absent, and json then leaves the key out.
    if (*config::build_id) facts.build_id = config::build_id;
    facts.channel = config::release_channel;
    return facts;
}

}  // namespace

std::optional<std::string> os_version(std::string_view os_release) {
    constexpr std::string_view key = "VERSION_ID=";
    // Goes line by line, so the key counts only at the start of a line.
    while (!os_release.starts_with(key)) {
        const auto end = os_release.find('\n');
        if (end == std::string_view::npos) return std::nullopt;
        os_release.remove_prefix(end + 1);
    }
    const auto end = os_release.find('\n');
    // With VERSION_ID="24.04" the line ends at 18; less the 11 of the key, 7 characters remain,
    // and 24.04 once the quotes are off.
    auto value = os_release.substr(key.size(), end == std::string_view::npos ? end : end - key.size());
    if (end != std::string_view::npos && value.ends_with('\r')) value.remove_suffix(1);
    while (value.starts_with('"')) value.remove_prefix(1);
    while (value.ends_with('"')) value.remove_suffix(1);
    const auto allowed = [](char c) { return g_ascii_isalnum(c) || c == '.' || c == '+' || c == '-'; };
    // Refuses rather than cuts: "24.04 LTS" fails for its space, "rolling" for its first letter.
    if (value.empty() || value.size() > 24 || !g_ascii_isdigit(value[0]) || !std::ranges::all_of(value, allowed))
        return std::nullopt;
    return std::string(value);
}

Origin origin(std::optional<std::uint64_t> schema_version) {
    // A static local is initialised once, even if several threads arrive together.
    static const Origin BUILD = gather();
    Origin origin = BUILD;
    origin.schema_version = schema_version;
    return origin;
}

Json Origin::json() const {
    Json json{{"platform", platform},      {"architecture", architecture}, {"engineVersion", engine_version},
              {"appVersion", app_version}, {"channel", channel},           {"protocolVersion", protocol_version}};
    if (os_version) json.set("osVersion", *os_version);
    if (build_id) json.set("buildId", *build_id);
    if (schema_version) json.set("schemaVersion", *schema_version);
    return json;
}

std::string origin_script(std::optional<std::uint64_t> schema_version) {
    return "window.sorvelaIncidentOrigin = " + origin(schema_version).json().dump() + ";";
}

}  // namespace incident
