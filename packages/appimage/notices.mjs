// notices.mjs IMAGE: writes the licences of the system's files that the image holds or was built of, named on standard
// input, to IMAGE/usr/share. A folder there is named as Debian names a source: NAME_VERSION. A file without a licence ends
// the packing.
import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join, normalize } from 'node:path'

const share = join(process.argv[2], 'usr/share')
const licences = '/usr/share/common-licenses'
const fail = (text) => {
  console.error(text)
  process.exit(1)
}
const lines = (text) => text.split('\n').filter(Boolean)
/** The same for /lib and /usr/lib, which are one folder but have two names in the lists. */
const place = (path) => normalize(path).replace(/^\/usr(?=\/(lib|bin|sbin))/, '')

const owners = new Map()
const lists = '/var/lib/dpkg/info'
for (const file of readdirSync(lists))
  if (file.endsWith('.list'))
    for (const path of lines(readFileSync(join(lists, file), 'utf8'))) owners.set(place(path), basename(file, '.list'))

const packages = new Set(
  lines(readFileSync(0, 'utf8')).map((path) => owners.get(place(path)) ?? fail(`${path} belongs to no package`)),
)
const format = '${Package}\t${source:Package}_${source:Version}\n'
const texts = new Map()
for (const line of lines(execFileSync('dpkg-query', ['-W', '-f', format, ...packages], { encoding: 'utf8' }))) {
  const [name, source] = line.split('\t')
  const file = `/usr/share/doc/${name}/copyright`
  if (!existsSync(file)) fail(`${name} is in the package, but has no licence text here`)
  texts.set(source, (texts.get(source) ?? new Set()).add(readFileSync(file, 'utf8')))
}

const common = new Set()
for (const [source, own] of texts) {
  const text = [...own].join('\n')
  mkdirSync(join(share, 'doc', source), { recursive: true })
  writeFileSync(join(share, 'doc', source, 'copyright'), text)
  for (const [, name] of text.matchAll(/common-licenses\/([\w.-]*\w)/g)) common.add(name)
}
mkdirSync(join(share, 'common-licenses'), { recursive: true })
for (const name of common) {
  // Some say GPL-2.0 for GPL-2.
  const file = [name, name.replace(/\.0$/, '')].map((each) => join(licences, each)).find((each) => existsSync(each))
  if (!file) fail(`The licence ${name} is missing`)
  copyFileSync(file, join(share, 'common-licenses', name))
}

const system = readFileSync('/etc/os-release', 'utf8').match(/^PRETTY_NAME="(.*)"/m)?.[1]
mkdirSync(join(share, 'doc/sorvela'), { recursive: true })
writeFileSync(
  join(share, 'doc/sorvela/sources.txt'),
  `Системные библиотеки взяты из ${system}. Изменены в них только пути к соседним библиотекам, отладочные сведения удалены.

Их исходный код — исходные пакеты этой системы с теми же названиями и версиями. В ней его даёт команда: apt-get source НАЗВАНИЕ=ВЕРСИЯ

В течение трёх лет после выпуска этой версии Сорвелы мы также вышлем его каждому, кто попросит, не дороже стоимости пересылки. Обратиться можно через сайт sorvela.ru.

Библиотеки можно заменить своими: Sorvela.AppImage --appimage-extract распакует приложение в папку squashfs-root. Они лежат там в usr/lib, а запускает приложение squashfs-root/AppRun. Две программы пакета собраны вместе с библиотеками; всё, чтобы собрать их заново, лежит в usr/share/doc/sorvela/relink.

Исходные пакеты:
${[...texts.keys()]
  .sort()
  .map((source) => `  ${source.replace('_', ' = ')}`)
  .join('\n')}
`,
)
