// Commands that work on the material of this device. They fail with an error object.
#include "commands/handlers.h"
#include "files/user_files.h"
#include "session/error.h"

namespace commands {

namespace {

constexpr auto drop_lifetime = std::chrono::seconds(30);

std::unexpected<Json> failed(const session::SessionError& error) {
    return std::unexpected(session::UiError::from(error).json());
}

std::string base64(std::string_view bytes) {
    char* text = g_base64_encode(reinterpret_cast<const guchar*>(bytes.data()), bytes.size());
    std::string answer = text;
    g_free(text);
    return answer;
}

}  // namespace

Answer read_image_drop(const Caller& caller, const Arguments& arguments) {
    TRY_LET(const auto id, arguments.read<std::string>("id"));
    std::optional<Desktop::ImageDrop> drop;
    if (auto kept = caller.desktop.image_drop.lock(); kept && **kept) {
        if ((**kept)->id == id && (**kept)->window == caller.window) drop = std::exchange(**kept, std::nullopt);
    }
    if (!drop || std::chrono::steady_clock::now() - drop->time > drop_lifetime)
        return failed(library::LibraryError::Missing);
    const auto images = files::read_images(drop->paths, caller.desktop.data_directory);
    if (!images) return failed(images.error());
    Json::Array answer;
    for (const auto& image : *images)
        answer.push_back(Json{{"name", image.name}, {"mime", image.mime}, {"data", base64(image.bytes)}});
    return Json(std::move(answer));
}

}  // namespace commands
