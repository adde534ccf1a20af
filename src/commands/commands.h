#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "base/decode.h"
#include "base/json.h"
#include "desktop/desktop.h"
#include "window_shell/shell.h"

// The commands that pages may call. One row of the table in commands.cpp says who may call a command, where it runs and
// which function answers it.
namespace commands {

using window_shell::Answer;

// The arguments of one call, read in the order in which the command declares them. The first bad one ends the command
// before anything happened; its error is a plain text.
class Arguments {
public:
    Arguments(std::string_view command, const Json& values) : command_(command), values_(values) {}

    // An optional argument may be absent or null.
    template <typename T>
    std::expected<T, Json> read(std::string_view name) const {
        const Json* given = values_.find(name);
        if constexpr (std::default_initializable<T>) {
            T value{};
            if constexpr (requires { value.reset(); }) {
                if (!given) return value;
            }
            if (!given) return std::unexpected(missing(name));
            if (const auto read = decode::read(*given, value); !read) return std::unexpected(error(name, read.error()));
            return value;
        } else {
            if (!given) return std::unexpected(missing(name));
            auto value = T::decode(*given);
            if (!value) return std::unexpected(error(name, value.error()));
            return std::move(*value);
        }
    }

private:
    Json error(std::string_view name, const std::string& text) const {
        return "invalid args `" + std::string(name) + "` for command `" + command_ + "`: " + text;
    }
    Json missing(std::string_view name) const {
        return error(name, "command " + command_ + " missing required key " + std::string(name));
    }
    std::string command_;
    const Json& values_;
};

struct Caller {
    Desktop& desktop;
    std::string window;  // label
};

using Handler = Answer (*)(const Caller&, const Arguments&);

enum class Windows { Main, All };    // All: card windows too
enum class Thread { Main, Worker };  // only what never waits runs on the main thread

struct Command {
    std::string_view name;
    Windows windows;
    Thread thread;
    Handler run;
};

const Command* find(std::string_view name);
bool allowed(const Command& command, std::string_view window);

// Checks the caller's right, then runs the command and answers the call.
void dispatch(Desktop& desktop, window_shell::Call call);

}  // namespace commands
