import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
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
  FROM n, local_workspaces w;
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
  FROM n, local_workspaces w;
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
  FROM n, local_workspaces w;`

/** Gives the profile in `data` a library as it is after years, with all its ratings or without any. */
export async function fillLibrary(run: Run, data: string, { rated = false } = {}) {
  await run('application', makeLibrary)
  const file = join(data, 'ru.sorvela.desktop', 'session.sqlite3')
  execFileSync('sqlite3', [file, `BEGIN;${cards}${rated ? ratings : ''}COMMIT`])
}
