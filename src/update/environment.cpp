/*
 * Keeps apart the environment of this process and the one that other programs get.
 * set_inner_variable() records under a prefixed name that a variable was unset, and
 * outer_environment() uses such records to restore the former state. Both must spell the prefix
 * alike.
 */
#include "update/environment.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <string_view>

#include "window_shell/activation.h"

namespace update {

std::vector<std::string> outer_environment() {
    constexpr std::string_view before = "SORVELA_BEFORE_";
    std::map<std::string, std::string, std::less<>> variables;
    for (char** entry = environ; entry && *entry; ++entry) {
        const std::string_view text = *entry;
        // An entry without "=" becomes a name with an empty value.
        const std::size_t end = std::min(text.find('='), text.size());
        variables.emplace(text.substr(0, end), text.substr(std::min(end + 1, text.size())));
    }
    // "=VALUE" is what the variable held; nothing: there was none.
    for (auto kept = variables.lower_bound(before); kept != variables.end() && kept->first.starts_with(before);) {
        // SORVELA_BEFORE_PATH holding "=/usr/bin" restores PATH to /usr/bin; holding nothing, it
        // removes PATH. The record itself goes too.
        const std::string name = kept->first.substr(before.size());
        if (kept->second.starts_with('='))
            variables[name] = kept->second.substr(1);
        else
            variables.erase(name);
        kept = variables.erase(kept);
    }
    // The package itself. Programs take these for their own, and a restart finds them anew.
    for (const char* name : {"APPIMAGE", "APPDIR", "OWD", "ARGV0"}) variables.erase(name);

    // Good for one window, which was ours.
    for (const char* name : window_shell::activation_variables) variables.erase(name);

    std::vector<std::string> result;
    for (const auto& [name, value] : variables) result.push_back(name + "=" + value);
    return result;
}

void set_inner_variable(const char* name, const char* value) {
    if (getenv(name)) return;
    // The empty record stands for "there was none".
    setenv(("SORVELA_BEFORE_" + std::string(name)).c_str(), "", 1);
    setenv(name, value, 1);
}

std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> list;
    // The pointers lead into `texts`, which must outlive the list unchanged.
    for (auto& text : texts) list.push_back(text.data());
    list.push_back(nullptr);
    return list;
}

}  // namespace update
