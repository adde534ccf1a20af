/*
 * Tests the record of close requests kept for each window, and the lock that tells running
 * operations from an idle program. Times are handed in as values, so the seconds in the closing
 * tests pass without waiting.
 */
#include "window_close/window_close.h"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;
using window_close::WindowClose;
using Step = WindowClose::Step;

class Closing : public testing::Test {
protected:
    // Asks again for the main window, at a time counted from the first request.
    Step::Kind again(std::chrono::seconds later) { return close.request("main", start + later).kind; }
    WindowClose close;
    window_close::Clock::time_point start{};
};

// Numbers count per window, so both begin at 1. Asking again while 1 is pending only waits; number
// 2 comes after 1 is finished, and a late finish for 1 then has no effect.
TEST_F(Closing, OnlyThePendingRequestCounts) {
    EXPECT_EQ(close.request("main", start).request, 1u);
    EXPECT_EQ(close.request("sync-card-a", start).request, 1u);
    EXPECT_EQ(again(1s), Step::Wait);
    EXPECT_FALSE(close.acknowledge("main", 2));
    EXPECT_TRUE(close.acknowledge("main", 1));
    EXPECT_FALSE(close.unanswered("main", 1));
    EXPECT_TRUE(close.finish("main", 1));
    EXPECT_FALSE(close.finish("main", 1));
    EXPECT_EQ(close.request("main", start).request, 2u);
    EXPECT_FALSE(close.finish("main", 1));
}

// Once force is offered, the page's answers are refused and further requests wait, until end()
// clears the window and asking starts afresh.
TEST_F(Closing, ForceIsOfferedOnceAndStopsThePagesAnswer) {
    close.request("main", start);
    EXPECT_TRUE(close.unanswered("main", 1));
    EXPECT_FALSE(close.acknowledge("main", 1));
    EXPECT_FALSE(close.finish("main", 1));
    EXPECT_EQ(again(9s), Step::Wait);
    close.end("main");
    EXPECT_EQ(again(9s), Step::Ask);
}

TEST_F(Closing, AnAcknowledgedPageThatHangsCanStillBeForced) {
    close.request("main", start);
    close.acknowledge("main", 1);
    EXPECT_EQ(again(4s), Step::Wait);
    // The time runs from the request, since acknowledging passes no time: four seconds still wait,
    // five are enough.
    EXPECT_EQ(again(5s), Step::OfferForce);
}

TEST(OperationsLock, IsSharedOrExclusive) {
    window_close::OperationsLock lock;
    {
        const auto one = lock.try_share(), two = lock.try_share();
        EXPECT_TRUE(one && two);
        EXPECT_FALSE(window_close::wait_for_idle(lock, 30ms));
    }
    // Both shares ended with the block above, so no waiting time is needed.
    const auto alone = window_close::wait_for_idle(lock, 0ms);
    EXPECT_TRUE(alone);
    EXPECT_FALSE(lock.try_share());
}

}  // namespace
