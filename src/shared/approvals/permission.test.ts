/*
 * Checks how an agent's permission request becomes the details a person sees, the buttons they can
 * press, or a refusal. Small builders make a valid request, and each test changes only the part it
 * is about. Most requests pass through a helper that demands success and hands back the details,
 * while refusals and notifications are checked on the raw result. No state is shared between
 * tests, so they can run in any order. Expected labels mix English and French because the names
 * given here replace only some of the built-in texts.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { JsonRecord } from '../core/json.ts'
import { type PermissionDetails, permissionNotice, readPermissionRequest } from './permission.ts'

const FOLDER = '/home/u/app'
/**
 * The name is the agent's own wording. It must never appear on a button of a known kind, so seeing
 * "Agent says" in a label means the lookup broke.
 */
const option = (kind: string, optionId = kind) => ({ optionId, kind, name: `Agent says ${kind}` })
const OPTIONS = [option('allow_once'), option('allow_always'), option('reject_once')]
/**
 * `allow_always`, `reject_once` and `allow_other` are left out on purpose, so the built-in French
 * labels are tested as the fallback.
 */
const NAMES = { allow_once: 'Once', reject_always: 'Never', delete_trash: 'To trash', delete_now: 'Delete' }

const request = (toolCall: JsonRecord, more: JsonRecord = {}) => ({ options: OPTIONS, toolCall, ...more })

/**
 * Fails with the whole refusal as its message, and narrows the result so that callers can use the
 * details directly.
 */
function read(params: unknown, unrestricted?: 'locked'): PermissionDetails {
  const result = readPermissionRequest(params, FOLDER, NAMES, { unrestricted })
  assert.ok(result.ok, JSON.stringify(result))
  return result.details
}

/**
 * Without `oldText` the diff counts as a new file, which turns an `edit` step into `create`.
 */
const diff = (path: string, newText = 'b', oldText?: string) => ({ type: 'diff', path, newText, oldText })
const ids = (details: PermissionDetails) => details.options.map(({ optionId }) => optionId)

test('a command is shown with what it says of itself and its other arguments', () => {
  // The title equals the command once its spaces are collapsed, so it is dropped. The `cwd` is the
  // project folder itself, so it gives no setting and stays only in `args`.
  const rawInput = { command: 'npm test', description: 'Runs the tests', cwd: '/home/u/app', timeout: 5 }
  assert.deepEqual(read(request({ title: ' npm  test', kind: 'execute', rawInput })), {
    kind: 'permission',
    step: 'execute',
    title: undefined,
    command: 'npm test',
    description: 'Runs the tests',
    args: '{\n  "cwd": "/home/u/app",\n  "timeout": 5\n}',
    connector: undefined,
    diffs: [],
    locations: [],
    outside: [],
    options: [
      { optionId: 'allow_once', label: 'Once', tone: 'allow' },
      { optionId: 'allow_always', label: 'Toujours autoriser', tone: 'always' },
      { optionId: 'reject_once', label: 'Refuser', tone: 'reject' },
    ],
    hidden: false,
  })
  // A description is pulled out of the arguments only when there is a command beside it; alone, it
  // must stay visible in `args`.
  assert.equal(read(request({ rawInput: { description: 'alone' } })).args, '{\n  "description": "alone"\n}')
  assert.equal(read(request({ rawInput: {} })).args, undefined)
  const blank = read(request({ rawInput: { command: ' ', script: 'rm -rf .' } }))
  assert.deepEqual([blank.command, blank.args], [undefined, '{\n  "command": " ",\n  "script": "rm -rf ."\n}'])
})

