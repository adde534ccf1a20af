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
    // `launched` hears of later starts, on the listener's thread, from now on until release().
    // Nothing: another process holds the right and has taken this launch over.
    static std::expected<std::unique_ptr<Instance>, std::string>
    claim(const std::filesystem::path& data_directory, const Launch& launch, std::function<void(Launch)> launched);
    ~Instance();
    // Lets a new process start, before this one has ended.
    void release();

private:
    Instance(files::Descriptor lock, files::Descriptor directory)
        : lock_(std::move(lock)), directory_(std::move(directory)) {}
    bool listen(std::function<void(Launch)> launched);

    std::optional<files::Descriptor> lock_;
    files::Descriptor directory_;
};

}  // namespace instance
