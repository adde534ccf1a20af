#pragma once

#include <filesystem>
#include <memory>

#include "base/json.h"
#include "base/sqlite.h"
#include "library/command.h"
#include "library/downloads/capacity.h"
#include "library/workspace.h"

namespace library {

// The material on this device, as the session holds it. It owns no connection; each call is lent the store's. What can
// be done with the material are functions of its areas, each in a file or folder of its subject.
class Library {
public:
    // Creates the image directory if needed, removes what an interrupted command left there and checks that
    // downloaded material is complete.
    [[nodiscard]] static Result<Library> open(sql::Connection& connection, const std::filesystem::path& data_directory);

    [[nodiscard]] Result<Workspace> workspace(sql::Connection& connection, const Context& context) const;

    // One command of the interface, outside any transaction.
    [[nodiscard]] Result<Json> run(sql::Connection& connection, const Context& context, Command command) const;

    const std::filesystem::path& images() const { return images_; }

private:
    explicit Library(std::filesystem::path images) : images_(std::move(images)) {}

    std::filesystem::path images_;
    std::shared_ptr<downloads::Promised> promised_ = std::make_shared<downloads::Promised>();
};

}  // namespace library
