/*
 * Kills a process in the middle of a stream of edits, five times over the same directory, and
 * checks that the database, the search index and the image files still agree. The child writes one
 * byte to a pipe after an edit has returned, so the parent's count of bytes is the least that must
 * be stored. step() derives an edit from its number alone; that lets a new child go on where the
 * last one ended and lets the parent repeat the last stored edit.
 */
#include <algorithm>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

#include "library/assets.h"
#include "library/edit.h"
#include "library/editor.h"

namespace {

using test::Editor;
using test::id;
using test::must;

const std::string deck_id = id("D01");

std::string numbered(const char* pattern, int number) {
    char text[64];
    std::snprintf(text, sizeof text, pattern, number);
    return text;
}

// The n-th edit of the stream: cards with an image of their own, each then changed once.
struct Step {
    std::string operation;
    Json change;
};
// An even number creates a card, the following odd one changes it: steps 6 and 7 both concern card
// 3, first from revision 0, then from revision 1. The same number gives the same operation id,
// which the repeated edit at the end of a round relies on.
Step step(int number) {
    const int card = number / 2;
    const std::string card_id = numbered("01ARZ3NDEKTSV4RRFF%08d", card);
    const std::string operation = numbered("00000000-0000-4000-8000-%012d", number);
    if (number % 2 == 1) return {operation, Editor::card(card_id, deck_id, 1, "Лёд", {"image"})};
    // The eleven fixed characters and five digits make 16, so the base64 needs no padding, and the
    // digits give a card's image bytes of its own.
    return {operation,
            Editor::upload(Editor::card(card_id, deck_id, 0, "Вода", {"image"}), "image",
                           numbered("01ARZ3NDEKTSV4RRFG%08d", card), "iVBORw0KGgo" + numbered("%05d", card))};
}

// Edits until it is killed, and reports each answered edit.
[[noreturn]] void edit_for_ever(const std::filesystem::path& directory, const library::Context& who, int first,
                                int report) {
    // The child opens its own store after the fork; a database connection must not be carried
    // across one.
    auto store = must(store::Store::open(directory));
    auto library = must(library::Library::open(store.connection(), directory));
    const library::Workspace workspace = must(library.workspace(store.connection(), who));
    for (int number = first;; ++number) {
        const Step next = step(number);
        // _exit leaves out the exit handlers and buffered output inherited from the test process.
        if (!library::edit(workspace, next.operation, next.change)) _exit(1);
        // A kill between the edit and this byte leaves one stored edit that was not reported.
        if (write(report, "+", 1) != 1) _exit(2);
    }
}

// Killed at any moment, the process loses no answered edit and leaves no half of one.
TEST(Crash, LosesNoAnsweredEdit) {
    test::TemporaryDirectory directory;
    library::Context who;
    {
        Editor other;  // only for its context
        who = other.context();
    }
    {
        auto store = must(store::Store::open(directory));
        auto library = must(library::Library::open(store.connection(), directory));
        who.workspace_id = must(store.installation_id());
        // The cards need this deck. Its row in the outbox is the one that the counts below
        // subtract.
        must(library::edit(must(library.workspace(store.connection(), who)), library::new_operation_id(),
                           Editor::deck(deck_id)));
    }

    int answered = 0;
    // Microseconds from the first answer, so the kills fall at different points of the stream.
    for (const int lifetime : {20'000, 45'000, 90'000, 133'000, 250'000}) {
        int report[2];
        ASSERT_EQ(pipe(report), 0);
        const pid_t child = fork();
        // The parent has no store open here: the earlier ones end with their blocks. `answered` is
        // also the number of the first step not yet stored.
        if (child == 0) edit_for_ever(directory, who, answered, report[1]);
        // With this copy of the writing end open, the loop that drains the pipe would not reach
        // its end after the child's death.
        close(report[1]);
        char mark;
        ASSERT_EQ(read(report[0], &mark, 1), 1);  // it has started
        ++answered;
        usleep(lifetime);
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        // A child that left through _exit was not ended by a signal, which shows that an edit or a
        // report failed.
        ASSERT_TRUE(WIFSIGNALED(status)) << "the stream of edits failed";
        while (read(report[0], &mark, 1) == 1) ++answered;
        close(report[0]);

        auto store = must(store::Store::open(directory));
        auto library = must(library::Library::open(store.connection(), directory));
        sql::Connection& connection = store.connection();
        const auto count = [&](const char* sql) { return must(connection.first_integer(sql)).value_or(-1); };
        // At most the edit whose answer was under way is there besides the answered ones.
        const std::int64_t edits = count("SELECT count(*)-1 FROM local_outbox");
        ASSERT_GE(edits, answered);
        ASSERT_LE(edits, answered + 1);
        // A stored but unreported edit counts from here on. With 7 answered and 8 stored, the next
        // child begins at step 8.
        answered = static_cast<int>(edits);
        EXPECT_EQ(count("SELECT revision FROM local_workspaces"), edits + 1);
        // A card adds 1 when created and 2 once changed. After 7 edits there are four cards with
        // 2+2+2+1 = 7.
        EXPECT_EQ(count("SELECT sum(local_revision) FROM local_cards"), edits);
        EXPECT_EQ(count("SELECT count(*) FROM local_cards"), (edits + 1) / 2);
        EXPECT_EQ(count("SELECT count(*) FROM local_cards c JOIN local_card_search s ON s.rowid=c.rowid"
                        " WHERE s.title=CASE c.title WHEN 'Лёд' THEN 'лед' ELSE 'вод' END"),
                  (edits + 1) / 2);
        EXPECT_EQ(count("SELECT count(*) FROM pragma_foreign_key_check"), 0);

        // Checked both ways: a listed image must match its file, and equal counts mean that no
        // stray file is left in the directory.
        std::int64_t files = 0;
        auto images = must(connection.query("SELECT bytes_hash, byte_count FROM local_assets"));
        while (must(images.step())) {
            EXPECT_TRUE(library::assets::verified(library.images(), must(images.text(0)), must(images.integer(1))));
            ++files;
        }
        EXPECT_EQ(std::count_if(std::filesystem::directory_iterator(library.images()), {},
                                [](const auto& entry) { return entry.is_regular_file(); }),
                  files);

        // The last stored edit, sent again under its operation id, must give its first answer,
        // revision 1 for a creation or 2 for a change, and add no row to the outbox.
        const Step last = step(answered - 1);
        const Json again = must(library::edit(must(library.workspace(connection, who)), last.operation, last.change));
        EXPECT_EQ(again["localRevision"], Json((answered - 1) % 2 + 1));
        EXPECT_EQ(count("SELECT count(*)-1 FROM local_outbox"), edits);
    }
    // Keeps the test from passing on a handful of edits.
    EXPECT_GT(answered, 20);
}

}  // namespace
