/*
 * Turns a JSON value from the interface into the method, path and body of one call to the server.
 * decode() picks an alternative of `request` by its tag and fills it, checking shape alone;
 * parts() then visits that alternative, checks what will stand in the path, and either builds the
 * ServerRequest or refuses. reads_image() and diagnostic() look at the same alternative and leave
 * it unchanged. parts() spends the request by moving texts out of it, so whatever else is wanted
 * from it is best read before.
 */
#include "session/sync_http.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "base/identifier.h"
#include "base/overloaded.h"

namespace session {

namespace {

// One failure for every check in parts(): the caller learns that the request can't be made, not
// which field was at fault.
const std::unexpected<SessionError> refused(SessionError::Unavailable{});

// A cursor is the server's own text: every byte is escaped, so none can mean anything in an address.
std::string cursor_query(std::string_view cursor) {
    // Letters and digits are escaped too, which keeps the rule free of exceptions: the cursor "a/"
    // becomes "%61%2F". Hence three characters for each byte in the reservation below.
    static constexpr char digits[] = "0123456789ABCDEF";
    std::string query = "?cursor=";
    query.reserve(query.size() + cursor.size() * 3);
    for (const char c : cursor) {
        // A plain char may be negative and would then index before the table. As an unsigned byte,
        // 0xE9 splits into 14 and 9 and gives "%E9".
        const auto byte = static_cast<unsigned char>(c);
        query += {'%', digits[byte >> 4], digits[byte & 15]};
    }
    return query;
}

// The offset counts only together with a cursor. Cursor "a" with offset 20 gives
// "?cursor=%61&offset=20"; without a cursor the query is empty and the offset is dropped.
std::string library_query(const std::optional<std::string>& cursor, std::uint32_t offset) {
    return cursor ? cursor_query(*cursor) + "&offset=" + std::to_string(offset) : "";
}

ServerRequest get(std::string path) { return {"GET", std::move(path), std::nullopt}; }
ServerRequest post(std::string path, Json body) { return {"POST", std::move(path), std::move(body)}; }

// A single bad identifier fails the whole list.
bool valid(std::initializer_list<std::string_view> ids) { return std::ranges::all_of(ids, library::valid_id); }

// A request whose path names entities.
Result<ServerRequest> about(std::initializer_list<std::string_view> ids, ServerRequest request) {
    // The request has been built by now, but it is handed on only if every identifier passes. The
    // ids are views of the strings in the caller's request, and the order in which arguments are
    // evaluated is not fixed, so a caller must copy those strings into the path and not move them.
    if (!valid(ids)) return refused;
    return request;
}

// The deck, and the program that it belongs to, through which an image may be read.
bool valid_scope(const std::optional<std::string>& deck, const std::optional<std::string>& program) {
    // No scope at all is valid, and so is a deck alone. A program without its deck is not, and the
    // callers count on that when they join the query.
    return (!program || deck) && (!deck || library::valid_id(*deck)) && (!program || library::valid_id(*program));
}

// Without a token the body is an empty object and the offset is dropped, since it is a place
// within the snapshot that the token names. The token is moved out, so this may be called once for
// a request.
Json snapshot_page(std::optional<std::string>& token, std::optional<std::int64_t> offset) {
    if (!token) return Json::object();
    return {{"snapshotToken", std::move(*token)}, {"offset", offset}};
}

// diagnostic() doesn't depend on parts() having accepted the request, so it checks for itself:
// text that isn't an identifier stays out of the log.
Json id_or_null(const std::string& id) { return library::valid_id(id) ? Json(id) : Json(); }

}  // namespace

// The tag chooses one row of the table, and that row's record fills the matching struct. Whether
// identifiers, signatures and cursors are usable is left to parts().
decode::Result<SyncHttp> SyncHttp::decode(const Json& value) {
    using decode::field, decode::record, decode::variant;
    // Given only to the two flags that end the learning_snapshot record, so a request that doesn't
    // mention them still decodes.
    constexpr auto may_be_absent = decode::Absent::AllowedAtEnd;
    // Built on the first call and shared by later ones. A new kind needs a row here, an
    // alternative in `request` and a lambda in parts(). The compiler insists on the lambda,
    // because parts() has no general case, but it won't notice a forgotten row.
    static const std::vector<decode::Variant<SyncHttp>> kinds = {
        variant<SyncHttp>("bootstrap", record("struct variant SyncHttp::Bootstrap",
                                              field("generation_only", &Bootstrap::generation_only),
                                              field("snapshot_token", &Bootstrap::snapshot_token),
                                              field("offset", &Bootstrap::offset),
                                              field("projection_scope", &Bootstrap::projection_scope))),
        variant<SyncHttp>("push", record("struct variant SyncHttp::Push", field("envelope", &Push::envelope),
                                         field("fingerprint", &Push::fingerprint))),
        variant<SyncHttp>("pull", record("struct variant SyncHttp::Pull", field("cursor", &Pull::cursor))),
        variant<SyncHttp>("check", record("struct variant SyncHttp::Check", field("reference", &Check::reference))),
        variant<SyncHttp>("upload", record("struct variant SyncHttp::Upload", field("reference", &Upload::reference),
                                           field("base64", &Upload::base64))),
        variant<SyncHttp>("library_page",
                          record("struct variant SyncHttp::LibraryPage", field("cursor", &LibraryPage::cursor),
                                 field("offset", &LibraryPage::offset))),
        variant<SyncHttp>("library_access",
                          record("struct variant SyncHttp::LibraryAccess", field("ids", &LibraryAccess::ids))),
        variant<SyncHttp>("download_list",
                          record("struct variant SyncHttp::DownloadList", field("cursor", &DownloadList::cursor))),
        variant<SyncHttp>("download_thumbnails",
                          record("struct variant SyncHttp::DownloadThumbnails", field("id", &DownloadThumbnails::id),
                                 field("targets", &DownloadThumbnails::targets))),
        variant<SyncHttp>("download_snapshot",
                          record("struct variant SyncHttp::DownloadSnapshot", field("id", &DownloadSnapshot::id),
                                 field("token", &DownloadSnapshot::token), field("offset", &DownloadSnapshot::offset))),
        variant<SyncHttp>("program_ai", record("struct variant SyncHttp::ProgramAi", field("id", &ProgramAi::id),
                                               field("operation", &ProgramAi::operation))),
        variant<SyncHttp>("program_final_state",
                          record("struct variant SyncHttp::ProgramFinalState", field("id", &ProgramFinalState::id),
                                 field("cycle", &ProgramFinalState::cycle))),
        variant<SyncHttp>("program_library",
                          record("struct variant SyncHttp::ProgramLibrary", field("cursor", &ProgramLibrary::cursor),
                                 field("offset", &ProgramLibrary::offset))),
        variant<SyncHttp>("program_snapshot",
                          record("struct variant SyncHttp::ProgramSnapshot", field("id", &ProgramSnapshot::id),
                                 field("token", &ProgramSnapshot::token), field("offset", &ProgramSnapshot::offset))),
        variant<SyncHttp>("program_verify",
                          record("struct variant SyncHttp::ProgramVerify", field("id", &ProgramVerify::id),
                                 field("checksum", &ProgramVerify::checksum), field("token", &ProgramVerify::token))),
        variant<SyncHttp>("program_thumbnails",
                          record("struct variant SyncHttp::ProgramThumbnails", field("id", &ProgramThumbnails::id),
                                 field("deck", &ProgramThumbnails::deck),
                                 field("targets", &ProgramThumbnails::targets))),
        variant<SyncHttp>("learning_snapshot",
                          record("struct variant SyncHttp::LearningSnapshot", field("id", &LearningSnapshot::id),
                                 field("token", &LearningSnapshot::token), field("offset", &LearningSnapshot::offset),
                                 field("review", &LearningSnapshot::review, may_be_absent),
                                 field("review_eligibility", &LearningSnapshot::review_eligibility, may_be_absent))),
        variant<SyncHttp>("download_verify",
                          record("struct variant SyncHttp::DownloadVerify", field("id", &DownloadVerify::id),
                                 field("checksum", &DownloadVerify::checksum), field("token", &DownloadVerify::token),
                                 field("after", &DownloadVerify::after))),
        variant<SyncHttp>("download", record("struct variant SyncHttp::Download", field("id", &Download::id),
                                             field("deck", &Download::deck), field("program", &Download::program))),
        variant<SyncHttp>("download_bytes",
                          record("struct variant SyncHttp::DownloadBytes", field("id", &DownloadBytes::id),
                                 field("expires", &DownloadBytes::expires),
                                 field("signature", &DownloadBytes::signature), field("deck", &DownloadBytes::deck),
                                 field("program", &DownloadBytes::program))),
    };
    return decode::tagged(value, kinds, decode::TagIndex::Refused,
                          {"internally tagged enum SyncHttp", "variant identifier"});
}

// Callable only on a request that is given up, because large texts such as the envelope and the
// base64 are moved into the body. Each lambda names its return type, since std::visit needs the
// same one from all of them and some return either a request or a refusal.
Result<ServerRequest> SyncHttp::parts() && {
    using Parts = Result<ServerRequest>;
    return std::visit(
        Overloaded{
            [](Bootstrap& r) -> Parts {
                Json body{{"protocolVersion", 1},
                          {"projections", Json{{"card", 1}, {"deck", 1}, {"folder", 1}, {"route", 1}}},
                          {"generationOnly", r.generation_only}};
                // An absent scope leaves the member out, while a scope that is present but empty
                // is sent as an empty array. The two stay distinct for the server.
                if (r.projection_scope) {
                    body.set("projectionScope", Json::array({r.projection_scope->begin(), r.projection_scope->end()}));
                }
                // As in snapshot_page(), an offset without a token isn't sent.
                if (r.snapshot_token) {
                    body.set("snapshotToken", std::move(*r.snapshot_token));
                    body.set("offset", r.offset);
                }
                return post("/bootstrap", std::move(body));
            },
            [](Push& r) -> Parts {
                // The envelope goes in as a JSON string, so the server gets back the very
                // characters that were fingerprinted. As a nested object it could come out with
                // other spacing or another order of members.
                return post("/push", {{"envelope", std::move(r.envelope)}, {"fingerprint", std::move(r.fingerprint)}});
            },
            [](Pull& r) -> Parts { return get("/pull" + cursor_query(r.cursor) + "&limit=10"); },
            [](Check& r) -> Parts { return post("/assets/check", std::move(r.reference)); },
            [](Upload& r) -> Parts {
                // The image's text is added to the reference as one more member, which needs an
                // object: an array, a number or null is refused before set() is called.
                if (!r.reference.is_object()) return refused;
                r.reference.set("base64", std::move(r.base64));
                return post("/assets/upload", std::move(r.reference));
            },
            [](LibraryPage& r) -> Parts { return get("/library" + library_query(r.cursor, r.offset)); },
            [](LibraryAccess& r) -> Parts {
                // These identifiers travel in the body and can't alter the address, so they don't
                // pass through about().
                return post("/library/access", {{"ids", Json::array({r.ids.begin(), r.ids.end()})}});
            },
            [](DownloadList& r) -> Parts {
                // A cursor of exactly 2048 bytes is still sent and makes a query of 8 + 3 * 2048 =
                // 6152 characters; one byte more and it is left out.
                const bool usable = r.cursor && r.cursor->size() <= 2048;  // else the list starts anew
                return get(usable ? "/downloads" + cursor_query(*r.cursor) : "/downloads");
            },
            [](DownloadThumbnails& r) -> Parts {
                // The id is copied into the path because about() still views it; the targets may
                // be moved, as nothing reads them again.
                return about({r.id}, post("/downloads/" + r.id + "/thumbnails", {{"targets", std::move(r.targets)}}));
            },
            [](DownloadSnapshot& r) -> Parts {
                return about({r.id}, post("/downloads/" + r.id + "/snapshot", snapshot_page(r.token, r.offset)));
            },
            [](ProgramAi& r) -> Parts {
                // Both values become segments of the path, so both have to be identifiers.
                return about({r.id, r.operation}, get("/programs/" + r.id + "/ai/" + r.operation));
            },
            [](ProgramFinalState& r) -> Parts {
                return about({r.id, r.cycle}, get("/programs/" + r.id + "/final-state/" + r.cycle));
            },
            [](ProgramLibrary& r) -> Parts { return get("/programs" + library_query(r.cursor, r.offset)); },
            [](ProgramSnapshot& r) -> Parts {
                return about({r.id}, post("/programs/" + r.id + "/snapshot", snapshot_page(r.token, r.offset)));
            },
            [](ProgramVerify& r) -> Parts {
                // The checksum goes into the body as it came; only the id, which shapes the path,
                // is checked here.
                Json body{{"checksum", std::move(r.checksum)}};
                if (r.token) body.set("snapshotToken", std::move(*r.token));
                return about({r.id}, post("/programs/" + r.id + "/verify", std::move(body)));
            },
            [](ProgramThumbnails& r) -> Parts {
                return about({r.id, r.deck}, post("/programs/" + r.id + "/decks/" + r.deck + "/thumbnails",
                                                  {{"targets", std::move(r.targets)}}));
            },
            [](LearningSnapshot& r) -> Parts {
                // The flags are added to whatever snapshot_page() returns, so the first request,
                // which has no token yet, carries them as well.
                Json body = snapshot_page(r.token, r.offset);
                if (r.review) body.set("review", true);
                // Eligibility is asked for only within a review: with `review` false and
                // `review_eligibility` true, neither member is sent. A false flag is expressed by
                // its absence.
                if (r.review && r.review_eligibility) body.set("reviewEligibility", true);
                return about({r.id}, post("/learning/" + r.id + "/snapshot", std::move(body)));
            },
            [](DownloadVerify& r) -> Parts {
                Json body{{"checksum", std::move(r.checksum)}};
                // Token and `after` are independent of each other, and either is left out when it
                // is absent.
                if (r.token) body.set("snapshotToken", std::move(*r.token));
                if (r.after) body.set("after", std::move(*r.after));
                return about({r.id}, post("/downloads/" + r.id + "/verify", std::move(body)));
            },
            [](Download& r) -> Parts {
                // Must come before the query is joined: "&program=" follows "?deck=" correctly
                // only because a program without a deck has been refused. The scope is put into
                // the address unescaped, which the identifier check permits.
                if (!valid_scope(r.deck, r.program)) return refused;
                std::string query = r.deck ? "?deck=" + *r.deck : "";
                if (r.program) query += "&program=" + *r.program;
                return about({r.id}, get("/assets/" + r.id + query));
            },
            [](DownloadBytes& r) -> Parts {
                const auto hexadecimal = [](unsigned char c) { return std::isxdigit(c) != 0; };
                // Exactly 64 hexadecimal digits, in either case. The signature is appended
                // unescaped below, so no other character may get through.
                if (!valid_scope(r.deck, r.program) || r.signature.size() != 64 ||
                    !std::ranges::all_of(r.signature, hexadecimal)) {
                    return refused;
                }
                // The order in which the server signed them.
                std::string query = "?";
                // Each part brings its own "&", so any of the optional ones can be missing. Deck
                // D, expiry 5 and program P give "?deck=D&expires=5&program=P&signature=" and then
                // the signature; without a scope it is "?expires=5&signature=".
                if (r.deck) query += "deck=" + *r.deck + "&";
                query += "expires=" + std::to_string(r.expires) + "&";
                if (r.program) query += "program=" + *r.program + "&";
                return about({r.id}, get("/assets/" + r.id + "/bytes" + query + "signature=" + r.signature));
            },
        },
        request);
}

// True for the two kinds that are sent as a GET below "/assets". The check and the upload of an
// image are POST requests and don't count.
bool SyncHttp::reads_image() const {
    return std::holds_alternative<Download>(request) || std::holds_alternative<DownloadBytes>(request);
}

// A lambda for an exact type wins over the general one at the end, wherever it stands. A kind
// without a lambda of its own therefore compiles and leaves no line, unlike in parts().
std::optional<SyncHttp::Diagnostic> SyncHttp::diagnostic() const {
    using Line = std::optional<Diagnostic>;
    return std::visit(
        Overloaded{
            [](const Push&) -> Line {
                // The label alone: neither the envelope nor its fingerprint is logged.
                return Diagnostic{"sync_push", Json::object()};
            },
            [](const ProgramAi& r) -> Line {
                return Diagnostic{"program_ai_read",
                                  Json{{"ai_operation_id", id_or_null(r.operation)}, {"program_id", id_or_null(r.id)}}};
            },
            [](const ProgramFinalState& r) -> Line {
                return Diagnostic{"program_final_read",
                                  Json{{"cycle_id", id_or_null(r.cycle)}, {"program_id", id_or_null(r.id)}}};
            },
            [](const ProgramSnapshot& r) -> Line {
                // The offset tells the pages of one snapshot apart in the log; the token is left
                // out.
                return Diagnostic{"program_snapshot_fetch",
                                  Json{{"offset", r.offset}, {"program_id", id_or_null(r.id)}}};
            },
            [](const ProgramVerify& r) -> Line {
                return Diagnostic{"program_verify", Json{{"program_id", id_or_null(r.id)}}};
            },
            [](const LearningSnapshot& r) -> Line {
                return Diagnostic{"learning_snapshot_fetch", Json{{"deck_id", id_or_null(r.id)}, {"offset", r.offset}}};
            },
            [](const auto&) -> Line { return std::nullopt; },
        },
        request);
}

}  // namespace session
