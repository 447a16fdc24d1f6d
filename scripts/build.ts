/**
 * Builds `dist/` from `src/`. The place and name of a file decide what it becomes:
 * - `src/main/index.ts` and every `…Worker.ts` or `…-worker.ts` below `src/main`: ES modules in `dist/main`.
 * - `src/bridge/NAME.ts`: a single CommonJS file, because a sandboxed script can't load others.
 * - `NAME.html` in any folder of a page root: a page, with `NAME.ts` and `NAME.css` beside it. All pages of a root are
 *   served from one folder. Styles that `NAME.ts` imports become `NAME.css`, too, so a page may have only one of the two.
 * - `NAME-boot.ts` at the top of a page root: a script that pages run before their first paint.
 * - `NAME-worker.ts` at the top of a page root: a worker that pages start by its address.
 * - `NAME.css` at the top of a page root: a style sheet that several pages share.
 */
import { cpSync, existsSync, globSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { type BuildOptions, build as esbuild, type Plugin } from 'esbuild'
import { PTY_MANIFEST_FILE } from '../src/main/panels/terminalModule.ts'
import { licensesText, packageOf } from './licenses.ts'
import { writePtyManifest } from './ptyManifest.ts'
import { checkForPeople, compileKeys, type KeyTables, releaseKeys } from './releaseKeys.ts'

const root = join(import.meta.dirname, '..')
/** The folders in `src` that contain pages, each with the folder in `dist` from which its pages are served. */
const PAGE_ROOTS = { renderer: 'renderer', panels: 'panels', ocr: 'ocr' }
/** Packages that are loaded from `node_modules` at run time: Electron itself, and packages with files of their own. */
const EXTERNAL = ['electron', 'electron-updater', '@lydell/node-pty']

const common: BuildOptions = {
  bundle: true,
  target: 'es2024',
  sourcemap: 'linked',
  external: EXTERNAL,
  metafile: true,
  logLevel: 'warning',
}

/** The packages whose files are in the build, so their licences must be included. */
const bundled = new Set<string>()

const bundle: typeof esbuild = async (options) => {
  const result = await esbuild(options)
  for (const { inputs } of Object.values(result.metafile?.outputs ?? {})) {
    for (const folder of Object.keys(inputs).map(packageOf)) if (folder) bundled.add(resolve(folder))
  }
  return result
}

function sources(pattern: string): string[] {
  return globSync(pattern, { cwd: root })
    .filter((file) => !file.endsWith('.test.ts') && !file.endsWith('.d.ts'))
    .map((file) => join(root, file))
}

/** Names each output after its source file. Throws if two sources have one name, because one would be overwritten. */
function named(files: readonly string[]): Record<string, string> {
  const entries: Record<string, string> = {}
  for (const file of files) {
    const name = basename(file).replace(/\.[a-z]+$/, '')
    if (entries[name]) throw new Error(`Two sources are called ${name}: ${entries[name]} and ${file}`)
    entries[name] = file
  }
  return entries
}

/**
 * Implements `import { program } from 'worker:MODULE'`, which returns a worker's program as text. Some pages may start
 * a worker only from memory.
 */
const workersAsText: Plugin = {
  name: 'workers as text',
  setup(builder) {
    builder.onResolve({ filter: /^worker:/ }, ({ path, resolveDir }) => ({
      path: path.slice('worker:'.length),
      namespace: 'worker',
      pluginData: resolveDir,
    }))
    builder.onLoad({ filter: /./, namespace: 'worker' }, async ({ path, pluginData }) => {
      const stdin = { contents: `import ${JSON.stringify(path)}`, resolveDir: pluginData }
      const { outputFiles } = await bundle({
        ...common,
        stdin,
        sourcemap: false,
        minify: true,
        format: 'iife',
        write: false,
      })
      return { contents: `export const program = ${JSON.stringify(outputFiles[0]?.text)}` }
    })
  },
}

/** The files that the text recognition page loads beside its scripts, each with its folder below the page. */
const TEXT_ENGINE = {
  'tesseract.js-core/tesseract-core-simd-lstm.js': '',
  'tesseract.js-core/tesseract-core-simd-lstm.wasm': '',
  '@tesseract.js-data/fra/4.0.0_best_int/fra.traineddata.gz': 'lang',
  '@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz': 'lang',
}

function copyTextEngine(target: string): void {
  for (const [name, folder] of Object.entries(TEXT_ENGINE)) {
    const file = join(root, 'node_modules', name)
    cpSync(file, join(target, folder, basename(file)))
    bundled.add(packageOf(file) ?? file)
  }
  cpSync(join(root, 'src/ocr/LICENSES.txt'), join(target, 'LICENSES.txt'))
}

async function buildPages(out: string, folder: string, served: string): Promise<void> {
  const pages = sources(`src/${folder}/**/*.html`)
  if (pages.length === 0) return
  const target = join(out, served)
  mkdirSync(target, { recursive: true })
  for (const page of pages) cpSync(page, join(target, basename(page)))
  const img = join(root, 'src', folder, 'img')
  if (existsSync(img)) cpSync(img, join(target, 'img'), { recursive: true })
  for (const ending of ['.ts', '.css']) {
    const beside = pages.map((page) => page.replace(/\.html$/, ending)).filter((file) => existsSync(file))
    const shared = sources(`src/${folder}/*${ending === '.ts' ? '-{boot,worker}.ts' : '.css'}`)
    const entryPoints = named([...new Set([...beside, ...shared])])
    if (Object.keys(entryPoints).length === 0) continue
    await bundle({
      ...common,
      entryPoints,
      outdir: target,
      format: 'iife',
      platform: 'browser',
      // The code editor is large, and it is read again each time a panel opens.
      minify: folder === 'panels',
      plugins: [workersAsText],
      loader: { '.ttf': 'file', '.woff2': 'file' },
      assetNames: 'fonts/[name]',
    })
  }
}

function filesIn(folder: string): string[] {
  if (!existsSync(folder)) return []
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return entries.map((entry) => relative(folder, join(entry.parentPath, entry.name)))
}

/** Moves each file to its place in one step, chunks first, because another start may be reading there. */
function moveInto(dist: string, out: string): void {
  const made = filesIn(out).sort((a, b) => Number(b.includes('chunks')) - Number(a.includes('chunks')))
  for (const file of made) {
    mkdirSync(dirname(join(dist, file)), { recursive: true })
    renameSync(join(out, file), join(dist, file))
  }
  for (const file of filesIn(dist)) if (!made.includes(file)) rmSync(join(dist, file), { force: true })
}

export interface Wishes {
  dist?: string
  /** The keys that may sign what the application installs, instead of the project's own keys. */
  keys?: Partial<KeyTables>
  /** True for a build that people install. It must contain nothing that only tests need. */
  release?: boolean
}

/** Builds into a temporary folder, so that a failed build changes nothing and a running test never sees half of one. */
export async function build({ dist = join(root, 'dist'), keys = releaseKeys, release }: Wishes = {}): Promise<void> {
  if (release) checkForPeople({ ...releaseKeys, ...keys })
  const out = `${dist}.${process.pid}`
  try {
    const workers = sources('src/main/**/*{Worker,-worker}.ts')
    const index = sources('src/main/index.ts')
    const bridges = sources('src/bridge/*.ts')
    await Promise.all([
      bundle({
        ...common,
        entryPoints: named([...index, ...workers]),
        outdir: join(out, 'main'),
        chunkNames: 'chunks/[name]-[hash]',
        format: 'esm',
        splitting: true,
        platform: 'node',
        plugins: [compileKeys(keys)],
        // Bundled CommonJS packages need `require`, which an ES module doesn't have.
        banner: {
          js: "import { createRequire as kivoRequire } from 'node:module'; const require = kivoRequire(import.meta.url);",
        },
      }),
      bundle({
        ...common,
        entryPoints: named(bridges),
        outdir: join(out, 'bridge'),
        outExtension: { '.js': '.cjs' },
        format: 'cjs',
        platform: 'browser',
      }),
      ...Object.entries(PAGE_ROOTS).map(([folder, served]) => buildPages(out, folder, served)),
    ])
    copyTextEngine(join(out, PAGE_ROOTS.ocr))
    writeFileSync(join(out, 'LICENSES.txt'), licensesText(bundled))
    writePtyManifest(join(root, 'node_modules', '@lydell'), join(out, PTY_MANIFEST_FILE))
    moveInto(dist, out)
  } finally {
    rmSync(out, { recursive: true, force: true })
  }
}

if (import.meta.main) await build({ release: process.argv.includes('--release') })
