#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/decode.h"
#include "base/json.h"
#include "library/downloads/command.h"
#include "library/edit_rules.h"
#include "library/learning.h"
#include "library/program/command.h"
#include "library/review.h"
#include "library/search.h"
#include "library/sync/command.h"
#include "library/thumbnails.h"
#include "library/unsaved_work.h"

namespace library {

// What a `local_library` call of the interface asks for. Decoding checks form and types; whoever serves the command
// checks the meaning.
struct Command {
    struct Downloads {
        downloads::Command request;
    };
    struct Program {
        program::Command request;
    };
    struct Sync {
        sync::Command request;
    };
    struct Learning {
        learning::Command request;
    };
    struct Review {
        review::Command request;
    };
    struct Thumbnails {
        thumbnails::Command request;
    };
    struct Snapshot {};
    struct Overview {};
    struct Version {};  // of what a snapshot would hold
    struct ExcludeInstallerDeck {
        std::string id;
    };
    struct Card {
        std::string id;
    };
    using MergeCard = UnsavedWork;
    using Search = SearchRequest;
    struct RebuildSearch {};
    // A draft belongs to the card being edited, or to the deck in which a card is being created.
    struct SaveDraft {
        std::string id;
        bool creating = false;
        Json document;
    };
    struct ReadDraft {
        std::string id;
        bool creating = false;
    };
    struct DiscardDraft {
        std::string id;
        bool creating = false;
    };
    struct Mutate {
        std::string operation;
        Edit edit;
    };

    std::variant<Sync, Downloads, Learning, Program, Review, Thumbnails, Snapshot, Overview, Version,
                 ExcludeInstallerDeck, Card, MergeCard, Search, RebuildSearch, SaveDraft, ReadDraft, DiscardDraft,
                 Mutate>
        request;

    static decode::Result<Command> decode(const Json& value);

    // Whether it reads all that was learned in years, and writes nothing.
    bool reads_for_long() const;

    // Whether the library used without an account serves it.
    bool allowed_on_installation() const;

    // The line this command leaves in the diagnostics log, if it is worth one.
    struct Diagnostic {
        std::string_view label;
        Json details;
        bool record_success = false;  // else only failures are recorded
    };
    std::optional<Diagnostic> diagnostic() const;
};

}  // namespace library
