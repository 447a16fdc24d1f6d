/*
 * Drives a `NotificationCenter` with fake system notifications, in place of Electron's. The
 * `center` helper builds one with its own switches and logs: `shown` keeps the notifications in
 * order of creation, `told` the events sent back to pages as "owner id type", and `activated` the
 * paths that clicks open. The tests raise notifications through `site` or `notice`, emit system
 * events on entries of `shown`, and compare the logs. `shown` only grows, so an index into it
 * stays valid throughout a test.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'

import { recordOf } from '../../shared/core/json.ts'
import { defaultSettings } from '../../shared/core/settings.ts'
import {
  type NativeNotification,
  NotificationCenter,
  type NotificationCenterDeps,
  type NotificationContent,
} from './notifications.ts'

/** A system notification. As in Electron, `close()` emits the `close` event. */
class Shown extends EventEmitter implements NativeNotification {
  readonly content: NotificationContent
  open = false

  constructor(content: NotificationContent) {
    super()
    this.content = content
  }

  show(): void {
    this.open = true
  }

  /**
   * Emits synchronously, so the centre's `close` listener has run before this returns. A test that
   * emits `close` itself leaves `open` unchanged.
   */
  close(): void {
    this.open = false
    this.emit('close')
  }
}

function center(changes: Partial<NotificationCenterDeps> = {}) {
  // The dependencies read this object at each call, so a test can flip a switch after the centre
  // is built.
  const state = { enabled: true, quiet: false }
  const shown: Shown[] = []
  const told: string[] = []
  const activated: (string | undefined)[] = []
  const notifications = new NotificationCenter({
    settings: { get: () => ({ ...defaultSettings(), notifications: state.enabled }) },
    quietHours: { quiet: () => state.quiet },
    onActivate: (path) => activated.push(path),
    isSupported: () => true,
    create(content) {
      const native = new Shown(content)
      shown.push(native)
      return native
    },
    send: (owner, _channel, event) => {
      const { id, type } = recordOf(event)
      told.push(`${owner} ${id} ${type}`)
    },
    platform: 'darwin',
    ...changes,
  })
  const site = (id: string, { title = 'Réponse', tag = '', owner = 1, path = undefined as string | undefined } = {}) =>
    notifications.fromSite({ id, title, body: '', tag, silent: false, url: '' }, path, owner)
  const open = () => shown.filter((one) => one.open).map(({ content }) => content.title)
  return { notifications, state, shown, told, activated, site, open }
}

test('the site shows twenty a minute, and learns what became of each', (t) => {
  t.mock.timers.enable({ apis: ['Date'] })
  const { state, told, shown, activated, site } = center()
  state.enabled = false
  site('off')
  state.enabled = true
  // Owners alternate, which shows that pages share one limit. The notification `off` didn't use up
  // a place, because the settings are checked before the rate. So n1 to n20 pass and n21, of owner
  // 21 % 2 + 1 = 2, fails.
  for (let nth = 1; nth <= 21; nth++) site(`n${nth}`, { owner: (nth % 2) + 1, path: `/c/${nth}` })
  assert.equal(shown.length, 20)
  // `splice(0)` also empties the log, so the last assertion sees only what follows.
  assert.deepEqual(told.splice(0), ['1 off error', '2 n21 error'])
  t.mock.timers.tick(60_000)
  site('later', { title: '' })
  assert.equal(shown.at(-1)?.content.title, 'Kivo Desktop')

  shown[4]?.emit('click')
  // A click doesn't end a site's notification, so a later failure is still reported to the page.
  shown[4]?.emit('failed', {}, 'no daemon')
  assert.deepEqual(activated, ['/c/5'])
  assert.deepEqual(told, ['2 n5 click', '2 n5 error'])
})

test('a notification takes the place of its page’s last one with the same tag', () => {
  const { told, site, open, notifications } = center()
  site('a', { title: 'A', tag: 't' })
  site('b', { title: 'B', tag: 't', owner: 2 })
  // Replaces A, which has the same owner and tag, but not B, which belongs to page 2. D and E have
  // an empty tag, which never replaces anything.
  site('c', { title: 'C', tag: 't' })
  site('d', { title: 'D' })
  site('e', { title: 'E' })
  assert.deepEqual(open(), ['B', 'C', 'D', 'E'])
  notifications.close('c')
  // The first call removed the entry, so this one finds nothing to close and the page hears of it
  // once.
  notifications.close('c')
  assert.deepEqual(told, ['1 a close', '1 c close'])
})

