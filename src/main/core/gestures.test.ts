/*
 * Tests how Gestures judges from a view's input events whether a person has just acted, and how
 * RateLimit counts a page's calls. A fake view emits the events after it is attached, and most
 * tests move a clock by hand, so the milliseconds between an input and a question are exact. The
 * last test mocks Date instead, to set the time back under the default clocks.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import { Gestures, type ViewInput, type ViewKey } from './gestures.ts'
import { RateLimit } from './rateLimit.ts'

class View extends EventEmitter {
  readonly id = 7
  input(type: string, more: Partial<ViewInput> = {}): void {
    this.emit('input-event', {}, { type, ...more })
  }
  /** Sends a key as Electron does: `before-input-event` comes before `input-event`. */
  key(key: string, more: Partial<ViewKey> = {}): void {
    // Starts from a key without repeat, composition or modifiers, so a case names only what
    // differs.
    const plain = { isAutoRepeat: false, isComposing: false, shift: false, control: false, alt: false, meta: false }
    this.emit('before-input-event', {}, { type: 'keyDown', key, ...plain, ...more })
    this.input('rawKeyDown')
  }
}

function tracked() {
  const clock = { now: 1_000_000 }
  const gestures = new Gestures(4000, () => clock.now)
  const view = new View()
  gestures.attach(view)
  return { clock, gestures, view }
}

test('only a click, a tap or a plain Enter lets a page act, and only the pointer lets it share', () => {
  // The two flags are the expected answers of take and takePointer. They differ only for a plain
  // Enter, which lets a page act but is no pointer.
  for (const [name, act, take, pointer] of [
    ['left click', (view: View) => view.input('mouseDown', { button: 'left' }), true, true],
    ['click without a button named', (view: View) => view.input('mouseDown'), true, true],
    ['right click', (view: View) => view.input('mouseDown', { button: 'right' }), false, false],
    [
      'right click by modifier',
      (view: View) => view.input('mouseDown', { modifiers: ['rightbuttondown'] }),
      false,
      false,
    ],
    ['tap', (view: View) => view.input('gestureTap'), true, true],
    ['Enter', (view: View) => view.key('Enter'), true, false],
    ['Enter held down', (view: View) => view.key('Enter', { isAutoRepeat: true }), false, false],
    ['Enter of an input method', (view: View) => view.key('Enter', { isComposing: true }), false, false],
    ['Ctrl+Enter', (view: View) => view.key('Enter', { control: true }), false, false],
    ['Shift+Enter', (view: View) => view.key('Enter', { shift: true }), false, false],
    ['a letter', (view: View) => view.key('a'), false, false],
    ['a space', (view: View) => view.key(' '), false, false],
  ] as const) {
    const { gestures, view } = tracked()
    assert.equal(gestures.recent(view.id), false)
    act(view)
    // This is wider than take: a right click or a letter counts as recent input, though neither
    // lets the page act.
    assert.equal(gestures.recent(view.id), true, name)
    // Asked before take with the same purpose. After a left click both must succeed, so
    // takePointer may not use up what take needs.
    assert.equal(gestures.takePointer(view.id, 'share'), pointer, name)
    assert.equal(gestures.take(view.id, 'share'), take, name)
  }
})

test('an activation serves each purpose once and ends with its window or its view', () => {
  const { clock, gestures, view } = tracked()
  view.input('mouseDown')
  // An age of exactly 4000 ms still counts, and the one millisecond added further down ends it.
  clock.now += 4000
  assert(gestures.take(7, 'trash'))
  assert(!gestures.take(7, 'trash'))
  assert(gestures.take(7, 'document'))
  clock.now += 1
  assert(!gestures.take(7, 'preview'))
  assert(!gestures.recent(7))
  // Starts a new activation without an input event, so "trash", already used up, can be taken
  // again.
  gestures.markActivation(7)
  assert(gestures.take(7, 'trash'))
  // The activation is still fresh here, so only the end of the view can make the next take fail.
  view.emit('destroyed')
  assert(!gestures.take(7, 'preview'))
  assert.equal(gestures.lastAt(7), null)
})

