/*
 * Drives a real `CaptureFlow` against a fake desktop of two displays, so whole captures run
 * without a screen or Electron. `desk` supplies dependencies that record what the flow does, and
 * the tests then call `pick`, `edited`, `setMode` and `shown` as the overlay pages would. A
 * capture only advances when `pass` moves the mocked timers and lets promises settle, so a test
 * starts `run`, passes the hiding delay, acts, passes again and only then awaits the result.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'

import { SHELL } from '../../shared/channels.ts'
import type { JsonRecord } from '../../shared/core/json.ts'
import type { Size } from '../../shared/site/desktop.ts'
import { CaptureFlow, type CaptureFlowDeps, type OverlayEvents } from './captureFlow.ts'
import type { ScreenPicture } from './renderEdited.ts'

/**
 * A picture that knows only its size. Cropping or resizing yields another one with the new size,
 * which lets the tests follow pixel dimensions through the flow.
 */
const picture = (size: Size): ScreenPicture => ({
  isEmpty: () => size.width === 0,
  getSize: () => size,
  crop: (rect) => picture(rect),
  resize: ({ width, height }) => picture({ width, height }),
  // Four bytes per pixel, so a 40×10 picture gives 1600 bytes.
  toBitmap: () => Buffer.alloc(size.width * size.height * 4, 255),
  toPNG: () => Buffer.from('no picture'),
  toJPEG: () => Buffer.from('jpeg'),
})

/**
 * The test's record of one window. `focused` is a stamp from the shared `clock`, where a higher
 * number means focused later and 0 means never. `sent` keeps messages in order, starting with the
 * state sent on load.
 */
interface Overlay {
  alive: boolean
  visible: boolean
  focused: number
  readonly sent: [string, JsonRecord][]
  close(): void
}

/** Creates a flow for two displays side by side. The pointer is on the first; the second has twice the resolution. */
function desk(t: TestContext, changes: Partial<CaptureFlowDeps> = {}) {
  // Only `setTimeout` is mocked. `setImmediate` stays real because `pass` needs it to let promises
  // settle.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const overlays: Overlay[] = []
  const windows = { hidden: 0, shown: 0 }
  let clock = 0
  const openOverlay = (_: unknown, { onLoaded, onClosed }: OverlayEvents) => {
    const overlay: Overlay = {
      alive: true,
      visible: false,
      focused: 0,
      sent: [],
      // As in Electron, the event is emitted before `close` returns.
      close() {
        // Cleared before `onClosed`, so that the flow's handler already sees a closed window.
        overlay.alive = false
        onClosed()
      },
    }
    overlays.push(overlay)
    const focus = () => {
      clock += 1
      overlay.focused = clock
    }
    // Must not be called synchronously: the flow's `onLoaded` reads its `overlay` and `state`
    // constants, which are assigned only after this function has returned.
    queueMicrotask(onLoaded)
    return {
      page: 100 + overlays.length,
      // A getter, because a plain property would keep the value from the moment of opening.
      get isAlive() {
        return overlay.alive
      },
      get isVisible() {
        return overlay.visible
      },
      send: (channel: string, payload: unknown) => void overlay.sent.push([channel, payload as JsonRecord]),
      show() {
        overlay.visible = true
        focus()
      },
      focus,
      destroy: overlay.close,
    }
  }
  const displays = [
    { id: 7, bounds: { x: 0, y: 0, width: 100, height: 80 }, scaleFactor: 1 },
    { id: 8, bounds: { x: 100, y: 0, width: 60, height: 40 }, scaleFactor: 2 },
  ]
  const flow = new CaptureFlow({
    lang: 'fr',
    pictures: {
      decode: () => picture({ width: 5, height: 5 }),
      fromPixels: (_, size) => picture(size),
      pixelOrder: () => 'bgra',
    },
    mayRecordScreen: async () => true,
    hideAppWindows: () => {
      windows.hidden += 1
      return () => {
        windows.shown += 1
      }
    },
    // Differs from the source `window:5:0` in its last part, yet the flow must still leave that
    // window out of its list.
    ownMediaSourceIds: () => ['window:5:1'],
    displays: () => displays,
    pointedDisplay: () => 7,
    getSources: async (type, size) =>
      ['a', 'b'].map((name, at) => ({
        id: `${type}:${at + 4}:0`,
        name,
        display_id: '',
        thumbnail: picture(size),
      })),
    textReader: () => undefined,
    openOverlay,
    ...changes,
  })
  /** Lets `ms` of mocked time pass, and all pending promises settle. */
  const pass = async (ms = 0) => {
    // Settling comes before the tick too: `run` first awaits the recording permission, and its
    // delay can only elapse once that timer exists.
    for (let step = 0; step < 5; step++) await turn()
    t.mock.timers.tick(ms)
    for (let step = 0; step < 5; step++) await turn()
  }
  return { flow, overlays, windows, pass }
}