test('the application and the site do not tell the same thing twice', (t) => {
  t.mock.timers.enable({ apis: ['Date'] })
  const { told, site, open, notifications } = center()
  const done = /^Kivo a fini/
  site('first', { title: 'Kivo a fini : boutique', path: '/c/1' })
  t.mock.timers.tick(10_000)
  // Exactly 10 s have passed. `siteShowedRecently` includes its limit, so 10,000 matches and 9,999
  // doesn't; `siteNotified` excludes it, so 10,000 fails while the default of 15 s passes.
  assert.deepEqual(
    [
      notifications.siteShowedRecently(1, done, 10_000),
      notifications.siteShowedRecently(1, done, 9999),
      notifications.siteShowedRecently(2, done, 10_000),
      notifications.siteNotified('/c/1'),
      notifications.siteNotified('/c/1', 10_000),
      notifications.siteNotified('/c/2'),
    ],
    [true, false, false, true, false, false],
  )
  notifications.suppressSite(1, done, 30_000)
  site('held', { title: 'Kivo a fini encore' })
  site('other', { title: 'Kivo a fini ailleurs', owner: 2 })
  site('else', { title: 'Autre chose' })
  assert.deepEqual(told, ['1 held close'])
  // A suppression ends at exactly 30 s, so `after` is shown. The title of `held` was never
  // recorded, because it was suppressed first.
  t.mock.timers.tick(30_000)
  assert.equal(notifications.siteShowedRecently(1, /encore/, 60_000), false)
  site('after', { title: 'Kivo a fini enfin' })
  assert.deepEqual(open().slice(1), ['Kivo a fini ailleurs', 'Autre chose', 'Kivo a fini enfin'])
})

test('the application’s notices respect the switch and quiet hours unless they must be seen', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { state, shown, activated, open, notifications } = center()
  const ran: string[] = []
  const actions = ['Un', 'Deux', 'Trois'].map((text) => ({ text, run: () => ran.push(text) }))
  state.quiet = true
  // A notice that is held back still returns a function, which can be called without effect.
  notifications.notice({ title: 'Calme', body: '' })()
  notifications.notice({ title: 'Important', body: '', always: true, actions })
  state.quiet = false
  const remove = notifications.notice({ title: 'Prêt', body: '' })
  notifications.notice({ title: 'Fini', body: '', onClick: () => ran.push('Fini') })
  assert.deepEqual(open(), ['Important', 'Prêt', 'Fini'])
  assert.deepEqual(
    shown[0]?.content.actions.map(({ text }) => text),
    ['Un', 'Deux'],
  )
  shown[0]?.emit('action', { actionIndex: 1 })
  shown[2]?.emit('click')
  remove()
  assert.deepEqual(open(), ['Important', 'Fini'])
  // Reopens the fake by hand, so that a second `close()` would show. `remove` closes only while
  // the centre still holds the notice.
  if (shown[1]) shown[1].open = true
  remove()
  assert.ok(shown[1]?.open, 'a notice is closed once')
  shown[1]?.emit('click')
  assert.deepEqual([ran, activated], [['Deux', 'Fini'], [undefined]])

  const windows = center({ platform: 'win32' })
  const away = windows.notifications.notice({ title: 'Au centre', body: '', onClick: () => ran.push('Au centre') })
  windows.site('s', { title: 'Du site' })
  // Imitates the move to the notification centre: the event comes, but both notifications stay
  // open and live.
  for (const one of windows.shown) one.emit('close')
  t.mock.timers.tick(24 * 60 * 60_000)
  assert.deepEqual(windows.told, [], 'the page’s notification is in the notification centre')
  away()
  // Here the entry is deleted before the native `close` event comes, and that is how the centre
  // tells a real end from a move on Windows.
  windows.notifications.close('s')
  assert.deepEqual([windows.open(), windows.told], [[], ['1 s close']])

  const linux = center({ platform: 'linux' })
  linux.notifications.notice({ title: 'Choix', body: '', actions })
  assert.deepEqual(linux.shown[0]?.content.actions, [])
})
