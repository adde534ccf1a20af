/*
 * Drives the commands of a downloaded program against a local database and checks what a learner
 * sees and what waits in the outbox. The fixture stores one program as a JSON snapshot. A test
 * shapes it with know(), sends an action through act() and reads the program again: read() lays
 * queued actions over the snapshot, and answer() gives them a receipt as the server would. An
 * action carries the workRevision of the read it was built on, so actions have to be built and
 * sent in order.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "../editor.h"

using testing::HasSubstr;

namespace {

constexpr const char* conflict = "Локальные данные изменились. Откройте материал снова.";
constexpr const char* missing = "Материал недоступен на этом устройстве.";
constexpr const char* refreshing = "Обновляем материалы программы.";

const std::string program_id = test::id("PR1");
const std::string deck_id = test::id("DK1");
const std::string card_id = test::id("CD1");
const std::string note_id = test::id("TM4");

// A learner with one downloaded program: a module "M" with a diagnostic, a card and a note that the AI looks at.
struct Learner : test::Editor {
    Learner() {
        who = account();
        who.account->lease = test::json("{'payload':'p','signature':'s'}");
        scope = test::must(library::ensure_workspace(connection(), who.user_id, who.workspace_id));
        edit(deck(deck_id));
        edit(card(card_id, deck_id, 0));
        // The two edits leave rows in the outbox. With an applied receipt they no longer wait for
        // the server, so the tests begin with nothing pending.
        run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\"}'");
        run("INSERT INTO local_deck_downloads(scope,deck_id,title,state,root_kind,checksum,verified_cursor,"
            "thumbnails_complete) VALUES (?,?,'Программа','ready','program','c1','g1:1',1)",
            scope, program_id);
        run("INSERT INTO local_program_materials VALUES (?,?,?)", scope, program_id, document().dump());
        run("INSERT INTO local_download_members VALUES (?1,?2,'deck',?3,'{\"programDeck\":1}'),"
            "(?1,?2,'card',?4,'{}')",
            scope, program_id, deck_id, card_id);
    }

    // The route of a cycle that has not started: started_at is null and the next step is the
    // diagnostic of module M. Views are compared with this value as a whole, so a change here
    // changes what those tests expect.
    static Json route(const std::string& cycle) {
        return test::json("{'program':{'id':'" + program_id + "'},'cycle':{'id':'" + cycle +
                          "','notes_phase':'locked','started_at':null},'cycles':[{'id':'" + cycle +
                          "','started_at':null}],'steps':[{'id':'M','kind':'module','module_version':1,"
                          "'steps':[{'kind':'module_diagnostic','status':'available'}]}],"
                          "'primary_action':{'kind':'start_module_diagnostic','target':{'module_id':'M'}},"
                          "'final_assessment':{'test_status':null,'ai':{'included':false}}}");
    }
    // The snapshot has no route at the top level, so no cycle is open. Cycle C exists only under
    // preparedCycle, with its route and the diagnostic T, checksum t1. That lets start_cycle and
    // start_diagnostic take effect before the server has answered; the ids in their payloads must
    // match these.
    static Json document() {
        Json result = test::json("{'study':null,'tests':[],'review':null,'notesStudy':null,"
                                 "'reviewQueue':{'entries':[],'versions':{'algorithm':1,'parameters':1}},"
                                 "'preparedCycle':{'version':1,'previous':null,'diagnostics':[{'moduleId':'M',"
                                 "'moduleVersion':1,'test':{'id':'T','checksum':'t1','revision':1,'data':{"
                                 "'kind':'diagnostic','snapshot':{}}}}]},'bindings':{'notesDeckId':null,'modules':["
                                 "{'id':'M','deckId':'" +
                                 deck_id + "'}]}}");
        Json next = result["preparedCycle"];
        next.set("route", route("C"));
        result.set("preparedCycle", next);
        return result;
    }
    // The server's state, as a download or an answer brings it.
    void know(const std::string& member, const Json& value) {
        // The member is the rest of a JSON path, so "reviewQueue.entries" reaches a nested value.
        // The inner json() keeps the value JSON; without it json_set would store a plain string.
        // There is no WHERE, which is enough while the fixture holds one program.
        run("UPDATE local_program_materials SET snapshot=json_set(snapshot,?,json(?))", "$." + member, value.dump());
    }

    // Success and failure share one return type: the answer itself, or the error's message as JSON
    // text. So a test can compare with pending, or take text() and compare it with a message.
    Json ask(Json request) {
        request.set("id", program_id);
        auto answer = run_command({{"type", "program"}, {"request", std::move(request)}});
        return answer ? std::move(*answer) : Json(answer.error().presentation().message);
    }
    Json read() { return ask({{"type", "read"}}); }
    Json commit(Json change, const std::string& operation = library::new_operation_id()) {
        return ask({{"type", "commit"}, {"operation", operation}, {"change", std::move(change)}});
    }
    // An action on the program as it is shown now.
    Json action(const std::string& name, const std::string& payload = "{}", const std::string& results = "{}") {
        Json change = test::json(results);
        Json sent = test::json(payload);
        // The program is read first because the change must name the workRevision it was made on.
        // A change kept back while another one is committed is out of date and is refused.
        const Json now = read();
        sent.set("programParticipationId", program_id);
        // A payload may bring its own cycleId, which is how an old cycle is tried. Where no route
        // is known yet, the id sent is null.
        if (!sent.contains("cycleId")) sent.set("cycleId", now["route"]["cycle"]["id"]);
        change.set("action", name);
        change.set("payload", std::move(sent));
        change.set("workRevision", now["workRevision"]);
        return change;
    }
    Json act(const std::string& name, const std::string& payload = "{}", const std::string& results = "{}") {
        return commit(action(name, payload, results));
    }
    void answer(const Json& receipt) {
        run("UPDATE local_outbox SET sync_receipt=? WHERE entity_kind='program_learning' AND sync_receipt IS NULL",
            receipt.dump());
    }
    void in_study() {
        // Run R stands at item I, which belongs to the card. The notes_ai section holds a second
        // item for the same card, and aiSteps keeps operation op with the text '?' under that
        // item's id; a saved AI answer later names op and replaces the text.
        know("route", route("C"));
        know("study", test::json("{'id':'R','status':'active','progress_item_id':'I','sections':["
                                 "{'kind':'learning','items':[{'id':'I','card_id':'" +
                                 card_id +
                                 "'}]},"
                                 "{'kind':'notes_ai','items':[{'id':'" +
                                 note_id + "','card_id':'" + card_id + "','completed_at':'2026'}]}],'aiSteps':{'" +
                                 note_id + "':{'operation_id':'op','text':'?'}}}"));
    }
};

const Json pending = test::json("{'status':'pending'}");

}  // namespace

TEST(Program, IsThereWhileItsDownloadCanBeUsed) {
    Learner learner;
    struct Case {
        const char* state;
        int thumbnails;
        const char* restored;
        const char* message;
    };
    // An empty message means the read succeeded, as an object has no text. A ready download needs
    // its thumbnails too. A queued one is readable only with an entry in localRestoreDeckIds, and
    // quota passes with one, while checking and stale are refused despite it.
    const Case cases[] = {
        {"ready", 1, "[]", ""},          {"ready", 0, "[]", refreshing},    {"checking", 1, "['D']", refreshing},
        {"queued", 1, "[]", refreshing}, {"queued", 1, "['D']", ""},        {"failed", 1, "[]", missing},
        {"quota", 1, "['D']", ""},       {"no_space", 0, "['D']", missing}, {"stale", 1, "['D']", missing},
    };
    for (const auto& [state, thumbnails, restored, message] : cases) {
        learner.run("UPDATE local_deck_downloads SET state=?,thumbnails_complete=?", state, thumbnails);
        learner.know("localRestoreDeckIds", test::json(restored));
        EXPECT_EQ(learner.read().text(), message) << state << thumbnails << restored;
    }
    learner.run("UPDATE local_deck_downloads SET state='ready',thumbnails_complete=1");
    learner.run("INSERT INTO local_download_access(scope,deck_id) VALUES (?,?)", learner.scope, program_id);
    EXPECT_EQ(learner.read().text(), missing);
}

TEST(Program, BeginsWithoutNetworkAndGoesOnWithWhatTheServerSays) {
    Learner learner;
    const std::string operation = library::new_operation_id();
    const Json start = learner.action("start_cycle", "{'preparedCycleId':'C'}");
    EXPECT_EQ(learner.commit(start, operation), pending);

    Json view = learner.read();
    // The prepared route has started_at null, so this time was filled in on the device while the
    // action waits. It is 1750000000 seconds after the start of 1970.
    EXPECT_EQ(view["route"]["cycle"]["started_at"].text(), "2025-06-15T15:06:40.000Z");
    EXPECT_EQ(view["pending"], Json(1));
    EXPECT_EQ(view["utc"], Json(learner.now));
    EXPECT_EQ(view["unavailableDeckIds"], Json::array());

    // Sent twice it is the same action; another one with its id, or on the program as it was before, is refused.
    const std::int64_t revision = learner.revision();
    EXPECT_EQ(learner.commit(start, operation), test::json("{'code':null,'status':'pending'}"));
    EXPECT_EQ(learner.commit(learner.action("start_study"), operation).text(), conflict);
    EXPECT_EQ(learner.commit(start).text(), conflict);
    EXPECT_EQ(learner.revision(), revision);

    // Session T and checksum t1 match the prepared diagnostic, so the test can be opened without
    // the server: it joins tests, and the route's next step turns from start to resume.
    EXPECT_EQ(learner.act("start_diagnostic",
                          "{'moduleId':'M','moduleVersion':1,'preparedDiagnostic':{'sessionId':'T','checksum':'t1'}}"),
              pending);
    view = learner.read();
    EXPECT_EQ(view["tests"].items()->size(), 1U);
    EXPECT_EQ(view["route"]["primary_action"]["kind"].text(), "resume_module_diagnostic");
    EXPECT_EQ((*view["route"]["steps"].items())[0]["diagnostic_session_id"].text(), "T");
    // The one dependency is that of the diagnostic on start_cycle, without which there is no cycle
    // to take it in.
    EXPECT_EQ(learner.integer("SELECT count(*) FROM local_outbox_dependencies d JOIN local_outbox o"
                              " ON o.sequence=d.depends_on WHERE o.entity_kind='program_learning'"),
              1);

    Json program = Learner::document();
    program.set("route", Learner::route("C"));
    // Both waiting actions get this receipt. Its route has started_at null, unlike the one worked
    // out on the device, so the comparison below shows that the server's version has taken its
    // place.
    learner.answer({{"status", "applied"}, {"program", program}});
    view = learner.read();
    EXPECT_EQ(view["pending"], Json(0));
    EXPECT_EQ(view["workRevision"], Json(0));
    EXPECT_EQ(view["route"], Learner::route("C"));
    EXPECT_NE(view["aiBaseline"]["sequence"], Json(0));

    // Newer material from the server counts for more than answers about the older one.
    learner.run("UPDATE local_deck_downloads SET checksum='c2'");
    // The stored snapshot has no route at the top level; null therefore shows that the receipt's
    // program is no longer used.
    EXPECT_EQ(learner.read()["route"], Json());

    // What only the server can open mustn't be asked for twice, even if the next cycle becomes known meanwhile.
    EXPECT_EQ(learner.act("start_cycle"), pending);
    EXPECT_EQ(learner.read()["pendingCycle"], Json(true));
    learner.answer({{"status", "applied"}, {"program", program}});
    EXPECT_EQ(learner.read()["pendingCycle"], Json());
}

TEST(Program, StopsAtTheFirstActionThatNoLongerFits) {
    Learner learner;
    learner.in_study();
    const std::string result = "{'study':{'id':'R','module_id':'M','progress_item_id':'J'}}";
    const std::string payload = "{'runId':'R','itemId':'I','moduleId':'M','moduleVersion':1,'at':'2026-01-02'}";
    EXPECT_EQ(learner.act("complete_study", payload, result), pending);
    EXPECT_EQ(learner.read()["learnedCards"], (Json{{card_id, "2026-01-02"}}));

    Json changed = Learner::route("C");
    // The queued action was made for version 1 of module M. With version 2 it no longer fits, so
    // it is left out of the view and no further action is accepted on top of it.
    changed.set("steps", test::json("[{'id':'M','module_version':2}]"));
    learner.know("route", changed);
    EXPECT_EQ(learner.read()["problem"].text(), "program_module_updated");
    EXPECT_EQ(learner.read()["study"]["progress_item_id"].text(), "I");
    EXPECT_EQ(learner.act("start_study").text(), conflict);

    learner.run("UPDATE local_outbox SET last_sync_problem='limit_reached' WHERE entity_kind='program_learning'");
    // A problem noted on the row takes the place of the one found by comparing versions. The
    // action still counts as pending until the conflict receipt below, which leaves a problem to
    // show.
    EXPECT_EQ(learner.read()["problem"].text(), "limit_reached");
    EXPECT_EQ(learner.read()["pending"], Json(1));
    learner.answer(test::json("{'status':'conflict','code':'program_cycle_changed'}"));
    EXPECT_EQ(learner.read()["problem"].text(), "program_cycle_changed");
    EXPECT_EQ(learner.read()["pending"], Json(0));

    // Given up, it is told until the learner goes on.
    learner.run("UPDATE local_outbox SET sync_retired=1 WHERE entity_kind='program_learning'");
    // Retiring the row moves its code from problem, which blocks new actions, to refused, which
    // doesn't.
    EXPECT_EQ(learner.read()["problem"], Json());
    EXPECT_EQ(learner.read()["refused"].text(), "program_cycle_changed");
    EXPECT_EQ(learner.act("start_study"), pending);
    EXPECT_EQ(learner.read()["refused"], Json());
    // Refused as well, that is no going on.
    learner.answer(test::json("{'status':'conflict','code':'program_cycle_changed'}"));
    EXPECT_EQ(learner.read()["refused"].text(), "program_cycle_changed");
}

TEST(Program, RefusesWhatTheLearnerCanNotDoNow) {
    Learner learner;
    learner.in_study();
    // The payloads below are measured against this state: notes run S at revision 3, and two
    // tests, of which U has neither a revision nor a snapshot.
    learner.know("notesStudy", test::json("{'routeId':'N','deckId':'D','serverRevision':3,'state':{'id':'S'}}"));
    learner.know("tests", test::json("[{'id':'T','revision':1,'data':{'snapshot':{}}},{'id':'U','data':{}}]"));
    const std::string study = "'runId':'R','moduleId':'M','moduleVersion':1";
    struct Case {
        std::string action, payload, results;
    };
    // Some cases don't match the state: cycle old where C is open, item J where the run stands at
    // I, testRevision 2 where T has 1, a recommendation for I, which isn't in notes_ai. Others
    // bring results that don't belong to their action, such as a review with start_study, or name
    // a session X that the snapshot doesn't offer.
    const Case refused[] = {
        {"start_study", "{'cycleId':'old'}", "{}"},
        {"start_study", "{'moduleId':'M'}", "{}"},
        {"start_study", "{'preparedCycleId':'C'}", "{}"},
        {"repeat_cycle", "{'preparedCycleId':'C'}", "{}"},
        {"start_diagnostic", "{'moduleId':'M','moduleVersion':1,'preparedDiagnostic':{'sessionId':'X'}}", "{}"},
        {"start_final", "{'preparedFinal':{'sessionId':'X'}}", "{}"},
        {"complete_study", "{'itemId':'J'," + study + "}", "{'study':{'id':'R','module_id':'M'}}"},
        {"start_study", "{}", "{'study':{'id':'R'}}"},
        {"start_study", "{}", "{'review':{'id':'V'}}"},
        {"start_study", "{}", "{'projection':{'route':{'cycle':{'id':'other'}}}}"},
        {"start_study", "{'preparedStudy':{'runId':'Z'}}",
         "{'projection':{'route':{'cycle':{'id':'C'}},'startedStudy':{'id':'Z'}}}"},
        {"test_action", "{'sessionId':'T','testRevision':2}", "{'test':{'id':'T'}}"},
        {"test_action", "{'sessionId':'U'}", "{'test':{'id':'U'}}"},
        {"notes_study", "{'routeId':'N','deckId':'D','runId':'S2','studyRevision':3,'studyAction':'create'}",
         "{'notesStudy':{'id':'S2','route':{'id':'N'}}}"},
        {"recommendation", "{'runId':'R','itemId':'I','cardId':'" + card_id + "'}", "{}"},
    };
    for (const auto& [action, payload, results] : refused) {
        // act() reads the program just before it commits, so the workRevision is right and the
        // refusal comes from the content.
        EXPECT_EQ(learner.act(action, payload, results).text(), conflict) << action << payload << results;
    }
    EXPECT_THAT(std::string(learner.act("Start_study").text()), HasSubstr("Некорректное действие"));
    EXPECT_EQ(learner.integer("SELECT count(*) FROM local_outbox WHERE entity_kind='program_learning'"), 0);

    EXPECT_EQ(learner.act("test_action", "{'sessionId':'T','testRevision':1}", "{'test':{'id':'T'}}"), pending);
    EXPECT_EQ(learner.act("notes_study",
                          "{'routeId':'N','deckId':'D','runId':'S','studyRevision':3,'studyAction':'answer'}",
                          "{'notesStudy':{'id':'S','route':{'id':'N'},'step':2}}"),
              pending);
    const Json view = learner.read();
    EXPECT_EQ(view["localTests"]["T"]["id"].text(), "T");
    EXPECT_EQ(view["notesStudy"]["state"]["step"], Json(2));
}

TEST(Program, RatesACheckpointAndSeesAnswersFromTheOrdinaryQueue) {
    Learner learner;
    learner.in_study();
    learner.know("reviewCandidates", test::json("[{'id':'Q1','history':[]},{'id':'Q2','history':[]}]"));
    learner.know("review",
                 test::json("{'id':'V','status':'in_progress','completed_count':0,'items':["
                            "{'id':'1','recall_id':'Q1','recall_revision':'r','state_version':1,'deck_id':'D'},"
                            "{'id':'2','recall_id':'Q2','recall_revision':'r','state_version':1,'deck_id':'D'}],"
                            "'transition':{'review_offer':{'remaining_count':2}}}"));
    // An answer given in the ordinary review, not through the program. Its local receipt raises Q1
    // to version 2, past the state_version 1 of the checkpoint's item, and the server has not
    // answered it yet.
    learner.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
                "payload,receipt) VALUES (?,'answer','review_event','Q1','rate',1,'h',"
                "'{\"recallRevision\":\"r\",\"actionUtc\":100}',"
                "'{\"reviewState\":{\"version\":2,\"dueAt\":\"2026-01-01T00:00:00Z\"}}')",
                learner.scope);
    const std::int64_t answered = learner.integer("SELECT max(sequence) FROM local_outbox");

    Json review = learner.read()["review"];
    // Item 1 counts as answered through that row, so item 2 is current and the remaining count
    // falls from 2 to 1, though the stored review still says 0 completed.
    EXPECT_EQ(review["current_item"]["id"].text(), "2");
    EXPECT_EQ(review["transition"]["review_offer"]["remaining_count"], Json(1));

    const std::string rating = "{'checkpointId':'V','itemId':'2','recallId':'Q2','stateVersion':1,'deckId':'D',"
                               "'recallRevision':'r','rating':'good'}";
    // Takes the account away but keeps it, since a rating without one is refused. It has to be put
    // back before the lease is read below.
    const auto account = std::exchange(learner.who.account, std::nullopt);
    EXPECT_THAT(std::string(learner.act("rate_checkpoint", rating, "{'review':{'id':'V'}}").text()),
                HasSubstr("Нет разрешения"));
    learner.who.account = account;
    EXPECT_EQ(learner.act("rate_checkpoint", rating, "{'review':{'id':'V'}}"), pending);
    const Json sent = learner.queued(program_id);
    EXPECT_EQ(sent["deviceSequence"], Json(learner.integer("SELECT max(sequence) FROM local_outbox")));
    EXPECT_EQ(sent["lease"], learner.who.account->lease);
    // The rating depends on the ordinary answer, which ties the two in the order they were given.
    EXPECT_EQ(learner.integer("SELECT depends_on FROM local_outbox_dependencies ORDER BY sequence DESC"), answered);

    const Json context = learner.ask({{"type", "review_context"}});
    const Json::Array& items = *context["items"].items();
    // Both kinds of row appear in the context: the ordinary answer under Q1 by its operation id,
    // the checkpoint rating under Q2.
    EXPECT_EQ((*items[0]["actions"].items())[0]["id"].text(), "answer");
    EXPECT_EQ((*items[1]["actions"].items())[0]["rating"].text(), "good");
}

TEST(Program, LeadsOnFromAReviewThatWasBegun) {
    Learner learner;
    Json route = Learner::route("C");
    // The route asks to resume checkpoint V, but the snapshot's review is null, so moving on is
    // refused until V is known with a continuation that leads to module M.
    route.set("primary_action", test::json("{'kind':'resume_required_review','target':{'checkpoint_id':'V'}}"));
    learner.know("route", route);
    learner.know("preparedLearning", Learner::document()["preparedCycle"]);
    const std::string open = "{'decision':'continue','moduleId':'M','moduleVersion':1,"
                             "'preparedDiagnostic':{'sessionId':'T','checksum':'t1'}}";
    EXPECT_EQ(learner.act("resolve_transition", open).text(), conflict);
    learner.know("review", test::json("{'id':'V','continuation':{'target':{'module_id':'M'}}}"));
    EXPECT_EQ(learner.act("resolve_transition", open), pending);
    EXPECT_EQ((*learner.read()["route"]["steps"].items())[0]["diagnostic_session_id"].text(), "T");
}

TEST(Program, KeepsWhatTheAiAnswers) {
    Learner learner;
    learner.in_study();
    // The note was just written: the AI must see it as it is now.
    Json note = Learner::card(card_id, deck_id, 1, "Новый конспект");
    learner.edit(note);
    // Marks the write, the newest row, as made within the program. Its operation id is then
    // expected in aiCardWrites, so the request names the very write whose text the AI has to see.
    learner.run("UPDATE local_outbox SET payload=json_set(payload,'$.programParticipationId',?) WHERE sequence="
                "(SELECT max(sequence) FROM local_outbox)",
                program_id);
    const std::string write = learner.text("SELECT operation_id FROM local_outbox ORDER BY sequence DESC");
    const std::string request = "{'runId':'R','itemId':'" + note_id + "','cardId':'" + card_id + "'}";
    learner.run("UPDATE local_cards SET bundle=json_set(bundle,'$.contentVersion',4)");
    EXPECT_EQ(learner.act("recommendation", request), pending);
    EXPECT_EQ(learner.queued(program_id)["aiCardWrites"], (Json{{card_id, write}}));
    EXPECT_EQ(learner.queued(program_id)["contentVersion"], Json(4));
    EXPECT_EQ(learner.act("recommendation", request).text(), conflict);
    EXPECT_EQ(learner.read()["pendingRecommendations"], (Json{{note_id, true}}));

    // The answer may come while the program is being downloaded anew.
    learner.run("UPDATE local_deck_downloads SET state='checking'");
    // The assessment names operation op, the one in the study's aiSteps. For cycle C it is saved;
    // with cycleId old it isn't, and the result is false, not an error.
    Json answer =
        test::json("{'cycleId':'C','cardId':'" + card_id + "','assessment':{'operation_id':'op','text':'!'}}");
    EXPECT_EQ(learner.ask({{"type", "save_recommendation"}, {"recommendation", answer}}), Json(true));
    answer.set("cycleId", "old");
    EXPECT_EQ(learner.ask({{"type", "save_recommendation"}, {"recommendation", answer}}), Json(false));
    // Reading is refused while the state is checking, so the download is made ready again first.
    learner.run("UPDATE local_deck_downloads SET state='ready'");
    EXPECT_EQ(learner.read()["study"]["aiSteps"][note_id]["text"].text(), "!");
}

TEST(Program, KeepsTheFinalResultThatTheAiGave) {
    Learner learner;
    learner.in_study();
    learner.know("tests", test::json("[{'id':'T','data':{'kind':'program_final'}}]"));
    // Stored as 1.0 and sent back as 1: the comparison with previous has to treat the two as
    // equal, or a result would be rejected for the way its number is written.
    learner.know("route.final_assessment.score", Json(1.0));
    const Json view = learner.read();
    Json route = view["route"];
    route.set("final_assessment", test::json("{'test_status':'completed'}"));
    Json previous = view["route"]["final_assessment"];
    previous.set("score", 1);  // as the page writes it
    // baseline and previous say what the result was worked out from. After the first save the
    // route holds the completed state, so previous no longer matches and the same request returns
    // false.
    const Json request{{"type", "save_final_state"},
                       {"baseline", view["aiBaseline"]},
                       {"previous", previous},
                       {"result", Json{{"route", route}, {"sessionId", "T"}}}};
    EXPECT_EQ(learner.ask(request), Json(true));
    EXPECT_EQ(learner.read()["route"], route);
    EXPECT_EQ(learner.ask(request), Json(false));
}

TEST(Program, ComesWithItsMaterialsAndStatistics) {
    Learner learner;
    learner.in_study();
    const auto materials = [&] {
        return test::must(learner.run_command(
            {{"type", "downloads"}, {"request", Json{{"type", "program_materials"}, {"id", program_id}}}}));
    };
    Json found = materials();
    EXPECT_EQ(found["cards"].items()->size(), 1U);
    EXPECT_EQ(found["decks"].items()->size(), 1U);
    EXPECT_EQ(found["learningDecks"], Json::array({deck_id}));

    const auto statistics = [&] {
        return test::must(learner.run_command({{"type", "learning"}, {"request", Json{{"type", "statistics"}}}}));
    };
    learner.run("INSERT INTO local_program_deck_learning VALUES (?,?,?,1,1,1,1,1)", learner.scope, program_id, deck_id);
    EXPECT_EQ(statistics()["libraryDecks"], Json(1));

    // The deck excluded next is named here too, but the exclusion wins: it is listed as online
    // only, its card is gone, and just the other one is being restored.
    learner.know("localRestoreDeckIds", Json::array({deck_id, "other"}));
    learner.run("INSERT INTO local_offline_exclusions(scope,deck_id) VALUES (?,?)", learner.scope, deck_id);
    found = materials();
    EXPECT_EQ(found["cards"], Json::array());
    EXPECT_EQ(found["onlineOnlyDeckIds"], Json::array({deck_id}));
    EXPECT_EQ(found["restoringDeckIds"], Json::array({"other"}));
    EXPECT_EQ(learner.read()["unavailableDeckIds"], Json::array({deck_id}));

    const Json counted = statistics();
    const Json& program = counted["programs"].items()->front();
    EXPECT_EQ(program["cycles"], Learner::route("C")["cycles"]);
    EXPECT_EQ((*program["decks"].items())[0]["tags"], Json::array({"общий тег"}));
}

TEST(Program, HasAReviewQueueOfItsOwn) {
    Learner learner;
    learner.in_study();
    // Revision 7 is also the editorRevision of the review state below, so that state fits this
    // version of the card and its recall item Q1.
    learner.run("UPDATE local_cards SET canonical_editor_revision=7,"
                "bundle=json_set(bundle,'$.recallItems',json('[{\"id\":\"Q1\",\"prompt\":\"?\",\"answer\":\"!\"}]'))");
    learner.know("reviewQueue.entries",
                 test::json("[{'kind':'review_state','id':'Q1','data':{'cardId':'" + card_id + "','sourceDeckId':'" +
                            deck_id +
                            "','editorRevision':7,'recallRevision':'r','state':{'version':1}}},"
                            "{'kind':'review_event','id':'E','data':{'recallItemId':'Q1','rating':'good'}}]"));
    const Json query = test::json("{'programParticipationId':'" + program_id +
                                  "','deckId':null,'routeId':null,"
                                  "'cardId':null,'includeAll':false}");
    const auto queue = [&] {
        return test::must(learner.run_command(
            {{"type", "review"}, {"request", Json{{"type", "queue"}, {"query", query}, {"remember", false}}}}));
    };
    const Json answer = queue();
    // Stops the test on a wrong size, because front() below needs an item to be there.
    ASSERT_EQ(answer["items"].items()->size(), 1U) << answer.dump();
    const Json& item = answer["items"].items()->front();
    EXPECT_EQ(item["prompt"].text(), "?");
    EXPECT_EQ(item["programQueueCycleId"].text(), "C");
    EXPECT_EQ(item["history"].items()->size(), 1U);
}
