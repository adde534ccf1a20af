#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "files/staged_file.h"
#include "instance/launch.h"

namespace instance {

// The right to be the one application on a data directory, held by a lock on "instance.lock". A later start finds it
// taken, hands its launch over through "instance.sock" and ends.
class Instance {
public:
    // Hears of a later start, and by which token it may come to the front (see window_shell/activation.h). False: this
    // process is about to end, so that the later one has to go on by itself.
    using Launched = std::function<bool(const Launch& launch, const std::string& activation)>;
    // `launched` is called on the listener's thread, from now on until release().
    // Nothing: another process holds the right and has taken this launch over.
    static std::expected<std::unique_ptr<Instance>, std::string> claim(const std::filesystem::path& data_directory,
                                                                       const Launch& launch, Launched launched);
    ~Instance();
    // Lets a new process start, before this one has ended.
    void release();

private:
    Instance(files::Descriptor lock, files::Descriptor directory)
        : lock_(std::move(lock)), directory_(std::move(directory)) {}
    bool listen(Launched launched);

    std::optional<files::Descriptor> lock_;
    files::Descriptor directory_;
};

}  // namespace instance
