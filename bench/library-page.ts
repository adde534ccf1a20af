import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { median, type Figure } from './figures'
import { withWindows } from './window'

const makeLibrary = `const { installation_id, context_id } = await sorvela.invoke('session_status')
  const change = { kind: 'folder', action: 'create', id: '01ARZ3NDEKTSV4RRF000000000', title: 'Языки', parentId: null }
  const command = { type: 'mutate', operation: crypto.randomUUID(), change }
  await sorvela.invoke('local_library', { identity: { installation_id, context_id }, command })
  return ''`

/** 500 decks with 10,000 cards, each with a document of some 2 KB. */
const fill = `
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
      'recallItems', json_array(1,2,3), 'quizzes', json_array(1), 'assets', json_array()),
    json_array('глаголы','урок '||(i%40))
  FROM n, local_workspaces w;
  -- Pictures that are still to be drawn would keep the application busy beside what is measured.
  INSERT OR IGNORE INTO local_thumbnails SELECT scope,'card',id,id,local_revision,printf('%064d',0),'image/png',1,360,242
  FROM local_cards;`

/** From the empty frame of the library to its painted materials, against the command that reads the whole library. */
const open = `const opened = performance.now()
  while (!document.querySelector('.material-tile')) await frame()
  await frame()
  const page = performance.now() - opened + 2 * 1000 / 60 // the two frames before this script began
  const { installation_id, context_id } = await sorvela.invoke('session_status')
  const identity = { installation_id, context_id }
  const times = []
  for (let round = 0; round < 5; ++round) {
    const begun = performance.now()
    await sorvela.invoke('local_library', { identity, command: { type: 'snapshot' } })
    times.push(performance.now() - begun)
  }
  return page + ' ' + times.sort((a, b) => a - b)[2]`

export default async (): Promise<Figure[]> =>
  withWindows(async (run, data) => {
    await run('application', makeLibrary)
    execFileSync('sqlite3', [join(data, 'ru.sorvela.desktop', 'session.sqlite3'), fill])
    process.env.BENCH_SCREEN = "'.library-content'"
    const rounds: [page: number, command: number][] = []
    for (let round = 0; round < 7; ++round) {
      const { answer } = await run('application', open)
      rounds.push(answer.split(' ').map(Number) as [number, number])
    }
    delete process.env.BENCH_SCREEN
    const [page, command] = [median(rounds.map(([ms]) => ms)), median(rounds.map(([, ms]) => ms))]
    return [
      {
        name: 'library-page',
        value: page / command,
        aim: 2,
        note: `${page.toFixed()} ms against ${command.toFixed()} ms`,
      },
    ]
  })
