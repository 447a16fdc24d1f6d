/**
 * Prepares the release of Kivo CLI that the application includes: `node scripts/shipKivoCli.ts FOLDER`. The folder
 * contains a signed release. `kivo-cli.json` names the release and its files for each system. There are none for macOS.
 */
import { cpSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { readBundle } from '../src/main/onboarding/kivoInstall.ts'
import { KIVO_RELEASE_KEYS, verifiedBinary } from '../src/main/onboarding/kivoRelease.ts'

export interface ShippedRelease {
  readonly version: string
  readonly systems: Readonly<Record<string, Readonly<Record<string, ShippedBuild>>>>
}

interface ShippedBuild {
  readonly file: string
  readonly sha256: string
  readonly binary_sha256: string
}

const root = join(import.meta.dirname, '..')

/** Fills a folder for each system below `to`. Throws before it writes anything if the release is a wrong one. */
export function shipKivoCli(from: string, to: string, { version, systems }: ShippedRelease, keys: readonly string[]) {
  const release = readBundle(from, keys)
  if ('error' in release) throw new Error(release.error)
  const { manifest } = release
  if (manifest.version !== version) throw new Error(`This is ${manifest.version}, and ${version} is to be shipped`)
  const builds = Object.entries(systems).flatMap(([system, targets]) =>
    Object.entries(targets).map(([target, build]) => ({ system, target, build })),
  )
  for (const { target, build } of builds) {
    const artifact = manifest.platforms[target]
    const same = (['file', 'sha256', 'binary_sha256'] as const).every((member) => artifact?.[member] === build[member])
    if (!artifact || !same) throw new Error(`${target} is not the build that is to be shipped`)
    verifiedBinary(artifact, readFileSync(join(from, build.file)))
  }
  for (const system of Object.keys(systems)) rmSync(join(to, system), { recursive: true, force: true })
  for (const { system, build } of builds) {
    mkdirSync(join(to, system), { recursive: true })
    for (const file of ['manifest.json', 'manifest.json.sig', build.file])
      cpSync(join(from, file), join(to, system, file))
  }
}

if (import.meta.main) {
  const [, , from = '.'] = process.argv
  const shipped: ShippedRelease = JSON.parse(readFileSync(join(root, 'kivo-cli.json'), 'utf8'))
  shipKivoCli(resolve(from), join(root, '.cache', 'kivo-cli'), shipped, KIVO_RELEASE_KEYS)
}
