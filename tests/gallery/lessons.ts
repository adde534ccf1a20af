// Cards as teachers make them, before they ask for an arrangement. Here places mean something: what stands side by side,
// below or at the end of an arrow belongs together. Each card says of itself what has to stay true.
import { storedPoints } from '@/document/drawing'
import type { Point } from '@/document/geometry'
import { gridCell, standardPage } from '@/document/page'
import type { CardBundle, CardNode, Orientation } from '@/document/types'
import { card, code, diagram, drawing, formula, image, shape, table, text, type Place } from './build'
import { picture } from './cards'

/** Names of blocks. */
export interface Meaning {
  /** Each arrow with what it leads from and to. */
  arrows?: [arrow: string, from: string, to: string][]
  /** A caption, and what it stands under. */
  captions?: [caption: string, above: string][]
  /** What is read downwards, each column for itself. */
  columns?: string[][]
  /** What is read across: a word and its meaning, a step and what to do. */
  rows?: string[][]
  /** What is read one after the other, wherever it stands. */
  order?: string[]
  /** What was drawn as one: the parts of each keep their widths and their places to each other. */
  figures?: string[][]
}

export interface Lesson {
  name: string
  bundle: CardBundle
  says: Meaning
  /** What a search for an arrangement has to answer. */
  outcome: string
}

const lesson = (
  name: string,
  page: Orientation,
  nodes: Record<string, CardNode>,
  says: Meaning,
  outcome = 'fitted',
): Lesson => ({
  name,
  outcome,
  says,
  bundle: card(
    page,
    Object.entries(nodes).map(([id, node], index) => ({ ...node, id, z: node.type === 'shape' ? 1 : 10 + index })),
    [picture],
  ),
})

const h1 = (place: Place, words: string) => text(place, `<h1>${words}</h1>`)
const h2 = (place: Place, words: string) => text(place, `<h2>${words}</h2>`)
const h3 = (place: Place, words: string) => text(place, `<h3>${words}</h3>`)
const p = (place: Place, ...words: string[]) => text(place, words.map((line) => `<p>${line}</p>`).join(''))
const list = (place: Place, ...items: string[]) =>
  text(place, `<ul>${items.map((item) => `<li>${item}</li>`).join('')}</ul>`)
const photo = (place: Place) => image(place, picture.id)
const ground = (place: Place, fill: string) => shape(place, 'rectangle', { radius: 'soft', fill })

/** Between two points, in the page's cells. */
function line(kind: 'line' | 'arrow', from: Point, to: Point): CardNode {
  const [x, y] = [Math.min(from.x, to.x), Math.min(from.y, to.y)]
  const [w, h] = [Math.max(1, Math.abs(to.x - from.x)), Math.max(1, Math.abs(to.y - from.y))]
  const part = (at: Point) => ({ x: ((at.x - x) / w) * 100, y: ((at.y - y) / h) * 100 })
  const [start, end] = [part(from), part(to)]
  return shape([x, y, w, h], kind, {}, { x1: start.x, y1: start.y, x2: end.x, y2: end.y })
}
const arrow = (x1: number, y1: number, x2: number, y2: number) => line('arrow', { x: x1, y: y1 }, { x: x2, y: y2 })
const stroke = (x1: number, y1: number, x2: number, y2: number) => line('line', { x: x1, y: y1 }, { x: x2, y: y2 })

