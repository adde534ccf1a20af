import { execFileSync } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Run } from './window'

const makeLibrary = `const { installation_id, context_id } = await sorvela.invoke('session_status')
  const change = { kind: 'folder', action: 'create', id: '01ARZ3NDEKTSV4RRF000000000', title: 'Языки', parentId: null }
  const command = { type: 'mutate', operation: crypto.randomUUID(), change }
  await sorvela.invoke('local_library', { identity: { installation_id, context_id }, command })
  return ''`

/** 500 decks with 10,000 cards, each with a document of some 2 KB and three questions. */
const cards = `
  WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i+1 FROM n WHERE i<499)
  INSERT INTO local_decks(scope,id,line_id,folder_id,title,description,kind,created_at)
  SELECT w.id, printf('01ARZ3NDEKTSV4RRD%09d',i), printf('01ARZ3NDEKTSV4RRM%09d',i),
    iif(i%3, '01ARZ3NDEKTSV4RRF000000000', NULL), 'Колода '||i, 'Слова и правила', 'deck', 1760000000+i
  FROM n, workspace w;
  WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i+1 FROM n WHERE i<9999)
  INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle,normalized_tags)
  SELECT w.id, printf('01ARZ3NDEKTSV4RRC%09d',i), printf('01ARZ3NDEKTSV4RRD%09d',i%500), 'key-'||i, 'Карточка '||i,
    1760000000+i, json_object(
      'document', json_object('card', json_object('orientation','landscape'), 'nodes', json_array(printf('%.2000c','x'))),
      'meta', json_object('tags', json_array('глаголы','урок '||(i%40))),
      'recallItems', (SELECT json_group_array(json_object('id', printf('01ARZ3NDEKTSV4RRR%09d',i*3+value),
        'prompt','Что значит слово?', 'answer','Ответ в одно предложение.')) FROM json_each('[0,1,2]')),
      'quizzes', json_array(1), 'assets', json_array()),
    json_array('глаголы','урок '||(i%40))
  FROM n, workspace w;
  -- Pictures that are still to be drawn would keep the application busy beside what is measured.
  INSERT OR IGNORE INTO local_thumbnails SELECT scope,'card',id,id,local_revision,printf('%064d',0),'image/png',1,360,242
  FROM local_cards;`

const question = '["Что значит слово?","Ответ в одно предложение.",{"kind":"card"}]'

/** Every card was opened, and its questions were rated 100,000 times in the last year. */
const ratings = `
  INSERT INTO local_learning_study_work
  SELECT scope, 'study-'||deck_id, deck_id, deck_id, 1, NULL, json_object(
    'route', json_object('id', deck_id, 'items', json_group_array(json_object('id',id,'cardId',id))),
    'items', json_group_array(json_object('routeItemId',id,'cardId',id,'openedAt','2025-01-01T00:00:00Z')))
  FROM local_cards WHERE id LIKE '01ARZ3NDEKTSV4RRC%' GROUP BY scope, deck_id;
  WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i+1 FROM n WHERE i<99999)
  INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,payload,receipt)
  SELECT w.id, 'rating-'||i, 'review_event', printf('01ARZ3NDEKTSV4RRR%09d',i*7919%30000), 'import', 1, '', json_object(
      'rating', json_extract('["again","hard","good","good","easy"]', '$['||(i%5)||']'),
      'recallRevision', '${createHash('sha256').update(question).digest('hex')}',
      'deckId', printf('01ARZ3NDEKTSV4RRD%09d',i*7919%30000/3%500), 'sessionId', printf('%036d',i/50),
      'actionUtc', unixepoch()-(100000-i)*315, 'timelineFromUtc', unixepoch()-(100000-i)*315,
      'algorithmVersion', 1, 'parametersVersion', 1, 'deviceId', printf('%032d',1), 'deviceSequence', i+1), '{}'
  FROM n, workspace w;`

/** The newest 300 cards, first in the list, have a diagram each. */
const diagrams = `UPDATE local_cards SET bundle=json_set(bundle, '$.document', json('${JSON.stringify({
  schemaVersion: 2,
  card: { orientation: 'landscape', width: 1340, height: 900, background: { fill: 'white', opacity: 'solid' } },
  grid: { columns: 66, rowHeight: 20, gap: 0 },
  nodes: [
    {
      ...{ id: 'diagram', type: 'diagram', x: 2, y: 2, w: 60, h: 40, z: 1 },
      content: { engine: 'mermaid', source: 'flowchart LR; Вопрос --> Ответ', description: '' },
      style: { align: 'center', scale: 'fit', theme: 'default' },
    },
  ],
  annotations: [],
  meta: {},
})}')) WHERE id>='01ARZ3NDEKTSV4RRC000009700';`

// Of a profile with an account, its library is the newer one.
const workspace = 'CREATE TEMP VIEW workspace AS SELECT max(id) id FROM local_workspaces;'

/**
 * The same of an account: every deck is kept here, and the server sent 100,000 answers with what followed from them, deck
 * by deck.
 */
