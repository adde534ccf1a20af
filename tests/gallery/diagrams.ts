import type { DiagramTheme } from '@/document/types'

/** One small diagram of every kind the editor colours. */
export const diagramSources: { source: string; theme?: DiagramTheme }[] = [
  {
    source: `flowchart TD
  A[Начало решения] --> B{Есть ли корни?}
  B -->|Да, два| C(Записать ответ)
  B -->|Нет| D[[Проверить условие]]
  D --> A
  subgraph Проверка
    C --> E((Готово))
  end`,
  },
  {
    source: `sequenceDiagram
  participant К as Клиент
  participant С as Сервер
  К->>С: SYN
  С-->>К: SYN-ACK
  Note over К,С: Соединение почти установлено
  К->>С: ACK`,
  },
  {
    source: `classDiagram
  class Фигура {
    +String название
    +площадь() double
  }
  Фигура <|-- Круг
  Фигура <|-- Квадрат`,
    theme: 'forest',
  },
  {
    source: `stateDiagram-v2
  [*] --> Новая
  Новая --> Изучается: первый показ
  Изучается --> Повторяется
  Повторяется --> Изучается: забыл
  Повторяется --> [*]`,
  },
  {
    source: `erDiagram
  КОЛОДА ||--o{ КАРТОЧКА : содержит
  КАРТОЧКА ||--o{ ВОПРОС : имеет
  КОЛОДА {
    string название
    int номер
  }`,
  },
  {
    source: `gantt
  title Подготовка к экзамену
  dateFormat YYYY-MM-DD
  section Теория
    Механика :a1, 2026-01-10, 12d
    Оптика :after a1, 8d
  section Практика
    Задачи :2026-01-20, 14d`,
  },
  { source: 'pie title Время занятий\n  "Чтение" : 45\n  "Задачи" : 35\n  "Повторение" : 20', theme: 'redux-color' },
  {
    source: 'mindmap\n  root((Биология))\n    Клетка\n      Ядро\n      Мембрана\n    Генетика\n      ДНК',
    theme: 'redux-color',
  },
  {
    source:
      'timeline\n  title История вычислений\n  1843 : Первая программа\n  1936 : Машина Тьюринга\n  1947 : Транзистор',
  },
  {
    source:
      'journey\n  title День ученика\n  section Утро\n    Повторение: 5: Аня\n    Новая тема: 3: Аня, Борис\n  section Вечер\n    Тест: 4: Борис',
  },
  {
    source:
      'quadrantChart\n  title Что учить сначала\n  x-axis Легко --> Трудно\n  y-axis Пригодится редко --> Пригодится часто\n  Дроби: [0.3, 0.8]\n  Ряды: [0.8, 0.4]',
  },
  {
    source:
      'xychart-beta\n  title "Карточек за неделю"\n  x-axis ["Пн", "Вт", "Ср", "Чт", "Пт"]\n  y-axis "Карточек" 0 --> 50\n  bar [12, 30, 22, 41, 35]\n  line [12, 30, 22, 41, 35]',
  },
  {
    source: 'gitGraph\n  commit id: "черновик"\n  branch edit\n  commit id: "опечатки"\n  checkout main\n  merge edit',
  },
  {
    source: `C4Context
  title Кто пользуется библиотекой
  Person(reader, "Ученик", "Читает карточки, решает тесты и повторяет материал каждый день")
  System(app, "Библиотека", "Хранит карточки")
  Rel(reader, app, "Изучает")`,
  },
  { source: 'sankey-beta\nSun,Plants,100\nPlants,Animals,60\nPlants,Soil,40\nAnimals,Predators,20' },
  { source: 'packet-beta\n0-15: "Порт источника"\n16-31: "Порт назначения"\n32-63: "Номер"' },
  { source: 'kanban\n  План\n    [Прочитать главу]\n  В работе\n    [Решить задачи]\n  Готово\n    [Конспект]' },
  { source: 'block-beta\n  columns 3\n  a["Вход"] b["Слой"] c["Выход"]\n  a --> b\n  b --> c' },
  {
    source: `architecture-beta
  group local(server)[Local]
  service db(database)[Store] in local
  service app(server)[App] in local
  app:R -- L:db`,
  },
  {
    source:
      'radar-beta\n  title Навыки\n  axis a["Чтение"], b["Письмо"], c["Речь"], d["Слух"]\n  curve x["Сейчас"]{60, 40, 50, 70}\n  max 100',
  },
  { source: 'treemap-beta\n"Курс"\n  "Механика": 40\n  "Оптика": 25\n  "Кванты": 35' },
  {
    source:
      'requirementDiagram\n  requirement r1 {\n    id: 1\n    text: Answer in a second\n    risk: high\n    verifymethod: test\n  }\n  element app {\n    type: module\n  }\n  app - satisfies -> r1',
  },
  { source: 'flowchart LR\n  A[Начало] --> B[Результат]', theme: 'neutral' },
  { source: 'flowchart LR\n  A[Тёмная тема] --> B{Выбор} --> C', theme: 'dark' },
]