export const lessons: Lesson[] = [
  lesson(
    'засуха',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Почему в деревне начался голод'),
      heat: p([2, 14, 14, 4], '<b>Жара</b>'),
      drought: p([24, 14, 14, 4], '<b>Засуха</b>'),
      hunger: p([46, 14, 14, 4], '<b>Голод</b>'),
      first: arrow(16.5, 15.5, 22.5, 15.5),
      second: arrow(38.5, 15.5, 44.5, 15.5),
      note: p([2, 26, 58, 6], 'Каждое событие вызвало следующее. Запасов зерна хватило только до зимы.'),
    },
    {
      arrows: [
        ['first', 'heat', 'drought'],
        ['second', 'drought', 'hunger'],
      ],
      order: ['title', 'heat', 'note'],
    },
    'unchanged',
  ),
  lesson(
    'царства',
    'landscape',
    {
      title: h1([1, 1, 62, 4], 'Растения и животные'),
      plants: h2([2, 7, 28, 3], 'Растения'),
      animals: h2([34, 7, 28, 3], 'Животные'),
      light: p([2, 12, 28, 8], 'Строят вещества сами: из воды и углекислого газа на свету.'),
      food: p([34, 12, 28, 8], 'Питаются готовыми веществами: растениями или другими животными.'),
      oak: p([2, 23, 28, 5], '<b>Пример:</b> дуб, мох, водоросль.'),
      fox: p([34, 23, 28, 5], '<b>Пример:</b> лиса, окунь, пчела.'),
    },
    {
      columns: [
        ['plants', 'light', 'oak'],
        ['animals', 'food', 'fox'],
      ],
    },
  ),
  lesson(
    'горы',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Молодые и старые горы'),
      alps: photo([4, 7, 24, 16]),
      urals: photo([36, 7, 24, 16]),
      alpsName: p([4, 23, 24, 3], 'Альпы: острые вершины'),
      uralsName: p([36, 23, 24, 3], 'Урал: сглаженные вершины'),
      note: p([10, 24, 44, 7], 'Ветер и вода разрушают горы миллионы лет, поэтому старые горы ниже молодых.'),
    },
    {
      captions: [
        ['alpsName', 'alps'],
        ['uralsName', 'urals'],
      ],
    },
  ),
  lesson(
    'уравнение',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Как решить линейное уравнение'),
      one: h3([2, 8, 10, 3], 'Шаг 1'),
      open: p([14, 8, 46, 7], 'Раскройте скобки: умножьте каждое слагаемое в них на число перед скобкой.'),
      two: h3([2, 18, 10, 3], 'Шаг 2'),
      move: p([14, 18, 46, 7], 'Перенесите неизвестные влево, а числа вправо. При переносе знак меняется.'),
      three: h3([2, 28, 10, 3], 'Шаг 3'),
      divide: p([14, 28, 46, 7], 'Разделите обе части на число перед неизвестным и проверьте ответ.'),
    },
    {
      rows: [
        ['one', 'open'],
        ['two', 'move'],
        ['three', 'divide'],
      ],
      order: ['one', 'two', 'three'],
    },
  ),
  lesson(
    'из-ответа',
    'landscape',
    {
      // As "Сгенерируй карточку" leaves them: all of them in the middle of the page.
      thesis: p([2, 15, 61, 12], '<b>1. Метафора</b> переносит название с одного предмета на другой по сходству.'),
      kinds: p([2, 2, 61, 39], '2. Метафоры бывают стёртые («ножка стола») и авторские («бухгалтерия ночи»).'),
      examples: table(
        [12, 13, 42, 16],
        [
          ['Выражение', 'Сходство'],
          ['золотая осень', 'цвет'],
          ['море людей', 'множество'],
        ],
      ),
      task: p([2, 2, 61, 39], '3. Найдите в стихотворении две метафоры и объясните их.'),
    },
    { order: ['thesis', 'kinds', 'examples', 'task'] },
  ),
  lesson(
    'неправильные-глаголы',
    'landscape',
    {
      title: h1([1, 1, 40, 4], 'Irregular verbs'),
      go: p([2, 8, 18, 3], '<b>go — went — gone</b>'),
      goes: p([24, 8, 38, 3], 'идти: We went home.'),
      see: p([2, 13, 18, 3], '<b>see — saw — seen</b>'),
      sees: p([24, 13, 38, 3], 'видеть: I have seen it.'),
      take: p([2, 18, 18, 3], '<b>take — took — taken</b>'),
      takes: p([24, 18, 38, 3], 'брать: She took a pen.'),
      write: p([2, 23, 18, 3], '<b>write — wrote — written</b>'),
      writes: p([24, 23, 38, 3], 'писать: He wrote a letter to his brother, but he never sent it.'),
    },
    {
      rows: [
        ['go', 'goes'],
        ['see', 'sees'],
        ['take', 'takes'],
        ['write', 'writes'],
      ],
      order: ['go', 'see', 'take', 'write'],
    },
  ),
  lesson(
    'хронология',
    'portrait',
    {
      title: h1([1, 1, 41, 7], 'Великая французская революция'),
      y1789: h2([2, 10, 8, 3], '1789'),
      bastille: p([12, 10, 29, 6], 'Взятие Бастилии. Принята Декларация прав человека и гражданина.'),
      y1792: h2([2, 20, 8, 3], '1792'),
      republic: p([12, 20, 29, 6], 'Свержение монархии, провозглашение республики.'),
      y1794: h2([2, 30, 8, 3], '1794'),
      thermidor: p(
        [12, 30, 29, 3],
        'Термидорианский переворот: конец якобинского террора, к власти приходят умеренные.',
      ),
      y1799: h2([2, 40, 8, 3], '1799'),
      brumaire: p([12, 40, 29, 6], 'Переворот Наполеона Бонапарта.'),
    },
    {
      rows: [
        ['y1789', 'bastille'],
        ['y1792', 'republic'],
        ['y1794', 'thermidor'],
        ['y1799', 'brumaire'],
      ],
      order: ['y1789', 'y1792', 'y1794', 'y1799'],
    },
  ),
  lesson(
    'реакция',
    'landscape',
    {
      title: h1([1, 1, 50, 4], 'Разложение известняка'),
      stone: p([2, 14, 16, 5], '<b>CaCO<sub>3</sub></b>', 'известняк'),
      lime: p([34, 14, 12, 5], '<b>CaO</b>', 'известь'),
      gas: p([50, 14, 13, 5], '<b>CO<sub>2</sub></b>', 'газ'),
      heated: arrow(19, 16, 34, 16),
      heat: p([21, 12, 11, 3], '900 °C'),
      note: p([2, 24, 30, 3], 'Газ уходит, поэтому обратно реакция в открытой печи не идёт.'),
    },
    { arrows: [['heated', 'stone', 'lime']], order: ['stone', 'note'] },
  ),
  lesson(
    'клетка',
    'landscape',
    {
      title: h1([1, 0, 50, 4], 'Строение клетки'),
      cell: photo([20, 8, 24, 18]),
      core: p([2, 10, 12, 2], 'Ядро'),
      wall: p([2, 20, 12, 2], 'Оболочка'),
      juice: p([50, 12, 13, 2], 'Вакуоль'),
      toCore: stroke(14.5, 11.5, 28, 15),
      toWall: stroke(14.5, 21.5, 22, 22),
      toJuice: stroke(50.5, 13.5, 38, 16),
      note: p(
        [2, 32, 40, 4],
        'Вакуоль растительной клетки занимает почти весь её объём и хранит клеточный сок с питательными веществами.',
      ),
    },
    {
      arrows: [
        ['toCore', 'core', 'cell'],
        ['toWall', 'wall', 'cell'],
        ['toJuice', 'juice', 'cell'],
      ],
    },
    'unchanged',
  ),
  lesson(
    'сила',
    'landscape',
    {
      title: h1([1, 1, 40, 4], 'Второй закон Ньютона'),
      law: formula([2, 8, 24, 6], 'F = m \\cdot a'),
      where: p([2, 14, 24, 9], 'где F — сила, Н;', 'm — масса, кг;', 'a — ускорение, м/с²'),
      cart: photo([34, 8, 28, 18]),
      cartName: p([34, 26, 28, 2], 'Чем тяжелее тележка, тем труднее её разогнать'),
      task: p([2, 32, 61, 5], '<b>Задача.</b> Тележку массой 2 кг тянут с силой 6 Н. Каково её ускорение?'),
    },
    {
      captions: [
        ['cartName', 'cart'],
        ['where', 'law'],
      ],
      order: ['law', 'task'],
    },
  ),
  lesson(
    'цитата',
    'portrait',
    {
      title: h1([1, 1, 41, 4], 'Тема поэта и поэзии'),
      quote: text(
        [3, 9, 34, 9],
        '<p><i>Я памятник себе воздвиг нерукотворный,<br>К нему не зарастёт народная тропа…</i></p>',
      ),
      author: text([20, 18, 20, 2], '<p>А. С. Пушкин, 1836</p>', { align: 'right' }),
      thought: p(
        [3, 24, 38, 7],
        'Память о поэте прочнее камня: она живёт в языке и в людях, пока есть хоть один читатель.',
      ),
      quote2: text([3, 34, 34, 9], '<p><i>Поэтом можешь ты не быть,<br>Но гражданином быть обязан.</i></p>'),
      author2: text([20, 43, 20, 2], '<p>Н. А. Некрасов, 1856</p>', { align: 'right' }),
    },
    {
      captions: [
        ['author', 'quote'],
        ['author2', 'quote2'],
      ],
      order: ['quote', 'thought', 'quote2'],
    },
  ),
  lesson(
    'ветви-власти',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Три ветви власти'),
      laws: h3([2, 8, 19, 3], 'Законодательная'),
      acts: h3([23, 8, 19, 3], 'Исполнительная'),
      courts: h3([44, 8, 19, 3], 'Судебная'),
      duma: p([2, 12, 19, 8], 'Пишет и принимает законы, утверждает бюджет.'),
      government: p([23, 12, 19, 5], 'Исполняет законы, управляет хозяйством, армией и полицией, собирает налоги.'),
      judges: p([44, 12, 19, 8], 'Решает споры и наказывает за нарушения закона.'),
      parliament: p([2, 22, 19, 3], 'Парламент'),
      ministers: p([23, 22, 19, 3], 'Правительство'),
      court: p([44, 22, 19, 3], 'Суды'),
    },
    {
      columns: [
        ['laws', 'duma', 'parliament'],
        ['acts', 'government', 'ministers'],
        ['courts', 'judges', 'court'],
      ],
    },
  ),
  lesson(
    'за-и-против',
    'landscape',
    {
      title: h1([1, 1, 61, 4], 'Школьная форма: нужна ли она?'),
      yes: h2([4, 8, 26, 3], 'За'),
      no: h2([34, 8, 26, 3], 'Против'),
      pros: list(
        [4, 12, 26, 6],
        'Все выглядят равными',
        'Не нужно выбирать одежду утром',
        'Настраивает на работу',
        'Дешевле модных вещей',
      ),
      cons: list([34, 12, 26, 6], 'Трудно выразить себя', 'Не всем удобна', 'Из неё быстро вырастают'),
      end: p([4, 20, 56, 4], '<b>Вывод:</b> форма решает одни трудности и создаёт другие. А что думаете вы?'),
    },
    {
      columns: [
        ['yes', 'pros'],
        ['no', 'cons'],
      ],
      order: ['title', 'yes', 'end'],
    },
  ),
  lesson(
    'круговорот',
    'landscape',
    {
      title: h1([1, 1, 50, 4], 'Круговорот воды'),
      sea: p([24, 32, 16, 3], '<b>Море</b>'),
      vapour: p([4, 20, 14, 3], '<b>Пар</b>'),
      cloud: p([24, 9, 16, 3], '<b>Облако</b>'),
      rain: p([46, 20, 14, 3], '<b>Дождь</b>'),
      up: arrow(24, 32, 14, 23.5),
      higher: arrow(14, 20, 24, 12.5),
      falls: arrow(41, 12.5, 50, 20),
      flows: arrow(50, 23.5, 41, 32),
    },
    {
      arrows: [
        ['up', 'sea', 'vapour'],
        ['higher', 'vapour', 'cloud'],
        ['falls', 'cloud', 'rain'],
        ['flows', 'rain', 'sea'],
      ],
    },
    'unchanged',
  ),
  lesson(
    'цикл-на-python',
    'landscape',
    {
      title: h1([1, 1, 50, 4], 'Цикл for'),
      why: p([2, 6, 60, 4], 'Цикл повторяет действия для каждого элемента списка.'),
      loop: code(
        [2, 12, 34, 6],
        'python',
        'names = ["Аня", "Олег", "Ира"]\nfor name in names:\n    print("Привет,", name)\nprint("Все в сборе")',
      ),
      output: h3([40, 12, 22, 3], 'На экране'),
      printed: code([40, 15, 22, 8], 'plain', 'Привет, Аня\nПривет, Олег\nПривет, Ира\nВсе в сборе'),
      care: p([2, 28, 60, 5], '<b>Осторожно:</b> без отступа строка не входит в цикл.'),
    },
    { rows: [['loop', 'output']], captions: [['printed', 'output']], order: ['why', 'loop', 'care'] },
  ),
  lesson(
    'вопросы',
    'portrait',
    {
      title: h1([1, 1, 41, 4], 'Повторим кровообращение'),
      q1: p([2, 8, 17, 8], '<b>Где начинается большой круг?</b>'),
      a1: p([22, 8, 19, 8], 'В левом желудочке: оттуда кровь идёт в аорту.'),
      q2: p([2, 19, 17, 8], '<b>Где кровь получает кислород?</b>'),
      a2: p([22, 19, 19, 4], 'В капиллярах лёгких. Там же она отдаёт углекислый газ, который мы выдыхаем.'),
      q3: p([2, 30, 17, 8], '<b>Почему вены тоньше артерий?</b>'),
      a3: p([22, 30, 19, 8], 'Давление в них ниже, и толстые стенки не нужны.'),
    },
    {
      rows: [
        ['q1', 'a1'],
        ['q2', 'a2'],
        ['q3', 'a3'],
      ],
      order: ['q1', 'q2', 'q3'],
    },
  ),
  lesson(
    'источник',
    'portrait',
    {
      title: h1([1, 1, 41, 4], 'Население столиц'),
      cities: table(
        [2, 7, 39, 10],
        [
          ['Город', 'Жителей, млн', 'Год'],
          ['Москва', '13,1', '2023'],
          ['Токио', '14,0', '2023'],
          ['Каир', '10,1', '2022'],
          ['Лима', '10,2', '2023'],
          ['Буэнос-Айрес', '3,1', '2022'],
        ],
      ),
      source: text([2, 17, 39, 2], '<p><span class="text-small">Источник: национальные переписи</span></p>'),
      question: p([2, 24, 39, 6], 'Почему данные о городах одной страны расходятся? Сравните город и его пригороды.'),
    },
    { captions: [['source', 'cities']], order: ['cities', 'question'] },
  ),
  lesson(
    'портрет',
    'landscape',
    {
      title: h1([1, 1, 62, 4], 'Дмитрий Иванович Менделеев'),
      face: photo([2, 7, 20, 14]),
      years: text([2, 21, 20, 2], '<p>1834–1907</p>', { align: 'center' }),
      life: p(
        [26, 7, 36, 9],
        'Русский химик, открыл периодический закон. Оставил в таблице пустые места и предсказал свойства ещё не найденных элементов.',
        'Изучал нефть, погоду, хозяйство страны и поднимался на воздушном шаре, чтобы наблюдать затмение.',
      ),
      fact: p([26, 26, 36, 4], '<b>Интересно:</b> элемент № 101 назван менделевием.'),
    },
    { captions: [['years', 'face']], order: ['face', 'life', 'fact'] },
  ),
  lesson(
    'причина-и-следствия',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Открытие Америки'),
      cause: p([22, 8, 22, 5], '<b>Колумб доплыл до Америки</b>'),
      trade: p([4, 22, 22, 8], 'В Европу попали картофель, кукуруза и какао.'),
      war: p([40, 22, 22, 8], 'Испанцы завоевали государства ацтеков и инков.'),
      one: arrow(28, 13.5, 16, 21),
      two: arrow(38, 13.5, 50, 21),
      date: p([2, 8, 12, 3], '1492 год'),
    },
    {
      arrows: [
        ['one', 'cause', 'trade'],
        ['two', 'cause', 'war'],
      ],
    },
    'unchanged',
  ),
  lesson(
    'номера',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Первая помощь при ожоге'),
      dot1: shape([2.5, 8, 4, 4], 'ellipse', { fill: 'coral' }),
      n1: text([2, 8, 4, 3], '<p><b>1</b></p>', { align: 'center' }),
      cool: p([9, 8, 50, 5], 'Охлаждайте место под струёй прохладной воды 15–20 минут.'),
      dot2: shape([2.5, 16, 4, 4], 'ellipse', { fill: 'coral' }),
      n2: text([2, 16, 4, 3], '<p><b>2</b></p>', { align: 'center' }),
      cover: p([9, 16, 50, 5], 'Накройте чистой влажной тканью. Не прокалывайте пузыри.'),
      dot3: shape([2.5, 24, 4, 4], 'ellipse', { fill: 'coral' }),
      n3: text([2, 24, 4, 3], '<p><b>3</b></p>', { align: 'center' }),
      doctor: p([9, 24, 50, 5], 'Если ожог больше ладони, вызовите врача.'),
    },
    {
      rows: [
        ['n1', 'cool'],
        ['n2', 'cover'],
        ['n3', 'doctor'],
      ],
      order: ['cool', 'cover', 'doctor'],
    },
    'unchanged',
  ),
  lesson(
    'важно',
    'portrait',
    {
      title: h1([1, 1, 41, 4], 'Правописание -тся и -ться'),
      rule: p([2, 7, 39, 8], 'Задайте вопрос к глаголу. Если в вопросе есть мягкий знак, он есть и в глаголе.'),
      back: ground([1.5, 16.5, 40, 9], 'mint'),
      key: p([3, 17, 38, 8], '<b>Запомните</b>', 'что делать? — учиться', 'что делает? — учится'),
      good: h3([2, 30, 18, 3], 'Верно'),
      bad: h3([23, 30, 18, 3], 'Неверно'),
      goods: list([2, 33, 18, 7], 'Он учится', 'Надо учиться'),
      bads: list([23, 33, 18, 7], 'Он учиться', 'Надо учится'),
    },
    {
      columns: [
        ['good', 'goods'],
        ['bad', 'bads'],
      ],
      order: ['rule', 'key', 'good'],
    },
  ),
  lesson(
    'виды-энергии',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Механическая энергия'),
      all: p([2, 6, 60, 4], 'Она бывает двух видов и переходит из одного в другой.'),
      moves: h2([2, 12, 28, 3], 'Кинетическая'),
      rests: h2([34, 12, 28, 3], 'Потенциальная'),
      kinetic: formula([2, 16, 28, 6], 'E = \\frac{mv^2}{2}'),
      potential: formula([34, 16, 28, 6], 'E = mgh'),
      speed: p([2, 23, 28, 3], 'Зависит от скорости: вдвое быстрее, вчетверо больше энергии.'),
      height: p([34, 23, 28, 3], 'Зависит от высоты над землёй.'),
    },
    {
      columns: [
        ['moves', 'kinetic', 'speed'],
        ['rests', 'potential', 'height'],
      ],
      order: ['all', 'moves'],
    },
  ),
  lesson(
    'площади',
    'portrait',
    {
      title: h1([1, 1, 41, 4], 'Площади фигур'),
      square: formula([2, 8, 16, 5], 'S = a^2'),
      squareName: p([21, 8, 20, 5], 'Квадрат со стороной a'),
      triangle: formula([2, 16, 16, 6], 'S = \\frac{ah}{2}'),
      triangleName: p([21, 16, 20, 3], 'Треугольник с основанием a и высотой h, проведённой к этому основанию'),
      circle: formula([2, 25, 16, 5], 'S = \\pi r^2'),
      circleName: p([21, 25, 20, 5], 'Круг радиуса r'),
    },
    {
      rows: [
        ['square', 'squareName'],
        ['triangle', 'triangleName'],
        ['circle', 'circleName'],
      ],
      order: ['square', 'triangle', 'circle'],
    },
  ),
  lesson(
    'разбор-предприятия',
    'landscape',
    {
      title: h1([1, 1, 61, 4], 'Анализ школьного кафе'),
      strong: h3([2, 7, 28, 3], 'Сильные стороны'),
      fresh: p([2, 10, 28, 6], 'Свежая выпечка, рядом с классами, низкие цены.'),
      weak: h3([34, 7, 28, 3], 'Слабые стороны'),
      queue: p([34, 10, 28, 6], 'Очередь на каждой перемене, мало столов.'),
      chance: h3([2, 20, 28, 3], 'Возможности'),
      order: p([2, 23, 28, 6], 'Заказ обеда заранее через сайт школы.'),
      threat: h3([34, 20, 28, 3], 'Угрозы'),
      shop: p([34, 23, 28, 6], 'Новый магазин через дорогу.'),
    },
    {
      captions: [
        ['fresh', 'strong'],
        ['queue', 'weak'],
        ['order', 'chance'],
        ['shop', 'threat'],
      ],
      rows: [
        ['strong', 'weak'],
        ['chance', 'threat'],
      ],
    },
  ),
  lesson(
    'линейка',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Настоящее время в английском'),
      simple: h2([2, 8, 28, 3], 'Simple'),
      continuous: h2([36, 8, 27, 3], 'Continuous'),
      between: stroke(32.5, 8, 32.5, 30),
      often: p([2, 12, 28, 7], 'Обычные дела: каждый день, часто, иногда.'),
      now: p([36, 12, 27, 7], 'То, что происходит сейчас, пока мы говорим.'),
      reads: p([2, 21, 28, 3], 'She <b>reads</b> every day.'),
      reading: p([36, 21, 27, 3], 'She <b>is reading</b> now.'),
    },
    {
      columns: [
        ['simple', 'often', 'reads'],
        ['continuous', 'now', 'reading'],
      ],
    },
  ),
  lesson(
    'слова-к-картинке',
    'landscape',
    {
      title: h1([1, 1, 40, 4], 'Au bord de la mer'),
      view: photo([20, 7, 30, 20]),
      sky: p([38, 8, 10, 2], 'le ciel'),
      sea: p([24, 22, 10, 2], 'la mer'),
      words: list([2, 30, 60, 3], 'le ciel — небо', 'la mer — море', 'la plage — пляж'),
    },
    { order: ['view', 'words'] },
  ),
  lesson(
    'пищевая-цепь',
    'portrait',
    {
      title: h1([1, 1, 41, 4], 'Пищевая цепь луга'),
      grass: p([12, 8, 18, 3], '<b>Клевер</b>'),
      mouse: p([12, 18, 18, 3], '<b>Полёвка</b>'),
      owl: p([12, 28, 18, 3], '<b>Сова</b>'),
      eats: arrow(21, 11.5, 21, 17.5),
      hunts: arrow(21, 21.5, 21, 27.5),
      maker: p([2, 8, 8, 3], 'Создаёт'),
      eater: p([2, 18, 8, 3], 'Ест траву'),
      hunter: p([2, 28, 8, 3], 'Охотится'),
    },
    {
      arrows: [
        ['eats', 'grass', 'mouse'],
        ['hunts', 'mouse', 'owl'],
      ],
      rows: [
        ['maker', 'grass'],
        ['eater', 'mouse'],
        ['hunter', 'owl'],
      ],
    },
    'unchanged',
  ),
  lesson(
    'схема-и-текст',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Как принимают закон'),
      way: diagram(
        [2, 7, 34, 20],
        'flowchart TB\n  A[Проект] --> B[Дума]\n  B --> C[Совет Федерации]\n  C --> D[Президент]',
      ),
      wayName: p([2, 27, 34, 2], 'Путь закона'),
      about: p([39, 7, 23, 8], 'Дума обсуждает проект в трёх чтениях. Президент может вернуть закон на доработку.'),
      task: p([39, 24, 23, 6], '<b>Подумайте:</b> зачем нужны три чтения?'),
    },
    { captions: [['wayName', 'way']], order: ['about', 'task'] },
  ),
  lesson(
    'конспект',
    'portrait',
    {
      // Nothing is where it should be but the order in which it was written.
      title: h1([0, 0, 36, 4], 'Причины Первой мировой войны'),
      unions: p(
        [3, 5, 34, 4],
        'Европа разделилась на два военных союза: Антанту и Тройственный союз. Страны обещали вступиться друг за друга.',
      ),
      race: p([1, 10, 38, 3], 'Державы соперничали за колонии и рынки и быстро увеличивали армии.'),
      shot: p([5, 14, 30, 4], '<b>Повод:</b> 28 июня 1914 года в Сараеве убит наследник австрийского престола.'),
      end: p([2, 19, 36, 3], 'За месяц местный спор превратился в мировую войну, к которой никто не был готов.'),
    },
    { order: ['title', 'unions', 'race', 'shot', 'end'] },
  ),
]

