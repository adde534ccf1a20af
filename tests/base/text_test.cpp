/*
 * Checks that Unicode spaces are trimmed and collapsed, and that length counts code points, not
 * bytes.
 */
#include "base/text.h"

#include <gtest/gtest.h>

TEST(Text, CountsAndTrimsUnicode) {
    EXPECT_EQ(text::trimmed(" \u00a0\u2003Ё ж\u3000\n"), "Ё ж");
    EXPECT_EQ(text::trimmed("\u2003"), "");
    EXPECT_EQ(text::collapsed("  а \u2003 б\tв "), "а б в");
    EXPECT_EQ(text::collapsed(" \n"), "");
    EXPECT_EQ(text::length("ёж😀"), 3u);
}
