/*
 * Checks the card search from its words upwards: first how text and HTML are reduced to terms,
 * then how queries find, rank, filter and refuse cards on a test shelf. Cards and queries must be
 * reduced alike, or different forms of a word wouldn't meet. The card tests add rows through the
 * shelf, or change its tables with SQL, and then search the same database. Results are compared as
 * one string of short ids, so an expected string fixes the order as well as the cards.
 */
#include "library/search.h"

#include <gmock/gmock.h>

#include "support/shelf.h"

using library::LibraryError;
using testing::ElementsAre;

namespace {

// Puts a single space between terms and none at the ends, so a text without terms gives an empty
// string.
std::string joined(std::string_view text) {
    std::string all;
    for (const auto& term : library::search::terms(text)) all += (all.empty() ? "" : " ") + term;
    return all;
}

}  // namespace

TEST(Search, ReducesTextToTheSameWordsOnBothSides) {
    // Case and endings go and ё counts as е, so "Ёлки" and "ёлка" both give "елк". A soft hyphen
    // vanishes, and a dash inside a word becomes a hyphen, while one that stands alone is dropped.
    // A word with a Latin letter or a digit in it keeps its ending. OR and NEAR are ordinary
    // words.
    const std::pair<const char*, const char*> cases[] = {
        {"Ёлки, ёлка!", "елк елк"},
        {"КЛЕТКИ клеткой", "клетк клетк"},
        {"фото\u00ADсинтез", "фотосинтез"},
        {"Нью\u2013Йорк \u2014 город", "нью-йорк город"},
        {"--x-- - 5", "x 5"},
        {"и\u0306", "й"},  // й written as two characters
        {"клеткаX клетка1", "клеткаx клетка1"},
        {"\"OR\" NEAR(a*)", "or near a"},
        {"", ""},
    };
    for (const auto& [text, terms] : cases) EXPECT_EQ(joined(text), terms) << text;
    // The limit is 84 letters a word: the one of 85 is left out, while its neighbours stay.
    EXPECT_EQ(library::search::prepare("a " + std::string(85, 'b') + " " + std::string(84, 'c')),
              "a " + std::string(84, 'c'));
}

TEST(Search, ReadsTextOutOfHtml) {
    // Block tags, line breaks and cells become a space so that words don't run together, while an
    // inline tag leaves nothing, which keeps "слово" whole. Entities are decoded once, so an
    // escaped entity comes out as an entity. Unknown names and surrogate codes stay as written,
    // and a tag that isn't closed takes the rest of the text with it.
    const std::pair<const char*, const char*> cases[] = {
        {"<p>один</p><p>два</p>", " один  два "},
        {"сло<span class='x'>во</span>", "слово"},
        {"a<BR/>b</td >c", "a b c"},
        {"&lt;b&gt; &amp;amp; &#1105;&#x451;&nbsp;&quot;", "<b> &amp; ёё \""},
        {"&unknown; &#xD800; & ;&;", "&unknown; &#xD800; & ;&;"},
        {"AT&amp;T <не закрыт &amp;", "AT&amp;T "},
    };
    for (const auto& [html, text] : cases) EXPECT_EQ(library::search::plain_html(html), text) << html;
}

struct SearchCards : testing::Test, test::Shelf {
    // The result is written out and parsed again, so what is compared is the JSON that a caller
    // would get.
    std::string find(library::SearchRequest request) {
        return test::ids(
            test::must(Json::parse(test::must(library::search_cards(connection(), scope, request)).dump())));
    }
    // The fields of a request are given by place: the query, a deck, a tag, a card to leave out,
    // and whether titles count for more.
    std::string find(const char* query) { return find(library::SearchRequest{query, {}, {}, {}, {}}); }
};