test('a press after a rest is told from those of a busy hand, and a finger from a mouse', () => {
  const { clock, gestures, view } = tracked()
  // Each time counts from the row before. A mouse press 300 ms after another is not rested, one
  // after 550 ms is. The touch 200 ms after a tap is rested too, since the finger last went down
  // 600 ms before it.
  for (const [ms, type, rested, byFinger] of [
    [0, 'mouseDown', true, false],
    [300, 'mouseDown', false, false],
    [300, 'mouseDown', false, false],
    [550, 'mouseDown', true, false],
    [600, 'touchStart', true, true],
    [400, 'gestureTap', false, true],
    [200, 'touchStart', true, true],
    [1000, 'gestureTap', true, true],
  ] as const) {
    clock.now += ms
    view.input(type)
    const press = gestures.lastPress(7)
    // A rested press has its own moment as restedAt, so any other value means that the hand was
    // busy.
    assert.deepEqual([press?.restedAt === clock.now, press?.byFinger], [rested, byFinger], `${type} after ${ms} ms`)
  }
})

test('each kind of input has its own time', () => {
  const { clock, gestures, view } = tracked()
  // The first time stays null throughout, because moving, scrolling and typing a character are no
  // activation. A move does not count as input either.
  const times = () => [gestures.lastAt(7), gestures.lastInputAt(7), gestures.lastMoveAt(7), gestures.lastKeyAt(7)]
  view.input('mouseMove')
  assert.deepEqual(times(), [null, null, 1_000_000, null])
  clock.now++
  view.input('gestureScrollUpdate')
  assert.deepEqual(times(), [null, 1_000_001, 1_000_000, null])
  clock.now++
  view.input('char')
  assert.deepEqual(times(), [null, 1_000_002, 1_000_000, 1_000_002])
  // The clock has not moved since the character, so the Tab gets the same time.
  view.key('Tab', { shift: true })
  assert.equal(gestures.lastTabAt(7), 1_000_002)
})

test('a page without a gesture gets one opening in ten seconds, with one it gets six', () => {
  const clock = { now: 0 }
  const limit = new RateLimit({ withGesture: 6, withoutGesture: 1, windowMs: 10_000 }, () => clock.now)
  assert(limit.allow(1, false))
  assert(!limit.allow(1, false))
  clock.now = 5000
  // The call at time 0 takes one of the six places, so five more fit and the sixth is refused.
  assert.deepEqual(
    [1, 2, 3, 4, 5, 6].map(() => limit.allow(1, true)),
    [true, true, true, true, true, false],
  )
  assert(limit.allow(2, false), 'another page has its own count')
  clock.now = 9999
  assert(!limit.allow(1, true))
  // The call at 0 is now exactly 10,000 ms old and frees one place. This call takes it, and the
  // five from 5000 still fill the rest.
  clock.now = 10_000
  assert(limit.allow(1, true), 'the first call no longer counts, and refused ones never did')
  assert(!limit.allow(1, true))
  limit.forget(1)
  assert(limit.allow(1, false))
})

test('a clock that is set back makes no click last longer and holds up no call', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 10_000_000 })
  const gestures = new Gestures(4000)
  const limit = new RateLimit({ withGesture: 1, withoutGesture: 1, windowMs: 4000 })
  const view = new View()
  gestures.attach(view)
  view.input('mouseDown')
  limit.allow(view.id, false)
  // The click now lies 9,000,000 ms ahead. By plain subtraction its age would be negative and stay
  // below 4000 for two and a half hours.
  t.mock.timers.setTime(1_000_000)
  assert.equal(gestures.recent(view.id), true)
  t.mock.timers.tick(4001)
  assert.equal(gestures.recent(view.id), false)
  assert.equal(limit.allow(view.id, false), true)
})
