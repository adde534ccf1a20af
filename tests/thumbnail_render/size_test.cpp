/*
 * Checks the pixel size computed for a card's thumbnail from its sides or orientation.
 */
#include <gtest/gtest.h>

#include "support/profile.h"
#include "thumbnail_render/renderer.h"

using thumbnail_render::image_size;
using thumbnail_render::Size;

TEST(ThumbnailSize, KeepsTheCardsProportions) {
    const auto size = [](const char* sides, bool cover = false) {
        return image_size(test::json("{'document': {'card': " + std::string(sides) + "}}"), cover);
    };
    // The shorter side becomes 200: 200 * 1340 / 900 = 297.8, so 298.
    EXPECT_EQ(size("{'width': 1340, 'height': 900}"), (Size{298, 200}));
    EXPECT_EQ(size("{'width': 1080, 'height': 1920}"), (Size{200, 356}));
    // The longer side stops at 360, and the other, 0.036 by proportion, is kept at 1.
    EXPECT_EQ(size("{'width': 1, 'height': 10000}"), (Size{1, 360}));
    // A portrait card still gets a landscape cover: 300 * 900 / 1340 = 201.5, cut to 201.
    EXPECT_EQ(size("{'width': 900, 'height': 1340}", true), (Size{300, 201}));
    // A standard sheet, as the page draws a card without a size.
    EXPECT_EQ(size("{'width': 900, 'height': 0}"), size("{'width': 900, 'height': 1340}"));
    EXPECT_EQ(size("{'orientation': 'landscape'}"), size("{'width': 1340, 'height': 900}"));
}