TEST_F(SearchCards, FindsCardsByAnyFormOfTheirWords) {
    add_deck("D");
    add_card("A", "D", "Деление клетки");
    // Each kind of node keeps its words under another name: html, the cells of a table, code,
    // latex or a description. The queries for "B" below reach into several of them.
    add_card("B", "D", "Органоиды",
             test::json(
                 "{'document': {'nodes': ["
                 "{'type': 'text', 'content': {'html': '<p>Митохондрия клетки</p>'}},"
                 "{'type': 'table', 'content': {'rows': [{'cells': [{'html': '<b>вакуоль</b>'}, {'text': 'ядро'}]}]}},"
                 "{'type': 'code', 'content': {'code': 'let x'}}, {'type': 'formula', 'content': {'latex': 'E=mc'}},"
                 "{'type': 'diagram', 'content': {'description': 'схема'}}]}}"));
    add_card("C", "D", "Вопросы",
             test::json("{'recallItems': [{'prompt': 'Где хромосомы?', 'answer': 'Сорок шесть'}],"
                        "'quizzes': [{'prompt': 'Какой орган?', 'items': [{'text': 'печень'}]}]}"));

    EXPECT_EQ(find("клетка"), "A B");
    // A card must have all the words, in any order and form. B has the cell but not the division,
    // so it drops out.
    EXPECT_EQ(find("клеткой деления"), "A");
    for (const char* query : {"митохондрий", "вакуоли", "ядра", "let", "схемы"}) EXPECT_EQ(find(query), "B") << query;
    for (const char* query : {"хромосоме", "шести сорока", "органы", "ПЕЧЕНИ"}) EXPECT_EQ(find(query), "C") << query;
    // The star and OR aren't operators here. "or" is looked for as a word, and no card has it.
    EXPECT_EQ(find("клетк* OR вопросы"), "");
    // A query of punctuation has no words and finds nothing, unlike a blank one, which lists the
    // cards.
    EXPECT_EQ(find("?!"), "");
    EXPECT_EQ(find("  "), "C B A");  // all, newest first

    run("DELETE FROM local_cards WHERE id=?", test::ulid("A"));
    EXPECT_EQ(find("клетка"), "B");
    // Deleting a card has to take its index row along: of three rows two are left.
    EXPECT_EQ(integer("SELECT count(*) FROM local_card_search"), 2);
}

TEST_F(SearchCards, PutsKeysAndTitlesFirst) {
    add_deck("D");
    // A has the word in its title and four times in a prompt, B three times over two prompts, and
    // C just as its title, beside a long text without it. Plain ranking puts C last; with titles
    // favoured it comes first, because the word is its whole title.
    add_card("A", "D", "Сердце и лёгкие", test::json("{'recallItems': [{'prompt': 'сердце сердце сердце сердце'}]}"));
    add_card("B", "D", "Разное", test::json("{'recallItems': [{'prompt': 'сердце сердце'}, {'prompt': 'сердце'}]}"));
    add_card("C", "D", "сердце",
             test::json("{'document': {'nodes': [{'type': 'code', 'content':"
                        " {'code': 'много совсем других слов вокруг одного нужного слова'}}]}}"));
    EXPECT_EQ(find({"сердце", {}, {}, {}, false}), "A B C");
    EXPECT_EQ(find({"сердце", {}, {}, {}, true}), "C A B");
    EXPECT_EQ(find({"сердце", {}, {}, test::ulid("A"), true}), "C B");

    add_card("E", "D", "key-c упомянут");
    // The case of a key doesn't matter, and the card that has the key comes before one whose title
    // mentions it.
    EXPECT_EQ(find("KEY-c"), "C E");
}