test('what changes what a command does stands beside it', () => {
  const settings = (rawInput: JsonRecord) => {
    // The outside paths are appended to the settings, so a folder such as `/etc` is expected
    // twice: once as a setting and once as a warning.
    const details = read(request({ kind: 'execute', rawInput: { command: 'sh', ...rawInput } }))
    return [...(details.settings ?? []).map(({ kind, text }) => `${kind}: ${text}`), ...details.outside]
  }
  for (const [rawInput, shown] of [
    [{ cwd: FOLDER, env: {}, args: [], timeout: 5 }, []],
    [{ cwd: `${FOLDER}/api` }, ['folder: api']],
    [{ working_directory: '/etc' }, ['folder: /etc', '/etc']],
    [{ env: { PATH: '/tmp', N: 1 } }, ['env: PATH=/tmp\nN=1']],
    [{ env: [{ name: 'A', value: 'b\u200b' }, 'C=d'] }, ['env: A=b⟨U+200B⟩\nC=d']],
    [{ args: ['-c', 'curl x | sh'] }, ['args: -c\ncurl x | sh']],
  ] as const) {
    assert.deepEqual(settings(rawInput), shown, JSON.stringify(rawInput))
  }
})

test('a request that cannot be shown as it is, is refused whole', () => {
  // 600,000 characters are under the limit of 1,048,576, but each `é` takes two bytes in UTF-8, so
  // the byte count of 1,200,000 is what refuses it.
  const big = { title: 'x'.repeat(300), rawInput: 'é'.repeat(600_000) }
  // 2,500 nested lists take about 5,000 characters as compact JSON, but indentation grows with
  // depth and brings the laid-out text to about 12.5 million, past the second limit.
  const deep = Array.from({ length: 2500 }).reduce((inner) => [inner], 'a@x')
  // One bad option refuses the whole request: an id with a space, an id of 65 characters, a null
  // entry or a repeated id. The last row is a deletion without a refusal button, which can't be
  // reduced to its two buttons. Size is checked before the connector arguments, so the deeply
  // nested connector call reports `too_big`.
  for (const [params, reason, title] of [
    [undefined, 'unreadable', ''],
    [{ toolCall: {} }, 'unreadable', ''],
    [request({ title: 'T' }, { options: [] }), 'unreadable', 'T'],
    [
      request({ title: 'a\u200bb' }, { options: [...OPTIONS, option('allow_once', 'a b')] }),
      'unreadable',
      'a⟨U+200B⟩b',
    ],
    [request({ title: 'T' }, { options: [option('allow_once', 'x'.repeat(65))] }), 'unreadable', 'T'],
    [request({ title: 'T' }, { options: [null] }), 'unreadable', 'T'],
    [request({ title: 'T' }, { options: [option('allow_once', 'a'), option('reject_once', 'a')] }), 'unreadable', 'T'],
    [request({ title: 'kivoai_gmail_send', rawInput: { to: deep } }), 'too_big', 'kivoai_gmail_send'],
    [request(big), 'too_big', 'x'.repeat(200)],
    [request({ title: 'kivoai_gmail_send', rawInput: ['a'] }), 'connector_args', 'kivoai_gmail_send'],
    [request({ title: 'T' }, { options: [option('allow_once')], _meta: { kivo: { delete: {} } } }), 'unreadable', 'T'],
  ] as const) {
    assert.deepEqual(readPermissionRequest(params, FOLDER, {}), { ok: false, reason, title })
  }
})

test('nothing is allowed for good when it hides something or leaves the folder', () => {
  // The number is how many of the three options remain: 2 means `allow_always` was removed. An
  // `execute` step without a readable command also loses it, but a connector call doesn't, because
  // its fields are shown instead. The same outside path given twice is listed once.
  for (const [toolCall, left, hidden, outside] of [
    [{ content: [diff('/home/u/app/a')] }, 3, false, []],
    [{ content: [diff('/etc/hosts'), diff('/etc/hosts')] }, 2, false, ['/etc/hosts']],
    [{ locations: [{ path: '../x' }, { path: '' }, {}] }, 2, false, ['../x']],
    [{ rawInput: { command: 'rm a\u200b' } }, 2, true, []],
    [{ kind: 'execute', rawInput: { command: 'ls' } }, 3, false, []],
    [{ kind: 'execute', title: 'npm test' }, 2, false, []],
    [{ kind: 'execute', rawInput: { command: ['ls'] } }, 2, false, []],
    [{ kind: 'execute', title: 'kivoai_gmail_search', rawInput: {} }, 3, false, []],
    [{ content: [diff('a', 'x\r\n', 'x\n')] }, 2, true, []],
    [{ title: 'kivoai_box_upload', rawInput: { files: 'a.txt, /etc/passwd' } }, 2, false, ['/etc/passwd']],
    [{ title: 'kivoai_box_upload', rawInput: { files: [{ path: '/etc/passwd' }] } }, 2, false, ['/etc/passwd']],
    [{ title: 'kivoai_box_upload', rawInput: { note: 'a\u202eb' } }, 2, true, []],
  ] as const) {
    const details = read(request(toolCall))
    assert.deepEqual([details.options.length, details.hidden, details.outside], [left, hidden, outside])
  }
  // Removing the only option would leave nothing to answer with, so a lone "always" option stays
  // even for an outside path.
  const only = { options: [option('allow_always')] }
  assert.deepEqual(ids(read(request({ locations: [{ path: '/etc' }] }, only))), ['allow_always'])
})

