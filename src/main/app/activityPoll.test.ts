/*
 * Checks with mocked timers that a poll refreshes the menus once when the tray or the application
 * menu lists other busy folders than `menus` does.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Application } from '../application.ts'
import { ActivityPoll } from './activityPoll.ts'

test('a menu that was built while the agent worked for a moment stops calling the folder busy', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] })
  // Only macOS has a permanent application menu besides the tray.
  t.mock.property(process, 'platform', 'darwin')
  const tray = { busyFolders: [] as string[], setRemote() {} }
  const appMenu = { busyFolders: [] as string[] }
  let refreshed = 0
  const refresh = () => {
    refreshed++
    tray.busyFolders = []
    appMenu.busyFolders = []
  }
  const keepAwake = { refresh() {} }
  const application = {
    appMenu,
    tray,
    menus: { busyFolders: [], refresh },
    keepAwake,
    windows: { all: [] },
  }
  new ActivityPoll(application as unknown as Application).start()
  t.mock.timers.tick(3000)
  assert.equal(refreshed, 0)
  for (const [times, menu] of [tray, appMenu].entries()) {
    menu.busyFolders = ['/work/shop']
    // The 3000 ms cover four polls of 700 ms. The first sees `/work/shop` against an empty list
    // and refreshes, which empties both menus, so the other three find nothing to do and the count
    // rises by one.
    t.mock.timers.tick(3000)
    assert.equal(refreshed, times + 1)
  }
})
