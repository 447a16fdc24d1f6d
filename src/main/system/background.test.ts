/*
 * Runs BackgroundWork against fake windows and notifications, on mocked timers that move only when
 * a test passes time. Each test gets its own setup from one helper, feeds in activity lists the
 * way a page would, advances the clock and compares what was recorded. The helper also hands out a
 * mutable state object, so a test can change focus, settings or other work between two steps. The
 * times are chosen around the delays in the code under test, so changing those delays can break
 * the expectations.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { defaultSettings } from '../../shared/core/settings.ts'
import type { ActivityKind } from '../../shared/system/activity.ts'
import { BackgroundWork, type BackgroundWorkDeps, type ProgressWindow } from './background.ts'

const answer = (id: string, kind: ActivityKind = 'answer') => ({ id, kind })

class Window implements ProgressWindow {
  readonly bars: string[] = []
  readonly broken: boolean

  constructor(broken = false) {
    this.broken = broken
  }

  isDestroyed(): boolean {
    return false
  }

  setProgressBar(value: number, { mode }: { mode: string }): void {
    // Throws before recording, so a broken window's list stays empty.
    if (this.broken) throw new Error('No taskbar')
    this.bars.push(`${mode} ${value}`)
  }
}

/** Builds the background work on a clock that the test controls. */
function desk(t: TestContext, changes: Partial<BackgroundWorkDeps> = {}) {
  t.mock.timers.enable({ apis: ['Date', 'setTimeout', 'setInterval'], now: 1_000_000 })
  const now = { focused: false, codeBusy: false, notifications: true, siteTold: '' }
  // The failing window comes first, so a bar on the second one also proves that one window's error
  // doesn't end the loop. Tests therefore look at index 1.
  const windows = [new Window(true), new Window()]
  const lines: (string | null)[] = []
  const notices: string[] = []
  const opened: string[] = []
  const announced: string[] = []
  const background = new BackgroundWork({
    lang: 'en',
    platform: 'linux',
    settings: { get: () => ({ ...defaultSettings(), notifications: now.notifications }) },
    notifications: {
      notice: ({ body, silent, onClick }) => {
        assert.equal(silent, false)
        notices.push(body)
        // Clicks at once, so `opened` gets the path of each notice that is told.
        onClick?.()
        return () => {}
      },
      siteNotified: (path) => path === now.siteTold,
    },
    windows: {
      // Builds the list on every read, so a window that a test pushes later is seen by the next
      // update.
      get all() {
        return windows.map((win) => ({ win }))
      },
    },
    showLine: (line) => lines.push(line),
    appFocused: () => now.focused,
    codeBusy: () => now.codeBusy,
    openPage: (path) => opened.push(path),
    announceUpdate: (version) => announced.push(version),
    ...changes,
  })
  // Ticks fall on multiples of two seconds from here, which the exact times in the tests rely on.
  background.start()
  return { background, now, windows, lines, notices, opened, announced, pass: (ms: number) => t.mock.timers.tick(ms) }
}

test('the end of a work is told once, and leads to it', (t) => {
  const { background, notices, opened, pass } = desk(t)
  background.update(1, [answer('short'), answer('long')])
  pass(10_000)
  background.update(1, [answer('long')])
  pass(10_000)
  background.update(1, [])
  // One millisecond short of the delay. The answer that ran for 10 seconds is silent by now, and
  // the one of 20 seconds is still pending.
  pass(1499)
  assert.deepEqual(notices, [])
  pass(60_000)
  assert.deepEqual(notices, ['Your answer is ready.'])
  assert.deepEqual(opened, ['/c/long'])
})

test('nobody is told of what they see, have heard, do not want to hear, or what is not done', (t) => {
  const { background, now, notices, pass } = desk(t)
  const finish = (before: () => void = () => {}) => {
    background.update(1, [answer('a', 'research')])
    pass(20_000)
    background.update(1, [])
    // Runs after the work has ended but before its delayed check, which reads focus, settings and
    // the site's notices only then.
    before()
    pass(5000)
  }
  for (const [name, before, after] of [
    ['the application is in front', () => (now.focused = true), () => (now.focused = false)],
    ['notifications are off', () => (now.notifications = false), () => (now.notifications = true)],
    ['the site has told of it', () => (now.siteTold = '/c/a'), () => (now.siteTold = '')],
    [
      'the page follows it again',
      () => {
        pass(1000)
        background.update(1, [answer('a', 'research')])
      },
      () => background.forget(1),
    ],
  ] as const) {
    finish(before)
    after()
    pass(5000)
    assert.deepEqual(notices, [], name)
  }
  // With every condition reset, the same steps do give a notice, so the silence above came from
  // the conditions.
  finish()
  assert.deepEqual(notices, ['The deep research is done.'])
})