const centred = (place: Place, words: string) => text(place, `<p>${words}</p>`, { align: 'center' })
const dot = (place: Place) => shape(place, 'ellipse', { fill: 'coral' })

/** Level strokes of a pen on a landscape page, in its cells. */
function underlines(...lines: [from: number, to: number, y: number][]): CardNode {
  const strokes = lines.map(([from, to, y]) => {
    const points = [from, to].map((x) => ({ x: x * gridCell, y: y * gridCell }))
    return { color: 'accent', width: 'bold', points: storedPoints(points, standardPage('landscape')) } as const
  })
  return drawing(strokes)(card('landscape', []).document)
}

const introduction =
  'Рассмотрите карточку и перескажите её своими словами. Потом закройте её и нарисуйте то же самое в тетради по памяти.'
const task = 'Придумайте свой пример и объясните его соседу по парте. Если он не понял, вернитесь к началу карточки.'

/** Each stands on a page between an introduction and a task. */
const drawnParts: Record<string, { parts: Record<string, CardNode>; says?: Meaning }> = {
  треугольник: {
    parts: {
      base: stroke(18, 30, 46, 30),
      left: stroke(18, 30, 28, 15),
      right: stroke(28, 15, 46, 30),
      a: p([14, 31, 2, 2], 'A'),
      b: p([27, 11, 2, 2], 'B'),
      c: p([47, 31, 2, 2], 'C'),
      side: p([38, 19, 8, 2], 'a = 5 см'),
      long: p([28, 31, 8, 2], 'b = 7 см'),
    },
  },
  'лента-времени': {
    parts: {
      axis: stroke(4, 20, 62, 20),
      ...Object.fromEntries(
        ['862 Призвание варягов', '988 Крещение Руси', '1147 Первая весть о Москве'].flatMap((event, index) => {
          const [year, ...words] = event.split(' ')
          const x = [6, 22, 46][index]!
          return [
            [`dot${index}`, dot([x + 5.5, 19, 2, 2])],
            [`year${index}`, centred([x + 2, 16, 8, 2], `<b>${year}</b>`)],
            [`event${index}`, centred([x, 22, 12, 4], words.join(' '))],
          ]
        }),
      ),
    },
  },
  пирамида: {
    parts: Object.fromEntries(
      ['Хищники', 'Травоядные', 'Растения'].flatMap((level, index) => {
        const [x, y, w] = [23 - 8 * index, 14 + 6 * index, 20 + 16 * index]
        return [
          [`step${index}`, ground([x + 0.5, y + 0.5, w, 5], 'mint')],
          [`level${index}`, centred([x + 1, y + 1, w - 2, 3], level)],
        ]
      }),
    ),
  },
  'цифры-в-кругах': {
    parts: Object.fromEntries(
      ['Прочитайте условие', 'Составьте уравнение', 'Проверьте ответ'].flatMap((step, index) => {
        const [x, y] = [4 + 10 * index, 14 + 6 * index]
        return [
          [`circle${index}`, dot([x - 0.5, y - 0.2, 3, 3])],
          [`digit${index}`, p([x, y, 6, 2], `<b>${index + 1}</b>`)],
          [`step${index}`, p([x + 7, y, 24, 2], step)],
        ]
      }),
    ),
    says: {
      figures: [0, 1, 2].map((index) => [`circle${index}`, `digit${index}`]),
      rows: [0, 1, 2].map((index) => [`digit${index}`, `step${index}`]),
      order: ['step0', 'step1', 'step2'],
    },
  },
  подчёркивания: {
    parts: {
      first: p([6, 15, 40, 2], 'Старый рыбак чинил на берегу порванную сеть.'),
      second: p([7, 18, 40, 2], 'Ветер гнал по морю высокие волны.'),
      ink: underlines([11.3, 15, 17.3], [15.5, 19, 17.3], [15.5, 19, 17.6], [7.5, 11, 20.3]),
    },
  },
  'пометки-к-коду': {
    parts: {
      listing: code([2, 14, 30, 9], 'python', 'total = 0\nfor price in prices:\n    total += price\n\nprint(total)'),
      start: p([33, 14, 28, 2], '← начинаем с нуля'),
      add: p([33, 17, 28, 2], '← прибавляем цену'),
      show: p([33, 20, 28, 2], '← выводим сумму'),
    },
  },
  'сравнение-с-картинкой': {
    parts: {
      frog: h3([2, 13, 22, 2], 'Лягушка'),
      toad: h3([26, 13, 22, 2], 'Жаба'),
      smooth: p([2, 16, 22, 6], 'Кожа гладкая и влажная, живёт у самой воды.'),
      dry: p([26, 16, 22, 6], 'Кожа сухая, в бугорках, живёт в садах и лесах.'),
      jumps: p([2, 24, 22, 4], 'Далеко прыгает.'),
      walks: p([26, 24, 22, 4], 'Чаще ходит шагом.'),
      pond: photo([52, 13, 10, 7]),
    },
    says: {
      columns: [
        ['frog', 'smooth', 'jumps'],
        ['toad', 'dry', 'walks'],
      ],
      rows: [
        ['frog', 'toad'],
        ['smooth', 'dry'],
        ['jumps', 'walks'],
      ],
    },
  },
}

