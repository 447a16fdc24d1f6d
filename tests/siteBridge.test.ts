/*
 * Runs the Electron story in a child process with its own settings folder, and shows that
 * process's whole output when it fails.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../src/main/core/testFolder.ts'

test('the site’s pages get their bridge, and no other page does', async () => {
  const folder = newFolder('bridge')
  // Node's test runner marks its child processes with this variable, which changes how a nested
  // run reports.
  const { NODE_TEST_CONTEXT: _, ...env } = process.env
  const launch = join(import.meta.dirname, '../runtime/launch.ts')
  const story = spawn(
    process.execPath,
    ['--test-force-exit', launch, join(import.meta.dirname, 'siteBridge/story.ts')],
    {
      env: { ...env, XDG_CONFIG_HOME: folder },
    },
  )
  let output = ''
  for (const stream of [story.stdout, story.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text
    })
  }
  const [code] = await once(story, 'close')
  assert.equal(code, 0, output)
  // A run without tests would also exit with 0.
  assert.match(output, /pass [1-9]/)
})
