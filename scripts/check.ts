/**
 * All checks, in the order in which they are quickest to fail: format and lint, types, build, tests.
 * With file names only the tests in those files run; with `--quick` everything but the stories that start the application.
 */
import { spawn } from 'node:child_process'
import { globSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { build } from './build.ts'

const root = join(import.meta.dirname, '..')
const args = process.argv.slice(2)
const files = args.filter((arg) => !arg.startsWith('--'))

interface Outcome {
  name: string
  code: number
  text: string
}

function run(name: string, command: string, commandArgs: readonly string[], shown = false): Promise<Outcome> {
  return new Promise((resolve) => {
    const child = spawn(command, commandArgs, {
      cwd: root,
      stdio: ['ignore', shown ? 'inherit' : 'pipe', shown ? 'inherit' : 'pipe'],
    })
    let text = ''
    child.stdout?.on('data', (chunk) => {
      text += chunk
    })
    child.stderr?.on('data', (chunk) => {
      text += chunk
    })
    child.on('error', (error) => resolve({ name, code: 1, text: String(error) }))
    child.on('close', (code) => resolve({ name, code: code ?? 1, text }))
  })
}

function stopOn(outcomes: readonly Outcome[]): void {
  const failed = outcomes.filter((outcome) => outcome.code !== 0)
  for (const { name, text } of failed) console.error(`\n${name} failed:\n${text}`)
  if (failed.length > 0) process.exit(1)
}

if (files.length === 0) {
  stopOn(
    await Promise.all([
      run('Format and lint', 'biome', ['ci', '--max-diagnostics=40', '--colors=off', '.']),
      run('Types', 'tsc', ['--noEmit', '--pretty', 'false']),
    ]),
  )
  console.log('Format, lint and types: sound.')
}
await build()

const modules = globSync(['src/**/*.test.ts', 'runtime/**/*.test.ts', 'scripts/**/*.test.ts', 'dev/**/*.test.ts'], {
  cwd: root,
})
const stories = args.includes('--quick') ? [] : globSync('tests/**/*.test.ts', { cwd: root })
const chosen = files.length > 0 ? files : [...modules, ...stories].sort()
const tests = await run(
  'Tests',
  process.execPath,
  // A failed clean-up must end as a failure, not as a process that waits for ever for what it left behind.
  ['--test', `--test-concurrency=${availableParallelism()}`, '--test-timeout=300000', '--test-force-exit', ...chosen],
  true,
)
process.exit(tests.code)
