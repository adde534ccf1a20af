/*
 * Turns card texts into searchable words, keeps them in the full-text index and answers card
 * searches from it. Stored text and queries go through the same terms(), so equal words end up in
 * the same form on both sides. update() writes one card's entry under the card's own rowid, which
 * the search later joins on. search_cards() lists exact key matches first and adds the ranked
 * full-text matches after them; an empty query skips the index and lists cards by date.
 */
#include "library/search.h"

#include <libstemmer.h>
#include <unicode/locid.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <charconv>
#include <memory>
#include <set>

#include "base/json_list.h"
#include "base/text.h"
#include "library/card_summary.h"
#include "library/visibility.h"
#include "library/workspace.h"

namespace library {

namespace {

constexpr std::size_t max_query_length = 180;
constexpr std::size_t max_query_terms = 20;
// Applied on both sides: prepare() leaves longer words out of the index, and query() refuses them,
// as they could not be found.
constexpr std::size_t max_term_length = 84;

const LibraryError query_too_long = LibraryError::invalid("Слишком длинный поисковый запрос.");

// ?1 scope, ?2 deck, ?3 tag, ?4 excluded card.
#define MATCHING_CARDS                                                                                                 \
    "c.scope=?1 AND " CARD_VISIBLE " AND " CARD_ACCESSIBLE                                                             \
    " AND (?2 IS NULL OR c.deck_id=?2 OR EXISTS(SELECT 1 FROM local_card_refs r"                                       \
    " JOIN local_decks d ON d.scope=r.scope AND d.id=r.deck_id"                                                        \
    " WHERE r.scope=c.scope AND r.deck_id=?2 AND r.card_id=c.id AND " DECK_VISIBLE                                     \
    " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=r.scope AND a.deck_id=r.deck_id)))"           \
    " AND (?3 IS NULL OR EXISTS(SELECT 1 FROM json_each(c.normalized_tags) tag WHERE tag.value=?3))"                   \
    " AND (?4 IS NULL OR c.id != ?4)"

// Letters, numbers and the hyphen belong to words and everything else ends one: "c++" is indexed
// as "c".
bool separates_words(UChar32 c) {
    if (c == '-' || u_isUAlphabetic(c)) return false;
    const int type = u_charType(c);
    return type != U_DECIMAL_DIGIT_NUMBER && type != U_LETTER_NUMBER && type != U_OTHER_NUMBER;
}

bool russian(UChar32 c) { return c >= 0x430 && c <= 0x44F; }

std::string stem(std::string word) {
    using Stemmer = std::unique_ptr<sb_stemmer, decltype(&sb_stemmer_delete)>;
    // One stemmer per thread, since a stemmer keeps its result in a buffer of its own. The next
    // call overwrites that buffer, so the result is copied out at once.
    thread_local const Stemmer stemmer(sb_stemmer_new("russian", "UTF_8"), &sb_stemmer_delete);
    const auto* result = stemmer ? sb_stemmer_stem(stemmer.get(), reinterpret_cast<const sb_symbol*>(word.data()),
                                                   static_cast<int>(word.size()))
                                 : nullptr;
    if (!result) return word;
    return {reinterpret_cast<const char*>(result), static_cast<std::size_t>(sb_stemmer_length(stemmer.get()))};
}

std::optional<std::uint32_t> number(std::string_view digits, int base) {
    // from_chars accepts no plus sign. It must also read to the very end: "12a" stops at the "a"
    // and gives nothing, as do an empty text and a value beyond 32 bits.
    if (digits.starts_with('+')) digits.remove_prefix(1);
    std::uint32_t value = 0;
    const char* end = digits.data() + digits.size();
    const auto [parsed, error] = std::from_chars(digits.data(), end, value, base);
    if (error != std::errc() || parsed != end) return std::nullopt;
    return value;
}

// The character that "&name;" stands for.
std::optional<UChar32> character(std::string_view name) {
    if (name == "nbsp" || name == "ensp" || name == "emsp") return ' ';
    if (name == "amp") return '&';
    if (name == "lt") return '<';
    if (name == "gt") return '>';
    if (name == "quot") return '"';
    if (name == "apos") return '\'';
    if (!name.starts_with('#')) return std::nullopt;
    // "#x41" and "#65" both give 65, the letter A. Surrogates and values above 0x10FFFF are not
    // characters, so such a reference stays in the text as written.
    const auto code = name.starts_with("#x") ? number(name.substr(2), 16) : number(name.substr(1), 10);
    if (!code || *code > 0x10FFFF || (*code >= 0xD800 && *code <= 0xDFFF)) return std::nullopt;
    return static_cast<UChar32>(*code);
}

std::string decode_references(std::string_view html) {
    std::string result;
    while (true) {
        const std::size_t start = html.find('&');
        result += html.substr(0, start);
        if (start == std::string_view::npos) return result;
        html.remove_prefix(start);
        // The semicolon must be among the first 14 characters, counting the ampersand, which
        // leaves at most 12 for the name. A lone ampersand thus isn't paired with a semicolon far
        // behind it.
        const std::size_t end = html.substr(0, 14).find(';');
        const auto decoded = end == std::string_view::npos ? std::nullopt : character(html.substr(1, end - 1));
        if (decoded) {
            icu::UnicodeString(*decoded).toUTF8String(result);
            html.remove_prefix(end + 1);
        } else {
            // Only the ampersand is consumed, so a reference right after it is still found:
            // "&&lt;" becomes "&<".
            result += '&';
            html.remove_prefix(1);
        }
    }
}

bool breaks_words(std::string_view tag) {
    tag.remove_prefix(std::min(tag.find_first_not_of('/'), tag.size()));
    const std::string name = text::lower(tag.substr(0, tag.find_first_of(" \t\n\v\f\r/")));
    static const std::set<std::string_view> blocks = {"p",  "br", "div", "li", "ul", "ol", "blockquote", "h1",
                                                      "h2", "h3", "h4",  "h5", "h6", "tr", "td",         "th"};
    return blocks.contains(name);
}

// The parts of a card's text, each followed by a space.
class Parts {
public:
    void add(std::string_view text) {
        text_ += text;
        text_ += ' ';
    }
    std::string prepared() const { return search::prepare(text_); }

private:
    std::string text_;
};

// Node types not named here add nothing. Code and formulas go in as they are: plain_html() would
// take "<b && c>" in "a<b && c>d" for a tag and leave "ad".
void add_node(Parts& body, const Json& node) {
    const std::string_view type = node["type"].text();
    const Json& content = node["content"];
    if (type == "text") body.add(search::plain_html(content["html"].text()));
    if (type == "code") body.add(content["code"].text());
    if (type == "formula") body.add(content["latex"].text());
    if (type == "diagram") body.add(content["description"].text());
    if (type == "table") {
        for (const Json& row : elements(content["rows"])) {
            for (const Json& cell : elements(row["cells"])) {
                const std::string* html = cell["html"].string();
                body.add(html ? search::plain_html(*html) : std::string(cell["text"].text()));
            }
        }
    }
}

// The cards that hold all words, best first. They are sorted here: the database would first copy each with all its
// texts.
Result<void> add_matches(WrittenList& list, sql::Connection& connection, std::int64_t scope,
                         const SearchRequest& request, std::string_view query, const std::string& expression) {
    struct Match {
        // 0 for a title equal to the query, 1 for a title holding all its words, 2 for the rest.
        // Without picker every match gets 2, and the rank decides first.
        std::int64_t group;
        // From bm25, where a smaller number is a better match.
        double rank;
        // An index into cards, so that sorting moves these small records and not the texts.
        std::size_t card;
    };
    std::vector<Match> matches;
    std::vector<std::string> cards;
    // MATCHING_CARDS fixes ?1 to ?4, so the arguments must keep this order: after those come the
    // expression as ?5, picker as ?6 and the raw query as ?7.
    TRY_LET(auto row,
            connection.query("SELECT " CARD_SUMMARY ",CASE WHEN ?6 AND c.title=?7 COLLATE NOCASE THEN 0"
                             " WHEN ?6 AND local_card_search.rowid IN (SELECT rowid FROM local_card_search"
                             " WHERE local_card_search MATCH ('title: (' || ?5 || ')')) THEN 1 ELSE 2 END,"
                             "bm25(local_card_search)"
                             // In this order: without ORDER BY, the index might be asked for each card by itself.
                             " FROM local_card_search CROSS JOIN local_cards c ON c.rowid=local_card_search.rowid"
                             " JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id"
                             " WHERE " MATCHING_CARDS " AND local_card_search MATCH ?5"
                             " AND c.card_key!=?7 COLLATE NOCASE",  // already listed
                             scope, request.deck, request.tag, request.exclude, expression,
                             request.picker.value_or(false), query));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) break;
        TRY_LET(std::string card, written_card_summary(row));
        TRY_LET(const std::int64_t group, row.integer(card_summary_columns));
        TRY_LET(const double rank, row.real(card_summary_columns + 1));
        matches.push_back({group, rank, cards.size()});
        cards.push_back(std::move(card));
    }
    std::ranges::sort(matches, [&](const Match& a, const Match& b) {
        // The group outweighs the rank: (1, -2.0) comes before (2, -9.0).
        if (a.group != b.group) return a.group < b.group;
        if (a.rank != b.rank) return a.rank < b.rank;
        return cards[a.card] < cards[b.card];  // the texts begin with the ids
    });
    for (const Match& match : matches) list.add(cards[match.card]);
    return {};
}

}  // namespace

