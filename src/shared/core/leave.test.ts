/*
 * Checks when leaving needs a question, how its French and English texts are put together, and
 * what a close button does. The cases start from `NO_WORK` and change only the members that
 * matter, so each sentence can be traced to one kind of work. Running work decides the title
 * first, then a recording, then unsaved files.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addWork, closeAction, type LeaveAction, leaveQuestion, NO_WORK } from './leave.ts'

/**
 * The texts can hold no-break spaces, as French puts before some punctuation. Making them plain
 * lets the expected strings use ordinary spaces.
 */
const plain = (text: string | undefined) => text?.replaceAll('\u00a0', ' ')

test('a question before leaving names what would stop', () => {
  const one = { scope: 'window', installOnQuit: false } as const
  for (const [action, work, options, message, detail] of [
    [
      'reload',
      { ...NO_WORK, kivo: 1, terminals: 2 },
      one,
      'Kivo travaille encore dans cette fenêtre',
      'Recharger la page arrête Kivo et les terminaux de l’outil de code. Les fichiers déjà modifiés restent tels quels.',
    ],
    [
      'close',
      { ...NO_WORK, kivo: 0, terminals: 1 },
      one,
      'Un terminal tourne encore dans cette fenêtre',
      'Fermer la fenêtre arrête le terminal de l’outil de code et ce qui y tourne. Les fichiers déjà modifiés restent tels quels.',
    ],
    [
      'update',
      { ...NO_WORK, kivo: 0, terminals: 2 },
      { scope: 'app', installOnQuit: true },
      'Des terminaux tournent encore dans l’outil de code',
      'Redémarrer pour la mise à jour arrête les terminaux de l’outil de code et ce qui y tourne. Les fichiers déjà modifiés restent tels quels. Sinon, la mise à jour s’installera à la fermeture de Kivo Desktop.',
    ],
    [
      'quit',
      { ...NO_WORK, records: true, unsaved: ['a'] },
      { scope: 'app', installOnQuit: false },
      'Une réunion est en cours d’enregistrement',
      'L’enregistrement de la réunion s’arrêtera. Ce que vous avez écrit dans l’éditeur sans l’enregistrer sera perdu.',
    ],
  ] as const) {
    const question = leaveQuestion('fr', action, work, options)
    assert.equal(plain(question?.message), message)
    assert.equal(plain(question?.detail), detail)
  }
  // `installOnQuit` is true here, but its extra sentence belongs to `update` alone. Only the
  // message and the buttons are compared.
  const quit = leaveQuestion('en', 'quit', { ...NO_WORK, kivo: 1, terminals: 0 }, { scope: 'app', installOnQuit: true })
  assert.deepEqual([quit?.message, quit?.yes, quit?.no], ['Kivo is still working', 'Quit anyway', 'Cancel'])
  // The sum of two empty works is still empty, so even quitting needs no question.
  assert.equal(leaveQuestion('fr', 'quit', addWork(NO_WORK, NO_WORK), one), undefined)
  // Both actions drop the recording and the unsaved files before the check, so only running agents
  // or terminals could still raise a question.
  for (const action of ['reload', 'history'] as const) {
    assert.equal(leaveQuestion('fr', action, { ...NO_WORK, records: true }, one), undefined, 'the page itself refuses')
  }
})

test('text that was never saved is asked about where it would be lost', () => {
  const app = { scope: 'app', installOnQuit: false } as const
  const ask = (action: LeaveAction, unsaved: string[], kivo = 0) => {
    const question = leaveQuestion('fr', action, { ...NO_WORK, kivo, unsaved }, app)
    return question && [plain(question.message), plain(question.detail)]
  }
  const lost = 'Ce que vous avez écrit dans l’éditeur sans l’enregistrer sera perdu.'
  // The title shows only the part after the last slash, so `src/prix.ts` becomes `prix.ts`. Two or
  // more files are counted instead.
  assert.deepEqual(ask('quit', ['src/prix.ts']), ['« prix.ts » n’est pas enregistré', lost])
  assert.deepEqual(ask('update', ['a', 'b']), ['2 fichiers ne sont pas enregistrés', lost])
  assert.equal(ask('reload', ['a']), undefined)
  // Running work takes the title, and the unsaved text moves to the end of the detail. The empty
  // array lets a missing question fail at the title's assertion, not while it is unpacked.
  const [title, detail] = ask('quit', ['a'], 1) ?? []
  assert.equal(title, 'Kivo travaille encore')
  assert.ok(detail?.endsWith(lost))
})

test('a close button hides only where the window can be found again', () => {
  // `allowClose` wins over everything. In the fourth row `minimizeOnClose` is true but hiding is
  // off, so the answer is still `ask`.
  for (const [allowClose, minimizeOnClose, hideOnClose, action] of [
    [true, true, true, 'close'],
    [false, true, true, 'minimize'],
    [false, false, true, 'hide'],
    [false, true, false, 'ask'],
    [false, false, false, 'ask'],
  ] as const) {
    assert.equal(closeAction({ allowClose, minimizeOnClose, hideOnClose }), action)
  }
})