const records = `
  CREATE TEMP VIEW deck AS SELECT d.scope,d.id FROM local_decks d JOIN workspace w ON w.id=d.scope;
  UPDATE local_cards SET canonical_editor_revision=1 WHERE scope=(SELECT id FROM workspace);
  INSERT INTO local_library_catalog SELECT scope, id, '{"type":"workspace"}', 1 FROM deck;
  INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete) SELECT scope, id, '', 'ready', 1 FROM deck;
  INSERT INTO local_download_members SELECT scope, deck_id, 'card', id, NULL FROM local_cards
  WHERE scope=(SELECT id FROM workspace);
  INSERT INTO local_learning_coverage SELECT scope, id, '', 1, 'Europe/Moscow', 1 FROM deck;
  INSERT INTO local_review_coverage SELECT scope, id, 1, 1, 1 FROM deck;
  CREATE TEMP VIEW record AS SELECT scope, deck_id, id,
    json_object('id', 'item-'||id, 'cardId', id, 'sortOrder', 0, 'titleOverride', NULL) item FROM local_cards
  WHERE scope=(SELECT id FROM workspace);
  INSERT INTO local_learning_server_records SELECT scope, deck_id, 'assessment_definition', deck_id, json_object('data',
    json_object('study', json_object('route', json_object('id', deck_id, 'items', json_group_array(json(item))))))
  FROM record GROUP BY deck_id;
  INSERT INTO local_learning_server_records SELECT scope, deck_id, 'route_item_progress', 'item-'||id, json_object(
    'data', json_object('openedAt','2025-12-20T00:00:00.000Z', 'routeId',deck_id, 'routeItemId','item-'||id),
    'id','item-'||id, 'kind','route_item_progress', 'revision',1)
  FROM record;
  WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i+1 FROM n WHERE i<29999)
  INSERT INTO local_learning_server_records SELECT w.id, printf('01ARZ3NDEKTSV4RRD%09d',i/3%500), 'review_state',
    printf('01ARZ3NDEKTSV4RRR%09d',i), json_object('data', json_object('cardId', printf('01ARZ3NDEKTSV4RRC%09d',i/3),
      'editorRevision',1, 'eligible',json('true'), 'recallRevision', printf('%064d',i),
      'sourceDeckId', printf('01ARZ3NDEKTSV4RRD%09d',i/3%500), 'state', json_object('difficulty',5.25,
        'dueAt', strftime('%Y-%m-%dT%H:%M:%S.000Z','now',(i%90-30)||' days'), 'elapsedDays',10, 'lapses',1,
        'lastReviewedAt', strftime('%Y-%m-%dT%H:%M:%S.000Z','now','-40 days'), 'reps',3, 'scheduledDays',30,
        'stability',30.5, 'state','review', 'version',3)),
      'id', printf('01ARZ3NDEKTSV4RRR%09d',i), 'kind','review_state', 'revision',1)
  FROM n, workspace w ORDER BY i/3%500, i;
  WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i+1 FROM n WHERE i<99999)
  INSERT INTO local_learning_server_records SELECT w.id, printf('01ARZ3NDEKTSV4RRD%09d',i*7919%30000/3%500),
    'review_event', printf('01ARZ3NDEKTSV4RRE%09d',i), json_object('data', json_object(
      'actionId', printf('%036d',i), 'before', json_object('difficulty',6.4133, 'dueAt','2026-01-01T00:00:00.000Z',
        'elapsedDays',0, 'lapses',1, 'lastReviewedAt','2026-01-01T00:00:00.000Z', 'reps',1, 'scheduledDays',4,
        'stability',4.212, 'state','review', 'version',1),
      'id', printf('01ARZ3NDEKTSV4RRE%09d',i), 'order', printf('1:%032d:%016d:%036d',1,i,i),
      'rating', json_extract('["again","hard","good","good","easy"]', '$['||(i%5)||']'),
      'recallItemId', printf('01ARZ3NDEKTSV4RRR%09d',i*7919%30000),
      'reviewedAt', strftime('%Y-%m-%dT%H:%M:%S.000Z', unixepoch()-(100000-i)*315, 'unixepoch'),
      'scheduledDaysAfter',12, 'scheduledDaysBefore',4, 'stateAfter','review', 'stateBefore','review'),
    'id', printf('01ARZ3NDEKTSV4RRE%09d',i), 'kind','review_event', 'revision',1)
  FROM n, workspace w ORDER BY i*7919%30000/3%500, i*7919%30000, i;`

const write = (file: string, sql: string) => execFileSync('sqlite3', [file, `BEGIN;${workspace}${sql}COMMIT`])

/** Gives the signed-in account of a profile such a library, as its server has sent it. */
export function fillAccount(profile: string) {
  // A deck whose images have no files would be fetched again.
  const picture = createHash('sha256').update('x').digest('hex')
  writeFileSync(join(profile, 'assets-v1', picture), 'x')
  const thumbnails = `UPDATE local_thumbnails SET bytes_hash='${picture}' WHERE scope=(SELECT id FROM workspace);`
  write(
    join(profile, 'session.sqlite3'),
    cards.replaceAll("'01ARZ3NDEKTSV4RRF000000000'", 'NULL') + thumbnails + records,
  )
}

/** Keeps a download of 250 MB in the profile: a thousand images. */
export function addDownload(data: string) {
  const profile = join(data, 'ru.sorvela.desktop')
  const images = Array.from({ length: 1000 }, () => {
    const bytes = randomBytes(250_000)
    const bytesHash = createHash('sha256').update(bytes).digest('hex')
    writeFileSync(join(profile, 'assets-v1', bytesHash), bytes)
    return bytesHash
  })
  const download = `INSERT INTO local_deck_downloads(scope,deck_id,title,state,thumbnails_complete)
    SELECT id,'download','Атлас','ready',1 FROM workspace;
    INSERT INTO local_download_assets
    SELECT workspace.id,'download',value,json_object('bytesHash',value,'byteCount',250000)
    FROM workspace, json_each('${JSON.stringify(images)}');`
  write(join(profile, 'session.sqlite3'), download)
}

/** Gives the profile in `data` a library as it is after years, with all its ratings or without any. */
export async function fillLibrary(run: Run, data: string, { rated = false, drawn = false } = {}) {
  await run('application', makeLibrary)
  write(join(data, 'ru.sorvela.desktop', 'session.sqlite3'), cards + (rated ? ratings : '') + (drawn ? diagrams : ''))
}
