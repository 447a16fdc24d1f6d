/*
 * Checks that states survive a start at which the stored file can't be read. startWhileHeld builds
 * a ViewStates while the read fails, and each test then picks what happens before release(): a
 * change in the first, a read in the second.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../core/testFolder.ts'
import { ViewStates } from './viewState.ts'

/** Starts while another program holds the file, which a folder in its place stands for. Then the program lets it go. */
function startWhileHeld(folders: object) {
  const dir = newFolder('panels')
  const file = join(dir, 'code-panels.json')
  mkdirSync(file)
  const states = new ViewStates(dir)
  return {
    states,
    release: () => {
      rmSync(file, { recursive: true })
      writeFileSync(file, JSON.stringify({ version: 1, folders }))
    },
    saved: () => JSON.parse(readFileSync(file, 'utf8')).folders,
  }
}

const shop = { git: { message: 'Draft' }, explorer: { expanded: ['src'] } }

test('a file that another program held at the start loses nothing when it is written', () => {
  const { states, release, saved } = startWhileHeld({ '/site': { git: { message: 'Other' } }, '/shop': shop })
  states.set('/shop', 'explorer', { expanded: ['docs'] })
  release()
  // set() only starts a timer of 1.5 seconds. This call stops it and writes at once, after merging
  // the file: '/shop' gets its git draft back, while the newer explorer state stays.
  states.save()
  assert.deepEqual(saved(), {
    '/site': { git: { message: 'Other' } },
    '/shop': { git: { message: 'Draft' }, explorer: { expanded: ['docs'] } },
  })
})

test('a panel gets its state as soon as the file can be read', () => {
  const { states, release } = startWhileHeld({ '/shop': shop })
  assert.equal(states.get('/shop', 'git'), null)
  release()
  assert.deepEqual(states.get('/shop', 'git'), { message: 'Draft' })
})