// Normalizing comes first because a letter may arrive as base and accent: "и" with a separate
// breve becomes "й", where the loose mark would split the word. The root locale keeps lower-casing
// independent of the machine's language setting.
std::vector<std::string> search::terms(std::string_view text) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* nfc = icu::Normalizer2::getNFCInstance(status);
    icu::UnicodeString characters = icu::UnicodeString::fromUTF8({text.data(), static_cast<std::int32_t>(text.size())});
    if (U_SUCCESS(status) && !nfc->isNormalized(characters, status)) characters = nfc->normalize(characters, status);
    characters.toLower(icu::Locale::getRoot());

    std::vector<std::string> words;
    icu::UnicodeString word;
    // Closes the word collected so far and may be called when there is none. Only words made
    // wholly of Russian letters are stemmed, so "wi-fi" and "кто-то" are kept whole, hyphen
    // included.
    const auto finish = [&] {
        while (word.endsWith(u'-')) word.truncate(word.length() - 1);
        if (word.isEmpty()) return;
        bool all_russian = true;
        for (std::int32_t i = 0; i < word.length(); ++i) all_russian = all_russian && russian(word[i]);
        std::string utf8;
        word.toUTF8String(utf8);
        words.push_back(all_russian ? stem(std::move(utf8)) : std::move(utf8));
        word.remove();
    };
    for (std::int32_t at = 0; at < characters.length();) {
        UChar32 c = characters.char32At(at);
        at += U16_LENGTH(c);
        if (c == 0xAD) continue;    // soft hyphen
        if (c == 0x451) c = 0x435;  // ё is searched as е
        if ((c >= 0x2010 && c <= 0x2013) || c == 0x2212) c = '-';
        // A hyphen counts only inside a word: one at the start is dropped here and trailing ones
        // in finish(), so "-5" gives "5".
        if (separates_words(c)) {
            finish();
        } else if (c != '-' || !word.isEmpty()) {
            word.append(c);
        }
    }
    finish();
    return words;
}

