/*
 * Prepares three states of one card for the merge used by synchronisation and returns its
 * proposal. Questions in the opened and the written bundle first take over the names they bear in
 * the newer one, because the merge would otherwise see different questions. The database is only
 * read, for the mapping of client keys to server ids.
 */
#include "library/unsaved_work.h"

#include <map>
#include <string>
#include <vector>

#include "library/sync/card_merge.h"

namespace library {

namespace {

// The pointers lead into the owner itself, so changes through them change the bundle. They hold
// only as long as the array is neither resized nor replaced. A missing or different value gives an
// empty list.
std::vector<Json*> items_of(Json& owner, std::string_view key) {
    std::vector<Json*> items;
    if (!owner[key].is_array()) return items;
    for (Json& item : *owner.members()->find(key)->second.items()) items.push_back(&item);
    return items;
}

// With the options of its quizzes.
std::vector<Json*> questions_of(Json& bundle) {
    std::vector<Json*> questions = items_of(bundle, "recallItems");
    for (Json* quiz : items_of(bundle, "quizzes")) {
        questions.push_back(quiz);
        for (Json* option : items_of(*quiz, "items")) questions.push_back(option);
    }
    return questions;
}

// The server names new questions its own way. That is no change of them, and their review history hangs on its names.
Result<void> name_as_in_newer(sql::Connection& connection, std::int64_t scope, UnsavedWork& work) {
    struct Named {
        std::string client_key;
        std::string server_id;
    };
    TRY_LET(const auto named, connection.rows<Named>(
                                  "SELECT client_key,server_id FROM local_sync_id_mappings WHERE scope=? AND card_id=?",
                                  scope, work.newer["id"].text()));
    // The keys are views into `named` and `work.newer`, so both must stay unchanged while the map
    // is in use.
    std::map<std::string_view, const Json*> by_key;
    for (const Json* question : questions_of(work.newer)) {
        // A question is reachable by its own client key and by mapped ones: if k1 maps to s7, the
        // newer question s7 is found under k1.
        if (const std::string* key = (*question)["clientKey"].string()) by_key[*key] = question;
        for (const Named& name : named) {
            if (name.server_id == (*question)["id"].text()) by_key[name.client_key] = question;
        }
    }
    // Both bundles are renamed alike, so the new names don't look like an edit made between
    // opening and writing.
    for (Json* bundle : {&work.opened, &work.written}) {
        for (Json* question : questions_of(*bundle)) {
            const auto newer = by_key.find((*question)["clientKey"].text());
            // A question without a counterpart keeps its names.
            if (newer == by_key.end()) continue;
            for (const std::string_view key : {"id", "clientKey", "serverId"}) {
                // Erased first, so that a name the newer question lacks disappears here too.
                question->erase(key);
                if (const Json* name = newer->second->find(key)) question->set(key, *name);
            }
        }
    }
    return {};
}

}  // namespace

Result<Json> merge_unsaved_work(sql::Connection& connection, std::int64_t scope, UnsavedWork work) {
    TRY(name_as_in_newer(connection, scope, work));
    auto proposal = sync::card_merge::propose(work.opened, work.written, work.newer);
    if (!proposal) return std::unexpected(LibraryError::invalid("Неверная структура материала."));
    return Json{{"bundle", std::move(proposal->bundle)}, {"parts", std::move(proposal->parts)}};
}

}  // namespace library
