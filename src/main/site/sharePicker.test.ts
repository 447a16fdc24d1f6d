/*
 * Runs the real picker with a fake window and fake sources. `picker` builds the pair, `ask` starts
 * a request and waits until the window opens, and the tests then act as the person through
 * `answer` or `close`. They compare the state that the window would show and the value that `pick`
 * resolves to.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ShareState } from '../../shared/windows/localPage.ts'
import { LIGHT } from '../../shared/windows/palette.ts'
import type { ScreenPicture } from '../capture/renderEdited.ts'
import { type PlatformSource, SharePicker, type SharePickerDeps } from './sharePicker.ts'

const PAGE = 7

/**
 * Has just the four methods that the picker calls. `toJPEG` writes the size as text, so a test can
 * read from a thumbnail how it was scaled.
 */
function picture(width = 480, height = 300): ScreenPicture {
  const known: Partial<ScreenPicture> = {
    isEmpty: () => width === 0,
    getSize: () => ({ width, height }),
    resize: (size) => picture(size.width, size.height),
    toJPEG: () => Buffer.from(`${width}x${height}`),
  }
  return known as ScreenPicture
}

const source = (id: string, name = id, thumbnail = picture()): PlatformSource => ({ id, name, thumbnail })

/** Creates a picker whose window only records its state. */
function picker(sources: readonly PlatformSource[], deps: Partial<SharePickerDeps> = {}) {
  const window = { state: () => undefined as ShareState | undefined, close: () => {}, isOpen: false }
  const made = new SharePicker({
    lang: 'fr',
    platform: 'linux',
    colors: () => LIGHT,
    ownMediaSourceIds: () => ['window:100:1'],
    getSources: async () => sources,
    mayRecordScreen: async () => true,
    window: ({ state, onClosed }) => {
      // The picker hands over its callbacks while it is being constructed. They replace the
      // placeholders in the object that the tests hold, so `window.state()` reads the current
      // request.
      Object.assign(window, { state, close: onClosed })
      return {
        open: () => {
          window.isOpen = true
          return true
        },
        isPage: (id) => id === PAGE,
        destroy: () => {
          window.isOpen = false
        },
      }
    },
    ...deps,
  })
  /** Starts a request, and resolves when the picker's window is open. */
  const ask = async (audio = false) => {
    const choice = made.pick(undefined, audio)
    // `pick` awaits the recording check and the list before it opens the window, so the event loop
    // has to turn first.
    while (!window.isOpen) await new Promise(setImmediate)
    return { choice, state: window.state() as ShareState }
  }
  return { picker: made, window, ask }
}

test('every screen is offered, and thirty windows of other programs that show something', async () => {
  const windows = Array.from({ length: 40 }, (_, n) => source(`window:${n + 1}:0`, n === 0 ? 'x'.repeat(200) : `w${n}`))
  // The first three are left out: `window:100:0` belongs to this application although its own id
  // ends in 1, one name is blank, and one picture is empty. A screen stays even without a picture.
  const { picker: made, ask } = picker([
    source('window:100:0', 'Kivo'),
    source('window:200:0', ' '),
    source('window:300:0', 'empty', picture(0, 0)),
    ...windows,
    source('screen:0:0', 'Screen 1', picture(300, 480)),
    source('screen:1:0', 'Screen 2', picture(0, 0)),
  ])
  const { choice, state } = await ask(true)
  assert.deepEqual(
    state.sources.map(({ id }) => id),
    ['screen:0:0', 'screen:1:0', ...windows.slice(0, 30).map(({ id }) => id)],
  )
  const [first, second, third] = state.sources
  assert.deepEqual([first?.name, second?.name, third?.name.length], ['Écran 1', 'Écran 2', 120])
  // The longer side shrinks from 480 to 360, a factor of 0.75, so 300 becomes 225.
  const thumb = `data:image/jpeg;base64,${Buffer.from('225x360').toString('base64')}`
  assert.deepEqual([first?.thumb, second?.thumb], [thumb, ''])
  assert.equal(state.audio, false)

  // During a request, another page's request is refused and another page's answer is ignored.
  assert.equal(await made.pick(undefined, false), undefined)
  made.answer(PAGE + 1, { id: 'screen:1:0' })
  made.answer(PAGE, { id: 'screen:0:0', audio: true })
  assert.deepEqual(await choice, { source: { id: 'screen:0:0', name: 'Screen 1' }, audio: false })
})

test('what the person chose in the system’s own list is offered, though it has no name', async () => {
  for (const [platform, names] of [
    ['linux', ['Fenêtre']],
    ['win32', []],
  ] as const) {
    // Each platform gets a new picker, because the request stays unanswered and would keep a
    // shared one busy.
    const { choice, state } = await picker([source('window:1:0', '')], { platform }).ask()
    assert.deepEqual(
      state.sources.map(({ name }) => name),
      names,
      platform,
    )
    choice.catch(() => {})
  }
})

test('the sound of the computer goes with it on Windows, when the page wants it and the person too', async () => {
  for (const [wanted, ticked, goes] of [
    [true, true, true],
    [true, false, false],
    [false, true, false],
  ] as const) {
    const { picker: made, ask } = picker([source('screen:0:0')], { platform: 'win32' })
    const { choice, state } = await ask(wanted)
    assert.deepEqual([state.audio, state.sources[0]?.name], [wanted, 'Écran entier'])
    made.answer(PAGE, { id: 'screen:0:0', audio: ticked })
    assert.equal((await choice)?.audio, goes)
  }
})

test('whatever else happens is a no, and the next request is asked again', async (t) => {
  // Only `setTimeout` is faked. The `setImmediate` loop in `ask` has to stay real, or it would not
  // see the window open.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let sources = async () => [source('screen:0:0')]
  const { picker: made, window, ask } = picker([], { getSources: () => sources() })
  // In order: a refusal, an id that was not offered, a closed window, and two minutes without an
  // answer.
  const ends = [
    () => made.answer(PAGE, null),
    () => made.answer(PAGE, { id: 'window:100:1', audio: true }),
    () => window.close(),
    () => t.mock.timers.tick(120_000),
  ]
  for (const end of ends) {
    const { choice } = await ask()
    end()
    assert.equal(await choice, undefined, String(end))
    assert.equal(window.isOpen, false)
  }
  // The picker reaches `sources` through a closure, so the next request uses this one. The window
  // opens even though the list fails.
  sources = () => Promise.reject(new Error('no portal'))
  const { choice, state } = await ask()
  assert.deepEqual(state.sources, [])
  window.close()
  await choice
  assert.equal(made.busy, false)
})
