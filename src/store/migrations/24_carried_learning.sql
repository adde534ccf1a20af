-- Earlier versions gave up what was learned before the account on a route that the server didn't know. It is tried
-- again: runs and tests are queued anew, a card counts as opened on the default route of its own deck, and its ratings
-- follow.
DELETE FROM local_outbox
WHERE action='import' AND entity_kind IN ('study_run','test_session') AND sync_retired=0
    AND json_extract(sync_receipt,'$.code') IN ('local_learning_mapping_missing','missing');

UPDATE local_outbox
SET sync_receipt=NULL, entity_id=made.card, payload=json_set(payload,'$.deckId',made.deck,'$.routeId',made.deck,
    '$.routeItemId',made.card,'$._defaultRouteFrom',made.sequence)
FROM (SELECT o.scope, c.id card, c.deck_id deck, min(o.sequence) sequence FROM local_outbox o
    JOIN local_cards c ON c.scope=o.scope AND c.id=o.entity_id
    WHERE o.entity_kind='card' AND o.action='create' AND o.sync_retired=0 GROUP BY o.scope, c.id) made
WHERE local_outbox.action='import' AND local_outbox.entity_kind='study_open' AND local_outbox.sync_retired=0
    AND json_extract(local_outbox.sync_receipt,'$.code')='local_learning_mapping_missing'
    AND made.scope=local_outbox.scope AND made.card=json_extract(local_outbox.payload,'$.cardId');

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