/** Sources, and the texts that must be read in their drawings. */
export const writtenDiagrams: [source: string, ...texts: string[]][] = [
  [
    'flowchart LR\n  accTitle: 5" и больше\n  A{x >= 0} -- y<z --> B["#quot;a#quot; &amp; #35;1"] -->|да > нет| C>D > E]\n  style A fill:#fde68a;',
    'x >= 0',
    'y<z',
    '"a" & #1',
    'да > нет',
    'D > E',
  ],
  ['flowchart LR\n  A -->|"x = 1"| B\n  B -->|x > 1| C', 'x = 1', 'x > 1'],
  ['sequenceDiagram\n\u00a0\u00a0participant A\n\tA->>B: a<b<br/><br/>и b > c', 'a<b', 'и b > c'],
  ['sequenceDiagram\n  participant A as $$\\alpha$$\n  A->>B: $$x<3$$\n  B-->>A: да', 'α', 'x<3'],
  ['stateDiagram-v2\n  state "Корни" as A\n  A : есть\n  A : D > 0', 'естьD > 0'],
  ['classDiagram\n  class Фигура["Фигура <T>"]\n  link Фигура "адрес"', 'Фигура <T>'],
  ['sankey-beta\n\nСолнце,"Растения, <все>",100', 'Солнце 100', 'Растения, <все> 100'],
  ['block-beta\n  a["x > 0"] space b\n  a -- "y < 0" --> b', 'x > 0', 'y < 0'],
  [
    'radar-beta\n  axis a["Чтение художественной литературы"], b["Письмо без ошибок"], c["Устная речь и слух"]\n  curve d["Класс"]{1, 2, 3}',
    'Чтение художественной литературы',
    'Письмо без ошибок',
  ],
  [
    `C4Context
  Person(a, "Ученик", "Читает")
  System(b, "Library", "x > 0")
  System(c, "Account", "Keeps names")
  Rel(a, b, "learns < 1 h", "by hand")
  Rel(a, c, "signs in", "HTTPS")`,
    'learns < 1 h',
    '[by hand]',
    'x > 0',
  ],
  ['gitGraph\n  commit id: "a = <b>"', 'a = <b>'],
]

const lines = (amount: number, line: (index: number) => string, between = '\n') =>
  Array.from({ length: amount }, (_, index) => line(index)).join(between)

/** Long to write and quick to draw: little of them is drawn as text. */
export const longDiagrams = {
  styles: `flowchart TD
${lines(24, (n) => `  N${n}[Шаг ${n}] --> N${(n + 1) % 24}`)}
${lines(24, (n) => `  style N${n} fill:#e8f0fe,stroke:#3367d6,stroke-width:2px,color:#202124`)}
${lines(24, (n) => `  linkStyle ${n} stroke:#3367d6,stroke-width:2px,stroke-dasharray:3`)}`,
  oneLine: `graph TD;${lines(33, (n) => `Раздел${n >> 1}[Раздел]-->Раздел${n + 1}[Глава];`, '')}`,
  comments: `flowchart LR
${lines(31, (n) => `  %% Замечание ${n}: этот шаг ещё надо обсудить с учениками, а потом переписать короче и гораздо проще`)}
  A[Начало] --> B[Конец]`,
  numbers: `xychart-beta\n  line [${lines(110, (n) => (1000 + 37.123 * n).toFixed(4), ',')}]`,
}

const words = 'слово '.repeat(3000)

/** Flowcharts that would hold up the window for minutes. */
export const endlessDiagrams = [
  `A["${words}"]`,
  `A"b["${words}"]`,
  `A -->|${words}| B`,
  `A -- ${words.replaceAll(' слово', '\nслово')} --> B`,
  `subgraph ${words}\n  A\n  end`,
  `A["${'x'.repeat(18_000)}"]`,
  // No text is too long here: the time is over before all are measured.
  lines(10, (index) => `A${index}["${'я '.repeat(950)}"]`),
  // Nothing is drawn while its edges are arranged.
  lines(490, (index) => (index < 200 ? `A${index} --> A${index + 1}` : `A${index % 20} --> A${180 + (index % 20)}`)),
].map((text) => `flowchart LR\n  ${text}`)
