/** Collects the licences of all packages in the application in one text. Electron has its own. */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const root = join(import.meta.dirname, '..')
const TEXT = /^(?:licen[cs]e|copying|notice|third-?party)/i
/** Packages that are not loaded, but whose data is in a table of the sources. */
const DATA = ['unhomoglyph']

interface Package {
  readonly name: string
  readonly version: string
  readonly license?: string
  readonly homepage?: string
  readonly dependencies?: Readonly<Record<string, string>>
  readonly optionalDependencies?: Readonly<Record<string, string>>
}

const describe = (folder: string): Package => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))

/** Returns the folder of the package that a file belongs to, if any. */
export function packageOf(file: string): string | undefined {
  return /^.*node_modules[\\/](?:@[^\\/]+[\\/])?[^\\/]+(?=[\\/])/.exec(file)?.[0]
}

/** Returns the folder of a dependency, as Node finds it. An optional one exists only on the systems that it is for. */
function find(name: string, from: string): string | undefined {
  const folder = join(from, 'node_modules', name)
  if (existsSync(join(folder, 'package.json'))) return folder
  return dirname(from) === from ? undefined : find(name, dirname(from))
}

/** Returns the packages that are shipped as they are, with all their dependencies. */
function shippedWhole(): Set<string> {
  const shipped = new Set<string>()
  const add = (names: readonly string[], from: string) => {
    for (const name of names) {
      const folder = find(name, from)
      if (folder === undefined || shipped.has(folder)) continue
      shipped.add(folder)
      const { dependencies, optionalDependencies } = describe(folder)
      add(Object.keys({ ...dependencies, ...optionalDependencies }), folder)
    }
  }
  add([...Object.keys(describe(root).dependencies ?? {}), ...DATA], root)
  return shipped
}

function licenseOf(folder: string): [string, string] {
  const { name, version, license, homepage = '' } = describe(folder)
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile() && TEXT.test(entry.name))
  const texts = files.map((entry) => readFileSync(join(folder, entry.name), 'utf8').trim())
  if (texts.length === 0 && !license) throw new Error(`${name} does not say under which licence it may be given away`)
  const text = texts.length > 0 ? texts.join('\n\n') : `${license}\n${homepage}`.trim()
  return [`${name} ${version}`, text]
}

/** Returns the licences as one text. `bundled` contains the folders of the packages whose files are in the build. */
export function licensesText(bundled: Iterable<string>): string {
  const packages = new Map([...shippedWhole(), ...bundled].map(licenseOf))
  const line = '='.repeat(80)
  return [...packages]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([title, text]) => `${line}\n${title}\n${line}\n\n${text}\n`)
    .join('\n')
}