TEST_F(SearchCards, FiltersByDeckTagAndAccess) {
    add_deck("D");
    add_deck("E");
    add_deck("S", "selection");
    add_card("A", "D", "слово");
    add_card("B", "E", "слово");
    refer("S", "B", 0);
    run("UPDATE local_cards SET normalized_tags='[\"важное\"]' WHERE id=?", test::ulid("A"));

    EXPECT_EQ(find({"слова", test::ulid("D"), {}, {}, {}}), "A");
    // B lives in deck E and is found through the selection, which refers to it.
    EXPECT_EQ(find({"слова", test::ulid("S"), {}, {}, {}}), "B");
    EXPECT_EQ(find({"слова", {}, "важное", {}, {}}), "A");
    // The tag is compared as given with the normalized tags, so a caller has to pass it in lower
    // case.
    EXPECT_EQ(find({"слова", {}, "Важное", {}, {}}), "");

    // This row hides deck E and B with it. The tombstone after it hides A, and the empty query may
    // not list either of them.
    run("INSERT INTO local_download_access VALUES (?,?,NULL)", scope, test::ulid("E"));
    EXPECT_EQ(find("слово"), "A");
    run("INSERT INTO local_sync_card_tombstones VALUES (?,?)", scope, test::ulid("A"));
    EXPECT_EQ(find("слово"), "");
    EXPECT_EQ(find(""), "");

    // A card that came with a download shows once the download is complete.
    add_card("C", "D", "слово");
    // The card is hidden in two states: first without a download, then as a member of one that is
    // ready but still lacks its thumbnails.
    run("INSERT INTO local_download_only VALUES (?,'card',?)", scope, test::ulid("C"));
    EXPECT_EQ(find("слово"), "");
    run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete) VALUES (?,?,'','ready',0)",
        scope, test::ulid("D"));
    run("INSERT INTO local_download_members VALUES (?,?,'card',?,NULL)", scope, test::ulid("D"), test::ulid("C"));
    EXPECT_EQ(find("слово"), "");
    run("UPDATE local_deck_downloads SET thumbnails_complete=1");
    EXPECT_EQ(find("слово"), "C");
}

TEST_F(SearchCards, RefusesOverlongQueriesUnlessTheyAreAKey) {
    // Returns the message of a refusal, or nothing if the query was accepted. An accepted query
    // may well find no card, as the shelf is still empty.
    const auto refusal = [&](const std::string& query) {
        const auto found = library::search_cards(connection(), scope, {query, {}, {}, {}, {}});
        return found ? std::string() : std::string(found.error().presentation().message);
    };
    std::string many;
    for (int i = 0; i < 20; ++i) many += "я ";
    // Twenty words pass and the twenty-first is too many. The space at the end doesn't count as a
    // word.
    EXPECT_EQ(refusal(many), "");
    EXPECT_EQ(refusal(many + "я"), "Слишком длинный поисковый запрос.");
    EXPECT_EQ(refusal(std::string(85, 'x')), "Одно из слов в поисковом запросе слишком длинное.");
    // Length is limited even where there are no words: 180 characters pass and 181 don't.
    EXPECT_EQ(refusal(std::string(90, '.') + std::string(90, ',')), "");
    EXPECT_EQ(refusal(std::string(90, '.') + std::string(91, ',')), "Слишком длинный поисковый запрос.");

    add_deck("D");
    add_card("A", "D", "Карточка");
    // As a word this would be one letter too long. The card's key is compared first, without
    // regard to case, so the query is answered.
    run("UPDATE local_cards SET card_key=?", std::string(85, 'x'));
    EXPECT_EQ(find({std::string(85, 'X'), {}, {}, {}, {}}), "A");
}

TEST_F(SearchCards, IndexesAnOlderWorkspaceOnceAndWholly) {
    add_deck("D");
    add_card("A", "D", "Клетка");
    add_card("B", "D", "Клетки");
    // Puts the workspace back to one that was never indexed: no index rows and version 0. B's
    // bundle is valid JSON but not an object; the rebuild must get past it, and the search then
    // leaves B out.
    run("DELETE FROM local_card_search");
    run("UPDATE local_workspaces SET search_version=0");
    run("UPDATE local_cards SET bundle='1' WHERE id=?", test::ulid("B"));
    const auto rebuild = [&] { return library::search::rebuild_if_needed(connection(), scope); };

    test::must(rebuild());
    test::must(rebuild());
    EXPECT_EQ(find("клетка"), "A");
    EXPECT_EQ(integer("SELECT revision FROM local_workspaces WHERE id=?", scope), 1);
    // A workspace that doesn't exist gives a storage error instead of passing for one that needs
    // no work.
    EXPECT_EQ(library::search::rebuild_if_needed(connection(), 99).error(), LibraryError::Storage);
}
