/*
 * Runs the question builders as plain functions, with no queue or window, and compares what a
 * person would see: buttons, marked names and titles. A table pairs one built question with the
 * exact text of its buttons, so a changed tone, id, label, flag or button order fails the row. The
 * last test leaves the builders and checks which messages count as a change to a mode that needs a
 * confirmation. The expected labels are real interface texts, so rewording a message also means
 * changing the rows here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { modeNeedingConfirmation } from '../../shared/approvals/kinds.ts'
import * as kinds from './kinds.ts'

/**
 * Shared by most rows and spread into them. Builders that take no `connId`, such as the one for
 * folders, ignore the extra field.
 */
const at = { owner: 1, connId: 'c', folder: '/home/me/app' }
const texts = { title: 'T', body: 'B', ok: 'OK' }
const offer = { title: 'T', prompt: 'P', origin: 'fil', mode: 'auto', expiresAt: 0 } as const
/**
 * Any value here makes the trust question a blocked one, because the builder only tests whether
 * `blocked` is set.
 */
const block = { reason: 'invalid', path: '/x' } as const

/** Describes each button in one line: tone, id, label, and how it is drawn. */
const drawn = (question: kinds.Question) =>
  question.details.options.map(({ tone, optionId, label, primary, quiet }) =>
    [`${tone} ${optionId}: ${label}`, primary && 'primary', quiet && 'quiet'].filter(Boolean).join(', '),
  )

// The flags matter as much as the labels: `primary` on the refusal and `quiet` on the acceptance
// are what separate a risky question from a plain one. Pairs of rows differ in a single input to
// pin that choice, such as `invited: true` against `invited: 'true'`, where the text counts as not
// invited.
test('every question offers its answers, the cautious one drawn as the main button where it matters', () => {
  // `accept` is simply the first expected button. For a question with one button it holds that
  // button, even a closing one, and `refuse` is undefined.
  for (const [question, accept, refuse] of [
    [
      kinds.modeQuestion('en', { ...at, mode: 'auto' }),
      'always confirm: Switch to Autonomous',
      'reject cancel: Stay on Ask, primary',
    ],
    [
      kinds.modeQuestion('en', { ...at, mode: 'edits', from: 'auto' }),
      'always confirm: Accept edits',
      'reject cancel: Cancel, primary',
    ],
    [
      kinds.modeQuestion('en', { ...at, mode: 'unrestricted' }),
      'allow confirm: Switch to No limits, quiet',
      'reject cancel: Cancel, primary',
    ],
    [
      kinds.keepQuestion('en', { ...at, mode: 'ask' }),
      'always confirm: Keep this mode',
      'reject cancel: Cancel, primary',
    ],
    [
      kinds.keepQuestion('en', { ...at, mode: 'unrestricted' }),
      'allow confirm: Keep this mode, quiet',
      'reject cancel: Cancel, primary',
    ],
    [
      kinds.blurQuestion('en', { ...at, from: 'strict', to: 'off' }),
      'always confirm: Lower Kivo Blur',
      'reject cancel: Keep the protection, primary',
    ],
    [
      kinds.sessionDeleteQuestion('en', { ...at, titles: ['a'] }),
      'danger delete: Delete',
      'reject cancel: Cancel, primary',
    ],
    [
      kinds.trustQuestion('en', { ...at, outside: [], broad: true }),
      'allow trust: Trust this folder',
      'reject later: Not now',
    ],
    [
      kinds.trustQuestion('en', { ...at, outside: [], broad: true, blocked: block }),
      'reject later: Close, primary',
      undefined,
    ],
    [kinds.folderQuestion('en', { ...at, invited: true }), 'allow open: Open', 'reject cancel: Cancel'],
    [
      kinds.folderQuestion('en', { ...at, invited: 'true' }),
      'allow open: Open, quiet',
      'reject cancel: Cancel, primary',
    ],
    [
      kinds.originQuestion('en', { ...at, origin: 'http://a' }),
      'allow open: Open in the preview',
      'reject cancel: Cancel',
    ],
    [
      kinds.portQuestion('en', { ...at, address: 'a:1', network: 1 }),
      'allow allow: Allow for this folder, quiet',
      'reject refuse: Refuse, primary',
    ],
    [kinds.pcLinkQuestion('en', 'link'), 'allow link: Link', 'reject cancel: Cancel, primary'],
    [kinds.pcLinkQuestion('en', 'unlink'), 'allow link: Unlink', 'reject cancel: Cancel, primary'],
    [
      kinds.settingQuestion('en', { owner: 1, setting: 'openAtLogin', ...texts }),
      'allow confirm: OK',
      'reject cancel: Cancel',
    ],
    [
      kinds.settingQuestion('en', { owner: 1, setting: 'camera', ...texts }),
      'allow confirm: OK, quiet',
      'reject cancel: Cancel, primary',
    ],
    [
      kinds.shareQuestion('fr', 'confirm', { ...at, mode: 'ask', blur: 'off' }),
      'allow confirm: Piloter à distance, quiet',
      'reject cancel: Annuler, primary',
    ],
    [
      kinds.shareAttachQuestion('en', { ...at, attach: 1 }),
      'allow confirm: Let it control, quiet',
      'reject cancel: Refuse, primary',
    ],
    [kinds.pcCodeQuestion('en', '12'), 'reject close: Close, primary', undefined],
    [kinds.refusedCard('en', 'c', '', 'T', 'R'), 'reject close: Close', undefined],
    [
      kinds.offerQuestion('en', { owner: 1, offerId: 'o', offer }, 0),
      'allow pick: Choose a folder…',
      'reject refuse: Refuse, primary',
    ],
  ] as const) {
    // Comparing the whole list also catches a button too many. The kind is the failure message,
    // because it tells which row broke.
    assert.deepEqual(drawn(question), refuse ? [accept, refuse] : [accept], question.details.kind)
  }
  // With a chosen folder the offer has three buttons, which the two columns of the table can't
  // hold.
  assert.deepEqual(drawn(kinds.offerQuestion('en', { owner: 1, offerId: 'o', offer, folder: '/a' }, 0)), [
    'allow launch: Run on this PC',
    'reject repick: Another folder…',
    'reject refuse: Refuse, primary',
  ])
})