std::string search::prepare(std::string_view text) {
    std::string prepared;
    for (const std::string& term : terms(text)) {
        if (text::length(term) > max_term_length) continue;
        if (!prepared.empty()) prepared += ' ';
        prepared += term;
    }
    return prepared;
}

std::string search::plain_html(std::string_view html) {
    std::string plain;
    while (true) {
        const std::size_t start = html.find('<');
        plain += html.substr(0, start);
        // References are decoded after the tags are gone, so an escaped "&lt;b&gt;" ends up as the
        // text "<b>" and isn't removed as a tag.
        if (start == std::string_view::npos) return decode_references(plain);
        const std::size_t end = html.find('>', start);
        if (end == std::string_view::npos) return plain;
        // Block tags leave a space and others nothing: "a<br>b" gives "a b", but "wo<b>rd</b>"
        // gives "word".
        if (breaks_words(html.substr(start + 1, end - start - 1))) plain += ' ';
        html.remove_prefix(end + 1);
    }
}

Result<std::optional<std::string>> search::query(std::string_view text) {
    if (text::length(text) > max_query_length) return std::unexpected(query_too_long);
    const auto words = terms(text);
    if (words.size() > max_query_terms) return std::unexpected(query_too_long);
    std::string expression;
    // Words are joined with AND, so a card must hold them all: "Red Wi-Fi" gives "red" AND
    // "wi-fi", quotes included.
    for (const std::string& word : words) {
        if (text::length(word) > max_term_length) {
            return std::unexpected(LibraryError::invalid("Одно из слов в поисковом запросе слишком длинное."));
        }
        // Terms hold letters, digits and hyphens only: quoted, they can't be read as operators.
        expression += (expression.empty() ? "\"" : " AND \"") + word + "\"";
    }
    // Text of punctuation alone is no error, just a query without words.
    if (expression.empty()) return std::nullopt;
    return expression;
}