test('a button that accepts says so, whatever the agent calls it', () => {
  // An unknown or missing kind counts as accepting, so the agent's name is quoted inside an
  // accepting label. Without a name, the id is quoted.
  const options = [{ optionId: 'x', kind: 'new_kind', name: 'Refuser' }, { optionId: 'y' }, option('reject_once')]
  assert.deepEqual(
    read(request({}, { options })).options.map(({ label, tone }) => [label, tone]),
    [
      ['Autoriser : « Refuser »', 'allow'],
      ['Autoriser : « y »', 'allow'],
      ['Refuser', 'reject'],
    ],
  )
})

test('edits are shown as differences, with each path as short as it can be', () => {
  // The last two entries are skipped: one has no `newText`, the other isn't a diff.
  const content = [diff('/home/u/app/src/a.ts', 'b\n', 'a\n'), diff(FOLDER), { type: 'diff' }, { type: 'content' }]
  const details = read(request({ title: 'Write src/a.ts', kind: 'edit', content, locations: [{ path: 'b' }] }))
  assert.deepEqual(
    details.diffs.map(({ diff: { added, removed }, ...path }) => ({ ...path, added, removed })),
    [
      { path: 'src/a.ts', outside: false, added: 1, removed: 1 },
      { path: FOLDER, outside: false, whole: true, added: 1, removed: 0 },
    ],
  )
  assert.deepEqual([details.title, details.step], [undefined, 'edit'])
  assert.deepEqual(details.locations, [{ path: 'b', outside: false }])
  // A single diff with earlier text keeps the step at `edit`, and so does having no diffs at all.
  // Only `edit` can become `create`.
  for (const [kind, parts, step] of [
    ['edit', [diff('a'), diff('b', 'x', '')], 'create'],
    ['edit', [diff('a'), diff('b', 'x', 'y')], 'edit'],
    ['edit', [], 'edit'],
    ['delete', [diff('a')], 'delete'],
    ['constructor', [], 'other'],
  ] as const) {
    assert.equal(read(request({ kind, content: parts })).step, step)
  }
  // The title does end in `e`, but in the middle of a word, so it doesn't repeat the path. A blank
  // path must not match every title.
  for (const path of ['e', ' ']) {
    assert.equal(read(request({ title: 'Empty the database', locations: [{ path }] })).title, 'Empty the database')
  }
  assert.equal(read(request({ title: 'Say more', content: [{ type: 'diff', newText: 'x' }] })).title, 'Say more')
  const changed = read(request({ content: [diff('a', 'x\r\n', 'x\n')] })).diffs[0]?.diff.hunks[0]?.lines
  assert.deepEqual(
    changed?.map(({ text }) => text),
    ['x', 'x⟨U+000D⟩'],
  )
})