test('whatever happens, nothing stays on the screen and the windows come back', async (t) => {
  const fail = () => {
    throw new Error('no')
  }
  const toEditor = (flow: CaptureFlow) => flow.pick(1, { kind: 'screen' })
  type Desk = ReturnType<typeof desk>
  // Each entry holds a name, changed dependencies, the act and, if the run should reject, the
  // expected message. Without a message, the run must resolve to undefined.
  const ways: [string, Partial<CaptureFlowDeps>, (desk: Desk) => unknown, error?: RegExp][] = [
    ['no picture', { getSources: async () => [] }, () => {}],
    ['pictures refused', { getSources: async () => fail() }, () => {}, /no/],
    ['no window to be had', { openOverlay: fail }, () => {}, /no/],
    ['Escape', {}, ({ flow }) => flow.pick(0, { kind: 'cancel' })],
    ['what no page sends', {}, ({ flow }) => flow.pick(0, 'x')],
    [
      'a slip of the mouse',
      {},
      ({ flow }) => flow.pick(0, { kind: 'region', rect: { x: 1, y: 1, width: 2, height: 9 } }),
    ],
    ['a window that is not in the list', {}, ({ flow }) => flow.pick(0, { kind: 'window', id: 'window:9:0' })],
    ['an overlay is gone', {}, ({ overlays }) => overlays[1]?.close()],
    ['nobody chooses', {}, ({ pass }) => pass(120_000)],
  ]
  // These act once the editor is open on overlay 1, so the index must be 1 for the flow to listen.
  const edits: typeof ways = [
    ['Escape in the editor', {}, ({ flow }) => flow.edited(1, { action: 'cancel' })],
    ['an old Escape', {}, ({ flow }) => flow.pick(1, { kind: 'cancel' })],
    ['edits that do not read', {}, ({ flow }) => flow.edited(1, { action: 'attach', edits: [{ kind: 'blur' }] })],
    ['a text that nobody wanted', {}, ({ flow }) => flow.edited(1, { action: 'text', text: 'a' })],
    ['the editor is gone', {}, ({ overlays }) => overlays[1]?.close()],
    ['nobody finishes', {}, ({ pass }) => pass(600_000)],
    [
      'a picture that is none',
      {},
      ({ flow }) => flow.edited(1, { action: 'attach' }),
      /un masque n’a pas pu être vérifié/,
    ],
  ]
  for (const [way, changes, act, error] of [
    ...ways,
    ...edits.map(
      ([way, changes, act, error]) =>
        [
          way,
          changes,
          async (desk) => {
            toEditor(desk.flow)
            await desk.pass()
            // Destroying overlay 0 also reports a cancel, which must not end the capture: the
            // choice is already settled and the editor belongs to index 1.
            assert.equal(desk.overlays[0]?.alive, false, 'only the chosen display is still covered')
            assert.equal(desk.overlays[1]?.alive, true, way)
            return act(desk)
          },
          ...(error ? [error] : []),
        ] as (typeof ways)[number],
    ),
  ]) {
    await t.test(way, async (t) => {
      const its = desk(t, changes)
      // The handler is attached at once, since a rejection during the following passes would
      // otherwise count as unhandled.
      const result = its.flow.run('region', { allowText: true }).catch((reason: Error) => reason)
      // Equals the flow's delay after hiding the windows, so the overlays are open afterwards.
      await its.pass(220)
      await act(its)
      await its.pass()
      const taken = await result
      if (error) assert.match(String(taken), error)
      else assert.equal(taken, undefined)
      assert.deepEqual(its.windows, { hidden: 1, shown: 1 })
      // Also holds for an empty list, as when no overlay could be opened.
      assert.ok(its.overlays.every(({ alive }) => !alive))
      assert.equal(its.flow.busy, false)
    })
  }
})

