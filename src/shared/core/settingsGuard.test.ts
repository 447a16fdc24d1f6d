/*
 * Checks which setting changes need a confirmation, when a page may raise one, and how quiet hours
 * and a language change take hold over time. The time is a plain number passed to the calls, so
 * the tests step to either side of a limit without waiting. The policy, the board and the keeper
 * hold state, so their assertions build on the calls before them, and moving one can change the
 * results that follow.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toDesktopSettings } from './desktopSettings.ts'
import { defaultSettings } from './settings.ts'
import {
  calmForSettingQuestion,
  isSettingsPage,
  QuietHoursBoard,
  readQuietHours,
  SettingAskPolicy,
  SiteLangKeeper,
  sensitiveSettings,
  tooManySensitive,
} from './settingsGuard.ts'

const MINUTE = 60_000

test('only a change that weakens something is asked about', () => {
  // The saved clipboard shortcut lets the patches below replace it, repeat it and clear it. Only
  // the replacement needs a question.
  const before = toDesktopSettings({ ...defaultSettings(), clipboardShortcut: 'Alt+Shift+V' }, { explorerMenu: false })
  for (const [patch, settings] of [
    [{ autoUpdate: false, camera: 'allow' }, ['autoUpdate', 'camera']],
    [
      { explorerMenu: true, microphone: 'allow', kivoCliAutoUpdate: false, pinnedTitles: true },
      ['pinnedTitles', 'kivoCliAutoUpdate', 'microphone', 'explorerMenu'],
    ],
    [
      { openAtLogin: true, dictateShortcut: 'F8', clipboardShortcut: 'F7' },
      ['openAtLogin', 'clipboardShortcut', 'dictateShortcut'],
    ],
    [{ autoUpdate: true, openAtLogin: false, pinnedTitles: false, camera: 'deny', microphone: 'ask' }, []],
    [{ clipboardShortcut: 'Alt+Shift+V', dictateShortcut: null, quickShortcut: 'F6', explorerMenu: false }, []],
    [{ clipboardShortcut: null, badge: false }, []],
  ] as const) {
    // The result follows the table in `sensitiveSettings`, not the patch. The second patch names
    // `explorerMenu` first, but it comes out last.
    const changes = sensitiveSettings(before, patch)
    assert.deepEqual(
      changes.map((change) => change.setting),
      settings,
    )
    assert.equal(tooManySensitive(changes), settings.length > 1)
  }
  // These values are already in force, so repeating them changes nothing and raises no question.
  const weakened = { ...before, autoUpdate: false, camera: 'allow', openAtLogin: true } as const
  assert.deepEqual(sensitiveSettings(weakened, { autoUpdate: false, camera: 'allow', openAtLogin: true }), [])
  assert.deepEqual(sensitiveSettings(before, { camera: 'allow' }), [
    { setting: 'camera', title: 'confirm.cameraTitle', body: 'confirm.cameraBody', ok: 'confirm.cameraOk' },
  ])
})

test('a question needs the settings page, a calm moment and a fresh gesture', () => {
  for (const [url, settings] of [
    ['https://site.example/settings/desktop?tab=1#a', true],
    ['https://site.example/settings/desktop/', false],
    ['https://site.example/?/settings/desktop', false],
    ['/settings/desktop', false],
  ] as const) {
    // Query and hash don't count, but a trailing slash makes another path. The address without a
    // scheme can't be parsed, so it has no path to compare.
    assert.equal(isSettingsPage(url), settings, url)
  }
  // No recorded input counts as calm. A pause of 1499 ms is too short, and exactly 1500 ms is
  // enough.
  assert.deepEqual(
    [calmForSettingQuestion(null, 0), calmForSettingQuestion(1, 1500), calmForSettingQuestion(0, 1500)],
    [true, false, true],
  )
  const policy = new SettingAskPolicy()
  assert.equal(policy.verdict(1, 'camera', null, 5000), 'no_gesture')
  // The gesture is 4001 ms old here and 4000 ms old in the next check, which is the last age that
  // passes.
  assert.equal(policy.verdict(1, 'camera', 999, 5000), 'no_gesture')
  assert.equal(policy.verdict(1, 'camera', 1000, 5000), 'ok')
  policy.asked(1)
  // The answer at 5000 uses up gestures of this page up to and including 5000, so the next one
  // must come at 5001 or later.
  policy.answered(1, 'camera', true, 5000)
  assert.equal(policy.verdict(1, 'microphone', 5000, 5001), 'no_gesture', 'one gesture serves one question')
  assert.equal(policy.verdict(1, 'microphone', 5001, 5001), 'ok')
  assert.equal(policy.verdict(2, 'microphone', 4000, 5001), 'ok', 'the answer on another page takes nothing')
})

test('a refusal holds for ten minutes on every page, and questions without a yes are counted until the restart', () => {
  const policy = new SettingAskPolicy()
  // Nine rounds exceed both the limit of 5 per page and the limit of 8 in total. They pass because
  // each yes takes its question off both counts.
  for (let yes = 0; yes < 9; yes++) {
    assert.equal(policy.verdict(1, 'microphone', yes, yes), 'ok')
    policy.asked(1)
    policy.answered(1, 'microphone', true, yes - 1)
  }
  // The refused question stays counted, so page 1 and the total both stand at 1 from here.
  policy.asked(1)
  policy.answered(1, 'camera', false, 0)
  for (const [setting, now, verdict] of [
    ['camera', 10 * MINUTE - 1, 'refused_recently'],
    ['camera', 10 * MINUTE, 'ok'],
    ['microphone', MINUTE, 'ok'],
  ] as const) {
    // Page 2 is asked about, although page 1 got the refusal, because refusals are stored by
    // setting.
    assert.equal(policy.verdict(2, setting, now, now), verdict, `${setting} ${now}`)
  }
  // Four unanswered questions bring page 1 from 1 to 5. The same gesture serves them all, since
  // only an answer uses it up.
  for (let count = 1; count < 5; count++) {
    assert.equal(policy.verdict(1, 'microphone', MINUTE, MINUTE), 'ok')
    policy.asked(1)
  }
  assert.equal(policy.verdict(1, 'microphone', MINUTE, MINUTE), 'too_many')
  // One question on each of three other pages raises the total from 5 to 8. Page 5 is then refused
  // without having asked anything.
  for (const owner of [2, 3, 4]) {
    assert.equal(policy.verdict(owner, 'microphone', MINUTE, MINUTE), 'ok')
    policy.asked(owner)
  }
  assert.equal(policy.verdict(5, 'microphone', MINUTE, MINUTE), 'too_many')
})

test('quiet hours last as long as a page renews them', () => {
  const now = 1_000_000
  for (const [payload, state] of [
    [{ active: true }, { active: true, until: now + 150_000 }],
    [
      { active: true, until: null },
      { active: true, until: now + 150_000 },
    ],
    [
      { active: true, until: now + 60 * MINUTE },
      { active: true, until: now + 150_000 },
    ],
    [
      { active: true, until: now + 1 },
      { active: true, until: now + 1 },
    ],
    [
      { active: true, until: now },
      { active: false, until: 0 },
    ],
    [
      { active: false, until: 'x' },
      { active: false, until: 0 },
    ],
    [{ active: true, until: 'x' }, undefined],
    [{ active: true, until: 5n }, undefined],
    [{ active: true, mode: 1 }, undefined],
    [{ active: 'yes' }, undefined],
    [[], undefined],
    [null, undefined],
  ] as const) {
    // A missing, null or distant end becomes 150 seconds from now, and a nearer one is kept. An
    // inactive state is returned before its end is read, so the 'x' matters only when active.
    assert.deepEqual(readQuietHours(payload, now), state)
  }
  const board = new QuietHoursBoard()
  board.set(1, { active: true, until: 100 })
  board.set(2, { active: true, until: 200 })
  // An end equal to the current time is already over. At 100 the lease of page 1 is dropped and
  // page 2 still answers true. Both leases are gone after 200, so they are set again below.
  assert.deepEqual([board.quiet(99), board.quiet(100), board.quiet(200)], [true, true, false])
  board.set(1, { active: true, until: 400 })
  board.set(2, { active: true, until: 400 })
  board.forget(1)
  assert.equal(board.quiet(300), true)
  board.set(2, { active: false, until: 0 })
  assert.equal(board.quiet(300), false)
})

test('a language of the site is saved once it has stayed for ten seconds', () => {
  const keeper = new SiteLangKeeper()
  assert.equal(keeper.settle(null, 50_000), undefined)
  keeper.seen('en', 100_000)
  keeper.seen('fr', 104_000)
  keeper.seen('en', 108_000)
  // Seeing the same language again doesn't restart the wait. It runs from 108000, when the
  // language last changed, so it ends at 118000.
  keeper.seen('en', 112_000)
  assert.equal(keeper.settle('fr', 117_999), undefined)
  assert.equal(keeper.settle('fr', 118_000), 'en')
  assert.equal(keeper.settle('en', 118_000), undefined)
})
