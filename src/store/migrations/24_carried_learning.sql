-- Earlier versions gave up what was learned before the account on a route that the server didn't know. It is tried
-- again: runs and tests are queued anew, a card counts as opened on the default route of its own deck, and its ratings
-- follow.
DELETE FROM local_outbox
WHERE action='import' AND entity_kind IN ('study_run','test_session') AND sync_retired=0
    AND json_extract(sync_receipt,'$.code') IN ('local_learning_mapping_missing','missing');

-- The plus makes SQLite look up the card of each opening, not all openings for each card.
UPDATE local_outbox AS opening
SET sync_receipt=NULL, entity_id=c.id, payload=json_set(opening.payload,'$.deckId',c.deck_id,'$.routeId',c.deck_id,
    '$.routeItemId',c.id,'$._defaultRouteFrom',made.sequence)
FROM local_cards c JOIN local_outbox made ON made.sequence=(SELECT min(o.sequence) FROM local_outbox o
    WHERE o.scope=c.scope AND o.entity_kind='card' AND o.entity_id=c.id AND o.action='create' AND o.sync_retired=0)
WHERE opening.action='import' AND opening.entity_kind='study_open' AND opening.sync_retired=0
    AND json_extract(opening.sync_receipt,'$.code')='local_learning_mapping_missing'
    AND c.scope=+opening.scope AND c.id=json_extract(opening.payload,'$.cardId');

UPDATE local_outbox SET sync_receipt=NULL
WHERE action='import' AND entity_kind='review_event' AND sync_retired=0
    AND json_extract(sync_receipt,'$.code')='local_learning_mapping_missing' AND json_type(payload,'$._question')='object';

-- Each waits for what the server has to know first, should that still be on its way.
INSERT OR IGNORE INTO local_outbox_dependencies
SELECT sequence, json_extract(payload,'$._defaultRouteFrom') FROM local_outbox
WHERE action='import' AND entity_kind='study_open' AND sync_retired=0 AND sync_receipt IS NULL;

INSERT OR IGNORE INTO local_outbox_dependencies
SELECT rating.sequence, opening.sequence FROM local_outbox rating CROSS JOIN local_outbox opening
    ON opening.scope=rating.scope AND opening.entity_kind='study_open'
    AND opening.entity_id=json_extract(rating.payload,'$._question.cardId') AND opening.action='import'
WHERE rating.action='import' AND rating.entity_kind='review_event' AND rating.sync_retired=0
    AND rating.sync_receipt IS NULL;
