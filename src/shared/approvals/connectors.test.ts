/*
 * Checks how a tool title is split into service, action and family, and how the input of a call
 * becomes ordered, labelled lines with a count of recipients.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { connectorOf, previewOf, totalRecipients } from './connectors.ts'

test('a tool title names its service, action and family', () => {
  // An MCP id needs exactly eight hex digits. With seven, the title is split like that of an
  // unknown service, so the id stays in the action. `budget` contains `get` but is no read,
  // because whole words are compared.
  for (const [title, service, action, family] of [
    [' KIVOAI_Gmail_Send_Email ', 'Gmail', 'send email', 'send'],
    ['kivoai_zoho_books_list_invoices', 'Zoho Books', 'list invoices', 'read'],
    ['kivoai_zoho_create_lead', 'Zoho CRM', 'create lead', 'create'],
    ['kivoai_mcp_0A1b2C3d_create_issue', 'MCP', 'create issue', 'create'],
    ['kivoai_mcp_0a1b2c3_create_issue', 'Mcp', '0a1b2c3 create issue', 'create'],
    ['kivoai_acme__delete_all__items', 'Acme', 'delete all items', 'delete'],
    ['kivoai_acme_get_and_delete', 'Acme', 'get and delete', 'read'],
    ['kivoai_solo', 'Solo', '', 'other'],
    ['kivoai_gmail_budget', 'Gmail', 'budget', 'other'],
  ] as const) {
    assert.deepEqual(connectorOf(title), { service, action, family }, title)
  }
  for (const title of ['kivoai_', 'kivoai', 'gmail_send', undefined, { title: 'kivoai_x' }]) {
    assert.equal(connectorOf(title), undefined)
  }
})

test('a call is shown with its recipients first, then what they get', () => {
  const shown = (input: unknown) => previewOf(input)?.map(({ key, kind }) => `${key}:${kind}`)
  // Empty values keep their lines, and `body` stays before `note` because fields of one kind keep
  // the order of the input.
  assert.deepEqual(shown({ body: '', to: '', subject: '', amount_cents: 1, note: '' }), [
    'to:recipients',
    'subject:subject',
    'body:body',
    'note:body',
    'amount_cents:amount',
  ])
  // `email_subject` also fits the recipient pattern, but the subject pattern is tried first.
  // `token` only starts with `to`, which must stand between underscores or the ends of the name.
  for (const [key, value, kind] of [
    ['email_subject', 'x', 'subject'],
    ['user_ids', 'x', 'recipients'],
    ['file_id', 'x', 'files'],
    ['website_url', ' https://a.example/b ', 'links'],
    ['callback', 'https://a b', 'other'],
    ['callback', 'see https://a.example', 'other'],
    ['Reply_To', 'x', 'recipients'],
    ['token', 'x', 'other'],
  ] as const) {
    assert.deepEqual(shown({ [key]: value }), [`${key}:${kind}`])
  }
  assert.equal(previewOf(['a']), undefined)
})

test('every recipient has a line and counts', () => {
  const fields = previewOf({
    to: 'a@x, b@x;c@x\n',
    cc: [{ email: 'd@x', name: 'Dé' }, { phone: '+33', displayName: 'E' }, { id: 'f' }, 7, null],
    members: { role: 'all' },
    note: ['a', 1],
    extra: { deep: [true] },
    none: null,
  })
  assert.deepEqual(
    fields?.map(({ text }) => text),
    [
      'a@x\nb@x\nc@x',
      'Dé <d@x>\nE <+33>\nf\n7',
      '{\n  "role": "all"\n}',
      'a, 1',
      '{\n  "deep": [\n    true\n  ]\n}',
      '',
    ],
  )
  // Three in `to`, four in `cc` without the null, and one for the record in `members`.
  assert.equal(totalRecipients(fields ?? []), 8)
})
