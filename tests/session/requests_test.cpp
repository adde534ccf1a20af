/*
 * Checks how requests that arrive as JSON become HTTP calls. A request is decoded by its type,
 * then turned into method, path and body, or into an address; the helpers flatten the result or
 * the error into one string, so that a table of pairs can cover both. Malformed JSON fails in
 * decoding with a descriptive text, while unacceptable values fail in the later step.
 */
#include <gtest/gtest.h>

#include "session/ai_http.h"
#include "session/profile_http.h"
#include "session/sync_http.h"
#include "support/profile.h"

namespace {

// Identifiers of 26 characters. Upper and lower case are both accepted.
const std::string A = "01ARZ3NDEKTSV4RRFFQ69G5FAA";
const std::string B = "01arz3ndektsv4rrffq69g5fab";  // goes as it came
const std::string signature(64, 'F');

// "METHOD path body", or why there is none.
std::string sent(const std::string& request) {
    // Two stages can fail, and the text tells which: decoding gives its own message, parts() gives
    // an error code such as "unavailable".
    auto decoded = session::SyncHttp::decode(test::json(request));
    if (!decoded) return decoded.error();
    // parts() is called on a moved request, so decoded mustn't be used after this.
    const auto parts = std::move(*decoded).parts();
    if (!parts) return session::UiError::from(parts.error()).code;
    return parts->method + " " + parts->path + (parts->body ? " " + parts->body->dump() : "");
}

TEST(SyncHttp, MakesEachKindsRequest) {
    // Some members count only beside another: the offset of a bootstrap is dropped without
    // snapshot_token, that of library_page without a cursor, and review_eligibility without
    // review. A download with a program but no deck is refused altogether.
    const struct {
        // Values that reach a path are checked, not repaired. An identifier starting with 8 is
        // refused: 26 characters of 5 bits make 130, two more than the 128 it holds, so the first
        // can't exceed 7. '../x' and a signature with '&' are refused too, since they would alter
        // the address.
        std::string request;
        // A cursor is written byte by byte as percent codes, letters included: 'a/b' gives
        // %61%2F%62. One of 2049 characters is left out rather than refused, and an empty one is
        // still sent. In an upload the outer base64 replaces the one inside reference.
        std::string expected;
    } cases[] = {
        {"{'type':'bootstrap','generation_only':true,'offset':4}",
         R"(POST /bootstrap {"generationOnly":true,"projections":{"card":1,"deck":1,"folder":1,"route":1},"protocolVersion":1})"},
        {"{'type':'bootstrap','generation_only':false,'snapshot_token':'t','projection_scope':['card']}",
         R"(POST /bootstrap {"generationOnly":false,"offset":null,"projectionScope":["card"],"projections":)"
         R"({"card":1,"deck":1,"folder":1,"route":1},"protocolVersion":1,"snapshotToken":"t"})"},
        {"{'type':'push','envelope':'{}','fingerprint':'f'}", R"(POST /push {"envelope":"{}","fingerprint":"f"})"},
        {"{'type':'pull','cursor':'a/b'}", "GET /pull?cursor=%61%2F%62&limit=10"},
        {"{'type':'check','reference':null}", "POST /assets/check null"},
        {"{'type':'upload','reference':{'k':1,'base64':'old'},'base64':'new'}",
         R"(POST /assets/upload {"base64":"new","k":1})"},
        {"{'type':'upload','reference':[],'base64':''}", "unavailable"},
        {"{'type':'library_page','offset':4}", "GET /library"},
        {"{'type':'library_page','cursor':'x','offset':40}", "GET /library?cursor=%78&offset=40"},
        {"{'type':'library_access','ids':['x']}", R"(POST /library/access {"ids":["x"]})"},
        {"{'type':'download_list','cursor':''}", "GET /downloads?cursor="},
        {"{'type':'download_list','cursor':'" + std::string(2049, 'x') + "'}", "GET /downloads"},
        {"{'type':'download_thumbnails','id':'" + A + "','targets':[1]}",
         "POST /downloads/" + A + R"(/thumbnails {"targets":[1]})"},
        {"{'type':'download_snapshot','id':'" + B + "','token':'t','offset':-1}",
         "POST /downloads/" + B + R"(/snapshot {"offset":-1,"snapshotToken":"t"})"},
        {"{'type':'download_snapshot','id':'8" + A.substr(1) + "'}", "unavailable"},
        {"{'type':'program_ai','id':'" + A + "','operation':'" + B + "'}", "GET /programs/" + A + "/ai/" + B},
        {"{'type':'program_ai','id':'" + A + "','operation':'../x'}", "unavailable"},
        {"{'type':'program_final_state','id':'" + A + "','cycle':'" + B + "'}",
         "GET /programs/" + A + "/final-state/" + B},
        {"{'type':'program_library','offset':0}", "GET /programs"},
        {"{'type':'program_snapshot','id':'" + A + "','offset':3}", "POST /programs/" + A + "/snapshot {}"},
        {"{'type':'program_verify','id':'" + A + "','checksum':'c'}",
         "POST /programs/" + A + R"(/verify {"checksum":"c"})"},
        {"{'type':'program_thumbnails','id':'" + A + "','deck':'" + B + "','targets':{}}",
         "POST /programs/" + A + "/decks/" + B + R"(/thumbnails {"targets":{}})"},
        {"{'type':'learning_snapshot','id':'" + A + "','review':true,'review_eligibility':true}",
         "POST /learning/" + A + R"(/snapshot {"review":true,"reviewEligibility":true})"},
        {"{'type':'learning_snapshot','id':'" + A + "','review_eligibility':true}",
         "POST /learning/" + A + "/snapshot {}"},
        {"{'type':'download_verify','id':'" + A + "','checksum':'c','token':'t','after':'a'}",
         "POST /downloads/" + A + R"(/verify {"after":"a","checksum":"c","snapshotToken":"t"})"},
        {"{'type':'download','id':'" + A + "','deck':'" + B + "','program':'" + A + "'}",
         "GET /assets/" + A + "?deck=" + B + "&program=" + A},
        {"{'type':'download','id':'" + A + "','program':'" + A + "'}", "unavailable"},
        {"{'type':'download_bytes','id':'" + A + "','expires':5,'signature':'" + signature + "','deck':'" + B +
             "','program':'" + A + "'}",
         "GET /assets/" + A + "/bytes?deck=" + B + "&expires=5&program=" + A + "&signature=" + signature},
        {"{'type':'download_bytes','id':'" + A + "','expires':5,'signature':'" + signature + "&'}", "unavailable"},
        {"{'type':'pull','id':5}", "missing field `cursor`"},
        {"{'type':'library_page','offset':4294967296}", "invalid value: integer `4294967296`, expected u32"},
        {"{'type':5}", "invalid type: integer `5`, expected variant identifier"},
        {"null", "invalid type: null, expected internally tagged enum SyncHttp"},
    };
    // The cut keeps a failure readable when the request holds the cursor of 2049 characters. The
    // offset 4294967296 is 2^32, one more than 32 bits can hold.
    for (const auto& [request, expected] : cases) EXPECT_EQ(sent(request), expected) << request.substr(0, 100);
}

// 'secret' isn't a valid identifier, so the log shows null instead of the text; a valid one
// appears as it is. Checksum and cursor aren't logged, and a pull gives no line at all.
TEST(SyncHttp, LogsIdentifiersOnly) {
    const auto line = [](const std::string& request) {
        const auto diagnostic = test::must(session::SyncHttp::decode(test::json(request))).diagnostic();
        return diagnostic ? std::string(diagnostic->label) + " " + diagnostic->context.dump() : "";
    };
    EXPECT_EQ(line("{'type':'program_verify','id':'secret','checksum':''}"), R"(program_verify {"program_id":null})");
    EXPECT_EQ(line("{'type':'learning_snapshot','id':'" + A + "','offset':3}"),
              R"(learning_snapshot_fetch {"deck_id":")" + A + R"(","offset":3})");
    EXPECT_EQ(line("{'type':'pull','cursor':''}"), "");
}

// An address is accepted only for a fitting pair of method and path: an operation can be read but
// not posted to, and its history can be deleted but not posted to. Method names must be in
// capitals, and a query inside the path is refused because parameters have their own member.
TEST(AiRequest, GoesOnlyToKnownAddresses) {
    const auto address = [](const std::string& request) {
        const auto decoded = session::ai::AiRequest::decode(test::json(request));
        // A text from decoding means that the request had the wrong shape, "refused" that it was
        // well formed but not allowed.
        if (!decoded) return decoded.error();
        return decoded->address().value_or("refused");
    };
    const std::string long_text(513, 'x');
    // In the first case the parameters come out in order of name, null is left out, true becomes
    // 1, and é becomes the two bytes of its UTF-8 form, %C3%A9. A list or a text of 513 characters
    // as a value refuses the whole request instead of being dropped.
    const struct {
        std::string request;
        std::string expected;
    } cases[] = {
        {"{'method':'GET','path':'/ai/operations','params':{'b':2,'a':'x y/é','c':null,'d':true}}",
         "/ai/operations?a=x%20y%2F%C3%A9&b=2&d=1"},
        {"{'method':'GET','path':'/ai/operations','params':{'c':null}}", "/ai/operations"},
        {"{'method':'GET','path':'/ai/operations','params':{'c':[]}}", "refused"},
        {"{'method':'GET','path':'/ai/operations','params':{'c':'" + long_text + "'}}", "refused"},
        {"{'method':'GET','path':'/ai/operations/" + B + "','params':null}", "/ai/operations/" + B},
        {"{'method':'POST','path':'/ai/operations/" + B + "'}", "refused"},
        {"{'method':'DELETE','path':'/ai/operations/" + A + "/history'}", "/ai/operations/" + A + "/history"},
        {"{'method':'POST','path':'/ai/operations/" + A + "/history'}", "refused"},
        {"{'method':'get','path':'/ai/operations'}", "refused"},
        {"{'method':'GET','path':'/ai/operations/'}", "refused"},
        {"{'method':'GET','path':'/ai/operations?x=1'}", "refused"},
        {"{'method':'GET','path':'/ai/../profile'}", "refused"},
        {"{'method':'GET','path':'/ai/operations','params':5}", "invalid type: integer `5`, expected a map"},
    };
    for (const auto& [request, expected] : cases) EXPECT_EQ(address(request), expected) << request.substr(0, 100);

    // Statistics have a path of their own, and the caller supplies just the filters. The '&' in
    // 'x&' is escaped to %26, so a value can't start another parameter, and an empty 'to' is still
    // sent.
    const auto statistics = [](const std::string& query) {
        return test::must(session::ai::AiStatisticsQuery::decode(test::json(query))).address().value_or("refused");
    };
    EXPECT_EQ(statistics("{'from':'x&','to':'','status':'a b','type':'c','page':3}"),
              "/ai/statistics?scope=personal&page=3&from=x%26&to=&status=a%20b&type=c");
    EXPECT_EQ(statistics("{'from':'" + std::string(129, 'x') + "','to':'','page':0}"), "refused");
}

}  // namespace