test('a page that goes on ending works tells of ten a minute', (t) => {
  const { background, notices, pass } = desk(t)
  const works = Array.from({ length: 20 }, (_, index) => answer(`${index}`, 'image'))
  for (let round = 0; round < 4; round++) {
    background.update(1, works)
    pass(5000)
    background.update(1, [])
    pass(1500)
  }
  // Four rounds of 20 works take 26 seconds, so all 80 endings fall into one window of the rate
  // limit.
  assert.equal(notices.length, 10)
  pass(60_000)
  background.update(1, works.slice(0, 2))
  pass(5000)
  background.update(1, [])
  pass(1500)
  assert.equal(notices.length, 12)
})

test('tray and taskbar follow the work, however often a page reports, and rest when nothing changes', (t) => {
  const { background, windows, lines, pass } = desk(t)
  const [, window] = windows
  pass(60_000)
  assert.deepEqual([lines, window?.bars], [[], []])

  for (let at = 0; at < 100; at++) {
    background.update(1, at % 2 === 0 ? [answer('a')] : [])
    pass(1)
  }
  background.update(1, [answer('a')])
  pass(100)
  // The first report starts a timer of 100 ms that the other 99 share, and the report after the
  // loop starts a second one.
  assert.ok(lines.length <= 3, `${lines.length} lines`)
  assert.equal(window?.bars.at(-1), 'normal 0.05')
  pass(30_000)
  assert.equal(window?.bars.at(-1), 'normal 0.29')

  const late = new Window()
  windows.push(late)
  pass(2000)
  // Exactly one tick falls into these two seconds. The new window has no stored value, so it
  // differs from the current one and is set.
  assert.equal(late.bars.length, 1, 'a window that was opened meanwhile has a bar as well')
  background.forget(1)
  pass(100)
  const shown = lines.length
  assert.deepEqual([lines.at(-1), window?.bars.at(-1), late.bars.at(-1)], [null, 'none -1', 'none -1'])
  pass(60_000)
  assert.equal(lines.length, shown)
})

test('on Windows a bar is set when work begins and when it ends', (t) => {
  const { background, windows, pass } = desk(t, { platform: 'win32' })
  background.update(1, [answer('a')])
  pass(60_000)
  background.update(1, [answer('a'), answer('b')])
  pass(60_000)
  background.update(1, [])
  pass(60_000)
  // The value stays at 1 while anything runs, so neither the ticks nor the second activity set the
  // bar again.
  assert.deepEqual(windows[1]?.bars, ['indeterminate 1', 'none -1'])
})

test('a bar comes back when the taskbar button was made anew, and only while something runs', (t) => {
  const { background, windows, pass } = desk(t, { platform: 'win32' })
  const [, window] = windows
  assert.ok(window)
  background.update(1, [answer('a')])
  pass(1000)
  background.restoreBar(window)
  pass(1000)
  assert.deepEqual(window.bars, ['indeterminate 1', 'indeterminate 1'])
  background.update(1, [])
  pass(1000)
  background.restoreBar(window)
  pass(1000)
  // Restoring while idle only drops the stored value. A missing value counts as -1, so no second
  // `none -1` follows.
  assert.deepEqual(window.bars.slice(2), ['none -1'])
})

test('an update is offered once nobody works, and each version once', (t) => {
  const { background, now, announced, pass } = desk(t)
  now.codeBusy = true
  background.updateReady('2.0.0')
  pass(60_000)
  now.codeBusy = false
  pass(10_000)
  background.update(1, [answer('a')])
  background.update(1, [])
  pass(16_000)
  // The short answer restarts the quiet time at 70 seconds. At 86 seconds only 16 have passed,
  // although the other work ended 26 seconds ago.
  assert.deepEqual(announced, [])
  assert.equal(background.announcedUpdate, undefined)
  pass(6000)
  assert.deepEqual(announced, ['2.0.0'])

  background.updateReady('2.0.0')
  pass(60_000)
  assert.deepEqual(announced, ['2.0.0'])
  background.update(1, [answer('a', 'call')])
  background.updateReady('2.1.0')
  // The call never ends, so there is no quiet moment. The update is still announced once it has
  // waited for two hours, and this stops two seconds before that.
  pass(2 * 3_600_000 - 2000)
  assert.equal(background.announcedUpdate, '2.0.0')
  pass(4000)
  assert.equal(background.announcedUpdate, '2.1.0')
})
