/**
 * Runs all checks, the fastest ones first: format and lint, types, build, tests. With file names, it runs only the
 * tests in these files. With `--quick`, it skips the stories that start the application.
 */
import { spawn } from 'node:child_process'
import { globSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { build } from './build.ts'

const root = join(import.meta.dirname, '..')
const args = process.argv.slice(2)
const files = args.filter((arg) => !arg.startsWith('--'))
/** The options for Node's test runner, such as `--test-name-pattern=…`. */
const options = args.filter((arg) => arg.startsWith('--test-'))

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

async function test(chosen: readonly string[], atOnce = availableParallelism()): Promise<void> {
  const { code } = await run(
    'Tests',
    process.execPath,
    // If a test fails to clean up, the run must end as a failure and not wait forever for what was left behind.
    ['--test', `--test-concurrency=${atOnce}`, '--test-timeout=300000', '--test-force-exit', ...options, ...chosen],
    true,
  )
  if (code !== 0) process.exit(code)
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

const all = (patterns: string[]) => globSync(patterns, { cwd: root }).sort()
if (files.length > 0) await test(files)
else {
  await test(all(['src/**/*.test.ts', 'runtime/**/*.test.ts', 'scripts/**/*.test.ts', 'dev/**/*.test.ts']))
  // Each story draws a whole desktop. With more of them at the same time, the whole run takes longer.
  if (!args.includes('--quick')) await test(all(['tests/**/*.test.ts']), Math.ceil(availableParallelism() / 2))
}
