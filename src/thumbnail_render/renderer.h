#pragma once

#include "base/json.h"
#include "config/assets.h"
#include "window_shell/shell.h"

// Draws the small images of cards and decks. The card is laid out by the same page code that shows it everywhere: a
// hidden web view holds "thumbnail.html", is handed one card at a time and photographed when the page has drawn it.
namespace thumbnail_render {

struct Size {
    int width = 0, height = 0;
    friend bool operator==(const Size&, const Size&) = default;
};

// Of a card's image: at most 360 by 200 on the long and the short side.
Size image_size(const Json& bundle, bool cover);

// Answers {mimeType, width, height, base64}. One image at a time: a second request is refused, not queued.
// Waits for the picture, so workers only; `assets` must live as long as the process.
window_shell::Answer render(const config::Assets& assets, const Json& bundle, bool cover);

}  // namespace thumbnail_render