Result<void> search::update(sql::Connection& connection, std::int64_t rowid, const Json& bundle) {
    Parts body;
    for (const Json& node : elements(bundle["document"]["nodes"])) add_node(body, node);
    Parts assessment;
    for (const Json& item : elements(bundle["recallItems"])) {
        assessment.add(item["prompt"].text());
        assessment.add(item["answer"].text());
    }
    for (const Json& quiz : elements(bundle["quizzes"])) {
        assessment.add(quiz["prompt"].text());
        for (const Json& option : elements(quiz["items"])) assessment.add(option["text"].text());
    }
    // Deleting first lets the same call serve new and changed cards.
    TRY(connection.run("DELETE FROM local_card_search WHERE rowid = ?", rowid));
    TRY(connection.run("INSERT INTO local_card_search(rowid, title, body, assessment) VALUES (?, ?, ?, ?)", rowid,
                       prepare(bundle["title"].text()), body.prepared(), assessment.prepared()));
    return {};
}

Result<void> search::rebuild(sql::Connection& connection, std::int64_t scope) {
    // Taking the write lock at the start keeps other connections from changing cards between the
    // reading and the commit.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    {
        TRY_LET(auto cards, connection.query("SELECT rowid, bundle FROM local_cards WHERE scope=?", scope));
        while (true) {
            TRY_LET(const bool row, cards.step());
            if (!row) break;
            TRY_LET(const std::int64_t rowid, cards.integer(0));
            TRY_LET(const std::string text, cards.text(1));
            TRY_LET(const Json bundle, Json::parse(text));
            TRY(update(connection, rowid, bundle));
        }
    }
    // Reached only after every card of the scope went in, so an error on one leaves the old number
    // and the next rebuild_if_needed() tries again.
    TRY(connection.run("UPDATE local_workspaces SET search_version=? WHERE id=?", version, scope));
    TRY(raise_workspace_revision(connection, scope));
    TRY(transaction.commit());
    return {};
}

Result<void> search::rebuild_if_needed(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto indexed,
            connection.first_integer("SELECT search_version FROM local_workspaces WHERE id=?", scope));
    // No row means there is no such workspace. A number other than version, lower or higher, leads
    // to a rebuild.
    if (!indexed) return std::unexpected(LibraryError::Storage);
    return *indexed == version ? Result<void>{} : rebuild(connection, scope);
}

Result<Json> search_cards(sql::Connection& connection, std::int64_t scope, const SearchRequest& request) {
    const std::string_view query = text::trimmed(request.query);
    WrittenList cards;
    if (query.empty()) {
        TRY(add_cards(cards, {}, connection,
                      "SELECT " CARD_SUMMARY CARD_SOURCE "WHERE " MATCHING_CARDS " ORDER BY c.created_at DESC,c.id",
                      scope, request.deck, request.tag, request.exclude));
        return std::move(cards).json();
    }
    // Tested before the key lookup: further down, the same error from query() is dropped once a
    // key has matched.
    if (text::length(query) > max_query_length) return std::unexpected(query_too_long);

    TRY(add_cards(cards, {}, connection,
                  "SELECT " CARD_SUMMARY CARD_SOURCE "WHERE " MATCHING_CARDS
                  " AND c.card_key=?5 COLLATE NOCASE ORDER BY c.id",
                  scope, request.deck, request.tag, request.exclude, query));
    const auto expression = search::query(query);
    // A key match outweighs a query that can't be searched, for instance one with too many words;
    // the cards with that key are then returned alone.
    if (!expression && cards.empty()) return std::unexpected(expression.error());
    if (expression && *expression) TRY(add_matches(cards, connection, scope, request, query, **expression));
    return std::move(cards).json();
}

}  // namespace library
