#pragma once

#include <filesystem>

namespace update {

// Tells the user's desktop of the installed AppImage: its place in the menu, its icon, the ".sorvela" files and the
// links that it opens. Does nothing where that is known already. Waits for the system's tools: workers only.
void register_package(const std::filesystem::path& data_folder);

}  // namespace update