// U+202E reverses the direction of the text after it and U+200B has no width, so both could make a
// name look like another. In the pair checked for `hidden`, the mark comes from the folder's name
// in the first question and from the address in the second.
test('a question shows paths and names with what hides in them marked', () => {
  const folder = '/home/me/a\u202eb'
  const shown = kinds.folderQuestion('en', { owner: 1, folder, invited: false })
  assert.equal(shown.folder, '/home/me/a⟨U+202E⟩b')
  assert.deepEqual(
    [
      kinds.originQuestion('en', { owner: 1, folder, origin: 'x' }),
      kinds.portQuestion('en', { ...at, address: 'a\u200b', network: true }),
    ].map(({ details }) => 'hidden' in details && details.hidden),
    [true, true],
  )
  // `broad: true` is passed on purpose: a blocked folder must lose the field altogether, not carry
  // it as false.
  const blocked = kinds.trustQuestion('en', { ...at, outside: [], broad: true, blocked: block }).details
  assert.equal('broad' in blocked, false)
  // The comparison of `kind` narrows the union, so that `title` can be read.
  const code = kinds.pcCodeQuestion('en', '42').details
  assert.equal(code.kind === 'pccode' && code.title, 'Link code: 42')
})

// Covers both directions: changes that need a confirmation return the mode to ask about, and
// messages that are no such change return undefined.
test('a mode that asks less must be confirmed, an unknown one as the widest', () => {
  // Builds the message that changes a setting of a session. Another `configId` turns it into a
  // change of something else.
  const set = (value: unknown, configId = 'permission_mode') => ({
    method: 'session/set_config_option',
    params: { configId, value },
  })
  // The object `{ mode: 'ask' }` is not a known mode name, so it is treated as `unrestricted`
  // although it mentions the mildest mode. The last three rows fail on the setting's id, the
  // method and the shape of the parameters in turn.
  for (const [message, mode] of [
    [set('ask'), undefined],
    [set('edits'), 'edits'],
    [set('auto'), 'auto'],
    [set('unrestricted'), 'unrestricted'],
    [set({ mode: 'ask' }), 'unrestricted'],
    [set('auto', 'model'), undefined],
    [{ method: 'session/prompt', params: set('auto').params }, undefined],
    [{ method: 'session/set_config_option', params: [] }, undefined],
  ] as const) {
    // The message itself labels a failure, since several rows expect the same mode.
    assert.equal(modeNeedingConfirmation(message), mode, JSON.stringify(message))
  }
})