test('the display is the one that the person is on, the picture the one that they chose', async (t) => {
  const { flow, overlays, pass } = desk(t)
  const result = flow.run('region', { allowText: false })
  // The refusal is thrown before the `try` in `run`, so the second call does not clean up or
  // release the first one.
  await assert.rejects(flow.run('region', { allowText: false }), /déjà en cours/)
  await pass(220)
  const [first, second] = overlays
  assert.ok(first && second)
  assert.deepEqual([flow.isOverlay(101), flow.isOverlay(102), flow.isOverlay(3)], [0, 1, -1])
  const states = overlays.map(({ sent }) => sent[0]?.[1])
  assert.deepEqual(
    states.map((state) => [state?.kind, state?.active, state?.scale]),
    [
      ['capture', true, 1],
      ['capture', false, 2],
    ],
  )
  flow.shown(0)
  flow.shown(1)
  // Showing the first gives it stamps 1 and 2. Showing the second gives that 3, then the flow
  // hands the focus back to the first with 4.
  assert.ok(first.focused > second.focused, 'Enter is for the first one')

  flow.setMode(0, 'window')
  // Not a known mode, so it must add no message to either overlay.
  flow.setMode(0, 'print')
  await pass()
  const told = overlays.map(({ sent }) => sent.slice(1).map(([channel]) => channel))
  assert.deepEqual(told, [[SHELL.captureModeChanged, SHELL.captureWindows], [SHELL.captureModeChanged]])
  const [, listed] = first.sent.at(-1) ?? []
  // The other window belongs to the application itself.
  assert.deepEqual(
    (listed as { windows: { id: string }[] }).windows.map(({ id }) => id),
    ['window:4:0'],
  )

  flow.pick(1, { kind: 'region', rect: { x: 10, y: 10, width: 20, height: 5 } })
  // Comes too late: the first pick has already cleared the pending choice, and the editor is not
  // open yet.
  flow.pick(0, { kind: 'screen' })
  await pass()
  const [channel, editor] = second.sent.at(-1) ?? []
  assert.equal(channel, SHELL.state)
  const { kind, width, height, scale, allowText, reading } = editor ?? {}
  // The 20×5 selection on a display with scale 2 becomes 40×10 pixels.
  assert.deepEqual([kind, width, height, scale, allowText, reading], ['capture-edit', 40, 10, 2, false, false])
  // Ignored, because the editor is on overlay 1. If it counted, the run would not end as
  // cancelled.
  flow.edited(0, { action: 'attach' })
  flow.edited(1, { action: 'cancel' })
  assert.equal(await result, undefined)
})

test('one picture that names no display covers the one of its shape, else the one that the person is on', {
  skip: process.platform !== 'linux',
}, async (t) => {
  // 120×80 has the shape of the 60×40 display, at twice its size. 500×80 fits neither display, and
  // scale 1 means that the picture sent is as wide as the display it covers.
  for (const [size, scale] of [
    [{ width: 120, height: 80 }, 2],
    [{ width: 100, height: 80 }, 1],
    [{ width: 500, height: 80 }, 1],
  ] as const) {
    await t.test(`${size.width}×${size.height}`, async (t) => {
      const only = { id: 'screen:1:0', name: '', display_id: '', thumbnail: picture(size) }
      const { flow, overlays, pass } = desk(t, { getSources: async () => [only] })
      const result = flow.run('region', { allowText: false })
      await pass(220)
      assert.deepEqual(
        overlays.map(({ sent }) => sent[0]?.[1].scale),
        [scale],
      )
      flow.pick(0, { kind: 'cancel' })
      await result
    })
  }
})

test('what the computer reads is suggested, and a reading that fails holds nothing up', async (t) => {
  for (const fails of [false, true]) {
    await t.test(fails ? 'fails' : 'reads', async (t) => {
      let closed = 0
      const word = { text: 'a@b.example', box: { x: 5, y: 5, width: 20, height: 10 } }
      const reader = {
        // `assert.fail` throws inside the async function, so the flow sees a rejected reading and
        // reports it as failed.
        read: async () => (fails ? assert.fail('crashed') : { text: 'a@b.example', lines: [{ words: [word] }] }),
        close: () => {
          closed += 1
        },
      }
      const { flow, overlays, pass } = desk(t, { textReader: () => reader })
      const result = flow.run('screen', { allowText: true })
      await pass(220)
      flow.pick(0, { kind: 'screen' })
      await pass()
      const [channel, update] = overlays[0]?.sent.at(-1) ?? []
      assert.equal(channel, SHELL.captureSuggest)
      const { status, suggestions } = update ?? {}
      // The mask extends 3 pixels beyond the word on each side: x goes from 5 to 2, the width from
      // 20 to 26 and the height from 10 to 16.
      const found = { id: 's1', kind: 'email', text: 'a@b.example', more: [], x: 2, y: 2, width: 26, height: 16 }
      assert.deepEqual([status, suggestions], fails ? ['failed', []] : ['done', [found]])
      // Accepted even after a failed reading, since sending text depends on a reader being present
      // and not on its result.
      flow.edited(0, { action: 'text', text: ' lu ' })
      const taken = await result
      assert.match(taken?.name ?? '', /^Texte de la capture \d{4}-/)
      assert.equal(taken?.type === 'text/plain' && taken.text, 'lu')
      // The reader is closed once, when `run` cleans up.
      assert.equal(closed, 1)
    })
  }
})
