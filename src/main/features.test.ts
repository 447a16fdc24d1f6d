import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { dirname, join, normalize, sep } from 'node:path'
import { test } from 'node:test'

/**
 * The folders whose code a folder may load besides its own. `wiring` may load all, because it connects the components.
 */
const ALSO: Readonly<Record<string, readonly string[]>> = { routes: ['app'] }

/** Returns what a file loads at run time. The linter ensures that an import of types says `import type`. */
function loadedBy(file: string): string[] {
  const text = readFileSync(join(import.meta.dirname, file), 'utf8')
  const imports = text.matchAll(/^(?:import|export)(?! type\b)[^'\n]*(?:\{[^}]*\}[^'\n]*)?'(\.[^']+)'/gm)
  return [...imports].map(([, path = '']) => normalize(join(dirname(file), path)))
}

test('a feature names the types of others, and gets their code through its dependencies', () => {
  const files = globSync('*/**/*.ts', { cwd: import.meta.dirname, exclude: ['wiring/**', '**/*.test.ts'] })
  assert.ok(files.length > 100, 'The features were not found.')
  const crossings = files.flatMap((file) => {
    const feature = file.split(sep)[0] ?? ''
    const open = [feature, 'core', '..', ...(ALSO[feature] ?? [])]
    return loadedBy(file)
      .filter((path) => !open.includes(path.split(sep)[0] ?? ''))
      .map((path) => `${file} loads ${path}`)
  })
  assert.deepEqual(crossings, [])
})
