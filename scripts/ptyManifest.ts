/**
 * Writes the list of the files in the terminals' native module: `node scripts/ptyManifest.ts FOLDER FILE`. The folder
 * contains the module with its native parts as they are shipped. An installed application compares its own files with
 * this list.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { ptyEntries } from '../src/main/panels/terminalModule.ts'
import { PTY_MODULE, readPtyManifest } from '../src/shared/panels/terminalFiles.ts'

const root = join(import.meta.dirname, '..')

export function writePtyManifest(folder: string, file: string): void {
  const entries = ptyEntries(folder)
  const odd = entries.find(({ kind }) => kind === 'link' || kind === 'other')
  if (odd) throw new Error(`${odd.path} is no regular file, and no installation would accept it`)
  const { version } = JSON.parse(readFileSync(join(folder, 'node-pty', 'package.json'), 'utf8'))
  const manifest = {
    version: 2,
    module: PTY_MODULE,
    moduleVersion: version,
    files: Object.fromEntries(entries.flatMap((entry) => (entry.kind === 'file' ? [[entry.path, entry.digest]] : []))),
    packageJsons: Object.fromEntries(
      entries.flatMap((entry) => (entry.kind === 'package' ? [[entry.path, entry.fields]] : [])),
    ),
  }
  if (!readPtyManifest(manifest)) throw new Error(`${folder} does not hold ${PTY_MODULE}`)
  writeFileSync(file, `${JSON.stringify(manifest, null, 1)}\n`)
}

if (import.meta.main) {
  const [, , folder = join(root, 'node_modules/@lydell'), file = join(root, 'dist/pty-manifest.json')] = process.argv
  writePtyManifest(resolve(folder), resolve(file))
}
