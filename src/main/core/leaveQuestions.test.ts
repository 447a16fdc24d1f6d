import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type LeaveWork, NO_WORK } from '../../shared/core/leave.ts'
import { LeaveQuestions } from './leaveQuestions.ts'
import type { NativeQuestion } from './native.ts'

function window(work: Partial<LeaveWork> = {}, focused = true) {
  const one = {
    work: { ...NO_WORK, ...work },
    focused,
    showAndFocus() {
      one.focused = true
    },
  }
  return one
}
type Fake = ReturnType<typeof window>

/** Builds `LeaveQuestions` whose questions stay open until `press` or `fail` is called. */
function questions(windows: Fake[], canLiveInBackground = false, ofApplication: Partial<LeaveWork> = {}) {
  const shown: { window: Fake | undefined; question: NativeQuestion }[] = []
  const hidden: Fake[] = []
  const open: PromiseWithResolvers<number>[] = []
  const leave = new LeaveQuestions<Fake>({
    lang: 'fr',
    windows: () => windows,
    workOf: ({ work }) => work,
    ofApplication: () => ({ ...NO_WORK, ...ofApplication }),
    endsApplication: (one) => windows.every((other) => other === one),
    installsOnQuit: () => false,
    canLiveInBackground: () => canLiveInBackground,
    toBackground: (one) => hidden.push(one),
    ask: (one, question) => {
      shown.push({ window: one, question })
      const answer = Promise.withResolvers<number>()
      open.push(answer)
      return answer.promise
    },
  })
  return {
    leave,
    shown,
    hidden,
    press: (button: number) => open.shift()?.resolve(button),
    fail: () => open.shift()?.reject(new Error('No screen')),
  }
}

test('nothing is asked where nothing runs, and only the first button says yes', async () => {
  const [idle, busy] = [window(), window({ terminals: 1 }, false)]
  const { leave, shown, press } = questions([idle, busy])
  assert.equal(await leave.confirmLeave('reload', idle), true)
  assert.equal(shown.length, 0)
  for (const [button, yes] of [
    [0, true],
    [1, false],
  ] as const) {
    const answer = leave.confirmLeave('quit')
    press(button)
    assert.equal(await answer, yes)
  }
  // The question stands over the window that has the work, which comes to the front for it.
  assert.equal(shown[0]?.window, busy)
  assert.equal(busy.focused, true)
  assert.deepEqual([shown[0]?.question.defaultId, shown[0]?.question.cancelId], [1, 1])
})

test('a window has one question at a time, and the application another', async () => {
  const [one, two] = [window({ kivo: 1 }), window({ kivo: 1 })]
  const { leave, shown, press, fail } = questions([one, two])
  const first = leave.confirmLeave('reload', one)
  assert.equal(await leave.confirmClose(one), false)
  const [second, all] = [leave.confirmLeave('reload', two), leave.confirmLeave('quit')]
  assert.equal(await leave.confirmLeave('update'), false)
  assert.equal(shown.length, 3)
  // A box that cannot be shown counts as a refusal, and the next question can be asked.
  fail()
  press(0)
  press(0)
  assert.deepEqual(await Promise.all([first, second, all]), [false, true, true])
  const again = leave.confirmLeave('reload', one)
  press(0)
  assert.equal(await again, true)
})

test('closing lets the agent finish unseen where the application can be brought back', async () => {
  for (const [work, background, buttons] of [
    [{ kivo: 1 }, true, ['Finir en arrière-plan', 'Fermer quand même', 'Annuler']],
    [{ kivo: 1 }, false, ['Fermer quand même', 'Annuler']],
    [{ terminals: 2 }, true, ['Fermer quand même', 'Annuler']],
    [{ records: true }, true, ['Fermer quand même', 'Annuler']],
  ] as const) {
    const one = window(work)
    const { leave, shown, hidden, press } = questions([one], background)
    const answer = leave.confirmClose(one)
    press(0)
    assert.equal(await answer, buttons.length === 2)
    assert.deepEqual(shown[0]?.question.buttons, buttons)
    assert.deepEqual(hidden, buttons.length === 3 ? [one] : [])
  }
})

test('what outlives a window is asked about where the application ends', async () => {
  const [one, two] = [window({ unsaved: ['a.ts'] }), window()]
  for (const [windows, asksAtClose] of [
    [[one, two], false],
    [[one], true],
  ] as const) {
    const { leave, shown, press } = questions([...windows], false, { kivo: 1 })
    assert.equal(leave.asksAtClose(one), asksAtClose)
    const answers = [leave.confirmLeave('reload', one), leave.confirmLeave('close', one), leave.confirmLeave('quit')]
    press(1)
    press(1)
    assert.deepEqual(await Promise.all(answers), [true, !asksAtClose, false])
    assert.equal(shown.length, asksAtClose ? 2 : 1)
  }
})

test('a window asks about its unsaved text while the only other one may close, too', async () => {
  const [one, two] = [window({ unsaved: ['a.ts'] }), window({ terminals: 1 })]
  const { leave, press } = questions([one, two], false, { unsaved: ['a.ts'] })
  const answer = leave.confirmClose(two)
  assert.equal(leave.asksAtClose(one), true)
  press(1)
  assert.equal(await answer, false)
  assert.equal(leave.asksAtClose(one), false)
})