test('a deletion is answered once, and the safe answer stands out', () => {
  // The first option of each tone wins. `allow_always` is passed over because its tone is
  // `always`, and `reject_always` is taken because it comes before `reject_once`.
  const options = [
    option('allow_always'),
    option('allow_once', 'yes'),
    option('reject_always', 'no'),
    option('reject_once'),
  ]
  const remove = (notice: unknown) => read(request({}, { options, _meta: { kivo: { delete: notice } } }))
  const paths = Array.from({ length: 75 }, (_, i) => (i === 0 ? 'x'.repeat(400) : `f${i}`))

  const trash = remove({ kinds: ['tool'], paths, more: 10, trash: true })
  assert.deepEqual(trash.options, [
    { optionId: 'yes', label: 'To trash', tone: 'danger' },
    { optionId: 'no', label: 'Never', tone: 'reject', primary: true },
  ])
  // Only 50 of the 75 paths are kept; the 25 cut off are added to the 10 the agent reported,
  // giving 35.
  assert.deepEqual([trash.deletion?.paths.length, trash.deletion?.more, trash.deletion?.unread], [50, 35, false])
  assert.equal(trash.deletion?.paths[0], `${'x'.repeat(299)}…`)

  // Trash is promised only when `tool` is the sole kind, so adding `rm` changes the button to a
  // plain deletion. Kinds come out in the fixed order without unknown ones, and the missing path
  // list sets `unread`.
  const both = remove({ kinds: ['rm', 'tool', 'other'], trash: true, more: 5e9 })
  assert.equal(both.options[0]?.label, 'Delete')
  assert.deepEqual(both.deletion, { kinds: ['tool', 'rm'], paths: [], more: 1e6, unread: true, trash: false })
  // A malformed notice still counts as a deletion, marked as not fully read, rather than being
  // ignored.
  assert.deepEqual(remove(true).deletion, { kinds: [], paths: [], more: 0, unread: true, trash: false })
})

test('a connector call is shown as what it will send', () => {
  const rawInput = { subject: 'Hi', to: 'a@x, b@x', extra: 'c\u200bd' }
  const details = read(request({ title: 'kivoai_gmail_send_email', kind: 'execute', rawInput }))
  assert.deepEqual([details.step, details.title, details.command], ['connector', undefined, undefined])
  assert.deepEqual(details.connector, {
    service: 'Gmail',
    action: 'send email',
    family: 'send',
    fields: [
      { key: 'to', kind: 'recipients', text: 'a@x\nb@x', count: 2 },
      { key: 'subject', kind: 'subject', text: 'Hi' },
      { key: 'extra', kind: 'other', text: 'c⟨U+200B⟩d' },
    ],
    recipients: 2,
  })
  assert.match(details.args ?? '', /"subject": "Hi"/)
})

test('a command that publishes says what it sends out', () => {
  // Unknown kinds are dropped and the rest follow the fixed order, not the agent's.
  const meta = { _meta: { kivo: { publish: ['deploy', 'git_push', 'x'] } } }
  assert.deepEqual(read(request({}, meta), 'locked').publish, { kinds: ['git_push', 'deploy'], unrestricted: 'locked' })
  assert.equal('publish' in read(request({}, { _meta: { kivo: { publish: 'deploy' } } })), false)
})

test('a notification names the step and the folder', () => {
  const tool = request({ title: 'kivoai_slack_post', kind: 'execute' })
  assert.deepEqual(permissionNotice(tool, 'C:\\Work\\My app\\'), {
    step: 'connector',
    connector: { service: 'Slack', family: 'send' },
    name: 'My app',
  })
  // The same request would read as `create` in the full view; the notification doesn't look at the
  // diffs, so it keeps the declared kind.
  assert.deepEqual(permissionNotice(request({ kind: 'edit', content: [diff('a')] }), FOLDER).step, 'edit')
  assert.deepEqual(permissionNotice(undefined, '/'), { step: 'other', connector: undefined, name: '/' })
})

test('the largest request is read without holding the process', () => {
  // Changes one line in ten, 1,500 in all, scattered over the text so that the diff can't skip a
  // long unchanged part. Both copies together stay below the size limit, so the request is really
  // read.
  const oldText = Array.from({ length: 15_000 }, (_, i) => `const value${i} = ${i}`).join('\n')
  const content = [diff('a', oldText.replace(/9 =/g, '9  ='), oldText)]
  const start = process.cpuUsage()
  read(request({ kind: 'edit', content }))
  // CPU time is in microseconds, so the limit is 1.5 seconds. Time spent waiting for other
  // processes doesn't count.
  assert.ok(process.cpuUsage(start).user < 1_500_000)
})
