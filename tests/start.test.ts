import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'

const root = join(import.meta.dirname, '..')

test('the command of the README starts the application, and a picture of it shows the site', () => {
  const picture = join(root, '.test-output', 'start.png')
  mkdirSync(join(root, '.test-output'), { recursive: true })
  rmSync(picture, { force: true })
  const done = spawnSync('npm', ['start', '--', '--screenshot', picture], { cwd: root, encoding: 'utf8' })
  assert.equal(done.status, 0, done.stderr)
  assert.equal(readFileSync(picture).subarray(1, 4).toString(), 'PNG')
})