const drawn = (suffix: string, outcome: string, around: Record<string, CardNode> = {}) =>
  Object.entries(drawnParts).map(([name, { parts, says }]) =>
    lesson(
      name + suffix,
      'landscape',
      {
        title: h1([1, 1, 60, 4], 'Посмотрите и запомните'),
        introduction: p([2, 6, 60, 4], introduction),
        ...parts,
        task: p([2, 36, 60, 4], task),
        ...around,
      },
      says ?? { figures: [Object.keys(parts)] },
      outcome,
    ),
  )

/** Cards whose places say more than rows and columns do. */
export const figures: Lesson[] = [
  ...drawn('', 'unchanged'),
  ...drawn('-обрезано', 'fitted', { introduction: p([2, 6, 60, 2], introduction), task: p([2, 36, 60, 2], task) }),
  // Only new places would make room for the task.
  ...drawn('-тесно', 'fast_search_stopped', { task: p([2, 36, 10, 4], task) }),
  ...drawn('-в-куче', 'fitted', { introduction: p([4, 35, 30, 5], introduction) }),
]

const source = Array.from({ length: 60 }, (_, line) => `step_${line + 1} = prepare(step_${line}, speed=${line * 3})`)

/** No page holds all of these. What else is wrong with them can be mended. */
export const overfull: Lesson[] = [
  lesson(
    'длинная-программа',
    'landscape',
    {
      title: h1([1, 1, 60, 4], 'Разбор программы'),
      about: p(
        [2, 7, 60, 2],
        'Программа готовит данные в шестьдесят шагов: каждый берёт то, что получилось у предыдущего, и немного меняет скорость.',
      ),
      listing: code([2, 11, 60, 22], 'python', source.join('\n')),
      task: p([2, 32, 60, 4], 'Найдите шаг, на котором скорость больше сорока.'),
    },
    { order: ['title', 'about', 'listing', 'task'] },
    'partial (1 left)',
  ),
  lesson(
    'длинная-формула',
    'portrait',
    {
      title: h1([1, 1, 40, 4], 'Ряд Тейлора'),
      series: formula(
        [2, 8, 39, 6],
        Array.from({ length: 14 }, (_, n) => `\\frac{f^{(${n})}(a)}{${n}!}(x-a)^{${n}}`).join('+'),
      ),
      about: p(
        [2, 13, 39, 2],
        'Чем больше слагаемых, тем точнее многочлен повторяет функцию возле выбранной точки. Вдали от неё он может сильно ошибаться.',
      ),
    },
    { order: ['title', 'series', 'about'] },
    'partial (1 left)',
  ),
]
