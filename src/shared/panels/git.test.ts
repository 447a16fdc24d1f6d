/*
 * Checks the pure functions of the git view: the builders of command lines, the name checks, the
 * parsers of git's output and the choice of French error messages. Git never runs here. Arguments
 * are compared as arrays, and the parsers get handwritten output with the separators that git
 * prints. The tests share only `base` and can run in any order. Many cases hold input that two
 * rules could claim, so they also fix the order in which the rules apply.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  commitRefusal,
  gitArgs,
  gitErrorMessage,
  groupChanges,
  parseBranches,
  parseLog,
  parseRevParse,
  parseStatus,
  pathRuns,
  pushRefusal,
  validBranch,
  validRemote,
  worktreeBranchName,
  worktreeDirName,
} from './git.ts'

/**
 * Spelled out again instead of derived from the builders, so that a changed, missing or moved
 * option fails the comparison. `deepEqual` also checks the order.
 */
const base = [
  '--literal-pathspecs',
  ...['-c', 'core.quotepath=false', '-c', 'core.fsmonitor=false', '-c', 'color.ui=false'],
  ...['-c', 'core.pager=cat', '-c', 'diff.external='],
]

test('reading takes no lock, files stand behind all options, and a branch is pushed to its own name only', () => {
  // Only commands that read get `--no-optional-locks`, and it stands before the shared options.
  assert.deepEqual(gitArgs.remotes(), ['--no-optional-locks', ...base, 'remote'])
  // `-a` is a file name here. It stays one because it comes after `--`.
  assert.deepEqual(gitArgs.discard(['-a', 'b']), [...base, 'restore', '--worktree', '--', '-a', 'b'])
  // A push writes, so nothing stands before `base`, and the slice leaves exactly the command
  // itself.
  assert.deepEqual(gitArgs.pushUpstream('origin', '+main').slice(base.length), [
    ...['push', '--progress', '--set-upstream', 'origin', 'refs/heads/+main:refs/heads/+main'],
  ])
  // The count is truncated, 0 and NaN become 1, and the result is kept between 1 and 200: 30.9
  // gives 30, and 500 gives 200.
  for (const [n, asked] of [
    [0, '-n1'],
    [Number.NaN, '-n1'],
    [30.9, '-n30'],
    [500, '-n200'],
  ] as const) {
    // This searches an array, so a whole argument must be equal: `-n1` would not be found in
    // `-n15`.
    assert.ok(gitArgs.log(n).includes(asked), asked)
  }
})

test('no name or file list can become another command', () => {
  // One empty path refuses the whole list, even beside a good one. The error comes before any
  // arguments are returned.
  for (const paths of [[], ['a', '']]) assert.throws(() => gitArgs.discard(paths), { message: 'chemins invalides' })
  // Each call is wrapped in a function because the builders throw while they assemble the
  // arguments. Called directly in this list, they would throw outside `assert.throws`. A folder
  // may not start with "-", since it has no `--` before it.
  for (const build of [
    () => gitArgs.switchTo('--detach'),
    () => gitArgs.pushUpstream('--mirror', 'main'),
    () => gitArgs.pushUpstream('origin', ':main'),
    () => gitArgs.worktreeAdd('a', '--force'),
    () => gitArgs.worktreeAdd('a', ''),
  ]) {
    assert.throws(build, { message: 'nom invalide' })
  }
})

test('many files go to git in several lists that fit a command line', () => {
  // Each path counts 25 to 28 characters with its space and quotes, about 279,000 in all. At
  // 24,000 per list that makes 12 lists.
  const paths = Array.from({ length: 10_000 }, (_, at) => `src/a folder/file-${at}.ts`)
  const runs = pathRuns(paths)
  assert.deepEqual(runs.flat(), paths)
  assert.ok(runs.length < 20)
  // The separator has three characters, the same as the allowance for each path, so the joined
  // text measures what `pathRuns` counted, less three.
  for (const run of runs) assert.ok(run.join('" "').length < 24_000)
  const long = 'x'.repeat(30_000)
  // A path that is too long alone still gets its own list, because dropping it would lose a file.
  // It leaves negative room, so `b` has to open a new list.
  assert.deepEqual(pathRuns(['a', long, 'b']), [['a'], [long], ['b']])
  assert.deepEqual(pathRuns([]), [])
})

test('a branch has a name that git accepts', () => {
  assert.equal(validBranch(' main '), 'main')
  // 200 characters is the longest accepted name; 201 is refused below. Accents and a leading "+"
  // are allowed.
  for (const name of ['feature/été', '+main', 'a.b', 'x'.repeat(200)]) assert.equal(validBranch(name), name)
  const refused = ['', ' ', 'HEAD', '@', 'a..b', 'a//b', 'a/.b', '.a', '-x', '/x', 'x/', 'x.', 'x.lock', 'a b', 'a~1']
  for (const name of [
    ...refused,
    'a@{1}',
    'a^',
    'a:b',
    'a?',
    'a*',
    'a[',
    'a\\b',
    'a\nb',
    'a\x7f',
    'x'.repeat(201),
    7,
  ]) {
    // The name is the assertion's message, so a failure tells which one was accepted.
    assert.equal(validBranch(name), undefined, String(name))
  }
  for (const name of ['origin', '_a.b-c']) assert.equal(validRemote(name), name)
  // Remote names are stricter than branch names: they are not trimmed, `\w` covers only ASCII
  // letters, and the limit is 100 characters.
  for (const name of ['-o', '.o', 'a/b', 'é', '', 'o\n', 'x'.repeat(101)]) assert.equal(validRemote(name), undefined)
})

test('a worktree gets a branch and a folder of its own', () => {
  // Months count from 0, so 2 is March. The date is built and read in local time, so the expected
  // name holds in every time zone.
  const now = new Date(2025, 2, 7, 9, 5)
  assert.equal(worktreeBranchName(' my  feature ', now), 'my-feature')
  // A requested name that is invalid gives undefined. Only a blank or absent one falls back to the
  // time.
  assert.equal(worktreeBranchName('a..b', now), undefined)
  for (const wanted of ['', ' ', undefined]) assert.equal(worktreeBranchName(wanted, now), 'kivo/session-20250307-0905')
  // Each run of other characters becomes one "-". "Café" turns into "Caf-" and keeps that hyphen
  // before the separator, while hyphens at the ends of the branch part are removed: "é" leaves
  // nothing, so "session" stands in.
  for (const [repo, branch, folder] of [
    ['my repo', 'kivo/session-20250307-0905', 'my repo-session-20250307-0905'],
    ['Café', 'x', 'Caf--x'],
    ['projet', 'fix/été/1', 'projet-fix-t-1'],
    [' ', 'é', 'projet-session'],
  ] as const) {
    assert.equal(worktreeDirName(repo, branch), folder)
  }
})

test('the status is read whole, whatever a record holds', () => {
  // Three modes and two hashes: the five fields between the submodule field and the path of an
  // ordinary record.
  const zeros = '100644 100644 100644 0000000 1111111'
  // Records end with NUL, so names may hold spaces, quotes and line breaks. The broken rename
  // still takes the next record as its old path before it is dropped. A record with too few fields
  // is skipped without stopping the rest.
  const { branch, entries } = parseStatus(
    [
      '# branch.oid (initial)',
      '# branch.head (detached)',
      '# branch.ab +1 -x',
      '# stash 3',
      `1 MM N... ${zeros} a b  c.txt`,
      '2 R. broken',
      'old path of the broken one',
      `2 R. N... ${zeros} R100 new name`,
      'old\nname',
      `u UU N... 100644 100644 100644 100644 1 2 3 both`,
      '1 .M N... too short',
      '! ignored',
      '? "new" file',
      '',
    ].join('\0'),
  )
  // `+1 -x` doesn't match as a whole, so neither count is taken, not even the readable one.
  assert.deepEqual(branch, { head: null, oid: null, upstream: null, ahead: 0, behind: 0 })
  assert.deepEqual(entries, [
    { path: 'a b  c.txt', x: 'M', y: 'M', kind: 'changed' },
    { path: 'new name', x: 'R', y: '.', kind: 'renamed', orig: 'old\nname' },
    { path: 'both', x: 'U', y: 'U', kind: 'unmerged' },
    { path: '"new" file', x: '?', y: '?', kind: 'untracked' },
  ])
})

test('fifty thousand changes are read in a moment', () => {
  const zeros = '0'.repeat(40)
  const record = (at: number) => `1 A. N... 000000 100644 100644 ${zeros} ${zeros} ${at % 7}/Été ${at}.ts`
  const output = Array.from({ length: 50_000 }, (_, at) => record(at)).join('\0')
  // Measures processor time, in microseconds, so that waiting for other programs doesn't count.
  // The limit is 1.5 seconds, and the input is built before the start.
  const start = process.cpuUsage()
  assert.equal(groupChanges(parseStatus(output).entries, '').staged.length, 50_000)
  assert.ok(process.cpuUsage(start).user < 1_500_000)
})

test('the view shows the changes of its folder only', () => {
  // `src/a` came from outside the folder, so its old path is left out, and `src/` is the folder
  // itself, so it is no entry. `b.txt` changed in both places and appears in two groups.
  const entries = [
    { path: 'docs/a.md', x: '.', y: 'M', kind: 'changed' },
    { path: 'src/b.txt', x: 'M', y: 'M', kind: 'changed' },
    { path: 'src/a', x: 'R', y: '.', kind: 'renamed', orig: 'docs/a' },
    { path: 'src/Z', x: 'R', y: '.', kind: 'renamed', orig: 'src/y' },
    { path: 'src/', x: '?', y: '?', kind: 'untracked' },
    { path: 'src/new', x: '?', y: '?', kind: 'untracked' },
    { path: 'src/both', x: 'A', y: 'A', kind: 'unmerged' },
  ] as const
  for (const prefix of ['src', 'src/']) {
    // Names sort by language rules, so "Z" comes after "b.txt"; by character code it would come
    // first.
    assert.deepEqual(groupChanges(entries, prefix), {
      staged: [
        { path: 'a', status: 'R' },
        { path: 'b.txt', status: 'M' },
        { path: 'Z', status: 'R', orig: 'y' },
      ],
      unstaged: [
        { path: 'b.txt', status: 'M' },
        { path: 'new', status: '?' },
      ],
      conflicts: [{ path: 'both', status: 'U' }],
    })
  }
})

test('commits, branches and the place of the folder are read from what git prints', () => {
  const sha = 'a'.repeat(40)
  // The second record has only its hash, so the other fields get empty values and time 0. "noise"
  // is no hash and is dropped.
  assert.deepEqual(parseLog(`${sha}\x1faaaaaaa\x1fZoé\x1f17\x1f Fix \x1e\n${sha}\x1e\nnoise\x1e`), [
    { sha, short: 'aaaaaaa', author: 'Zoé', time: 17, subject: 'Fix' },
    { sha, short: '', author: '', time: 0, subject: '' },
  ])
  // `\x00` is written out before a digit because `\0` followed by a digit is a syntax error in a
  // module. "main" comes first as the current branch although its time is 1; the unreadable time
  // "x" counts as 0.
  assert.deepEqual(
    parseBranches('old\0\0 \x005\nnew\0origin/new\0 \x009\n\0\0 \x001\nmain\0\0*\x001\nodd\0\0 \0x\n').map(
      ({ name, upstream, time }) => [name, upstream, time],
    ),
    [
      ['main', null, 1],
      ['new', 'origin/new', 9],
      ['old', null, 5],
      ['odd', null, 0],
    ],
  )
  assert.deepEqual(parseRevParse('true\r\nC:/my repo\r\nsrc/\r\n'), { toplevel: 'C:/my repo', prefix: 'src/' })
  assert.deepEqual(parseRevParse('true\n/repo \n notes/\n'), { toplevel: '/repo ', prefix: ' notes/' })
  assert.deepEqual(parseRevParse('true\n/repo'), { toplevel: '/repo', prefix: '' })
  for (const output of ['false\n/repo\n', 'true', '']) assert.equal(parseRevParse(output), undefined)
})

test('a failure is told in one French message', () => {
  const behind = 'Le dépôt distant a des commits que vous n’avez pas : récupérez-les d’abord.'
  // Several outputs match two patterns, and the earlier one in the table must win: "already
  // exists, rejected" is about the name, and a 403 is about identification although "unable to
  // access" fits too. Where no pattern fits, the last "fatal:" line is preferred to the advice
  // after it.
  for (const [output, message] of [
    ["error: 'a' already exists, rejected", 'Ce nom existe déjà.'],
    [' ! [rejected] main -> main (fetch first)\nerror: failed to push some refs', behind],
    [
      ' ! [remote rejected] main -> main (pre-receive hook declined)\nerror: failed to push some refs',
      'Un script du dépôt (hook) a refusé l’opération.',
    ],
    ["fatal: '/webhooks' failed", "Git : '/webhooks' failed"],
    [
      "hint: The '.git/hooks/pre-push' hook was ignored because it's not set as executable.\nerror: RPC failed; HTTP 500",
      'Git : RPC failed; HTTP 500',
    ],
    [
      "fatal: sha1 file '/a/.git/index.lock' write error. Out of diskspace",
      'Le disque est plein : faites de la place, puis réessayez.',
    ],
    [
      'error: insufficient permission for adding an object to repository database .git/objects\nfatal: Unable to process path a',
      'Git ne peut pas écrire dans ce dépôt : vérifiez les droits de son dossier .git.',
    ],
    ['fatal: something odd\nhint: try again\n', 'Git : something odd'],
    ['Writing objects:   0% (1/6)\rfatal: the remote end hung up', 'Git : the remote end hung up'],
    [`ERROR: ${'x'.repeat(400)}\r\n \n`, `Git : ${'x'.repeat(300)}`],
    [
      "fatal: Unable to create '.git/index.lock': File exists.\n\nIf it still fails,\nremove the file manually to continue.",
      'Un autre programme travaille dans ce dépôt : réessayez, ou supprimez .git/index.lock s’il n’y en a plus.',
    ],
    [
      "fatal: Unable to create '.git/HEAD.lock': File exists.\n\nIf it still fails,\nremove the file manually to continue.",
      "Git : Unable to create '.git/HEAD.lock': File exists.",
    ],
    [
      'git@example.com: Permission denied (publickey,password).\nfatal: Could not read from remote repository.',
      'Git n’a pas pu s’identifier auprès du dépôt distant : connectez-vous dans un terminal.',
    ],
    [
      "fatal: unable to access 'https://example.com/a.git/': The requested URL returned error: 403",
      'Git n’a pas pu s’identifier auprès du dépôt distant : connectez-vous dans un terminal.',
    ],
    [
      "fatal: '/gone.git' does not appear to be a git repository\nfatal: Could not read from remote repository.",
      'Le dépôt distant est injoignable.',
    ],
    [
      "fatal: cannot switch branch while rebasing\nConsider 'git rebase --quit' or 'git worktree add'.",
      'Une opération de Git est en cours (un rebasage, par exemple) : terminez-la d’abord dans un terminal.',
    ],
    ['hint: only this', 'Git a échoué.'],
    ['', 'Git a échoué.'],
    [undefined, 'Git a échoué.'],
  ] as const) {
    assert.equal(gitErrorMessage(output), message)
  }
})

test('what a hook or the server wrote is not taken for git’s own words', () => {
  const hook = 'Un script du dépôt (hook) a refusé l’opération'
  // Holds the words of two known errors, so a message about either would show that a hook's output
  // was matched.
  const noise = 'ok: a rejected promise already exists\n'
  const failed = "error: failed to push some refs to '/webhooks.git'\n"
  const declined = (reason: string) => ` ! [remote rejected] main -> main (${reason})\n${failed}`
  // Code 1 without a line of git's own means that a hook refused. With normal output, only its
  // last line counts, otherwise "signingkey.txt" would be taken for a signing problem. With code
  // 128, that output is ignored.
  for (const [code, stderr, message, stdout = ''] of [
    [
      1,
      '\x1b[31mReceived promise resolved instead of rejected\x1b[0m\r\n\n1 failed\n',
      `${hook} : Received promise resolved instead of rejected · 1 failed`,
    ],
    [1, '', `${hook}.`],
    [
      1,
      noise,
      'Rien à valider.',
      'On branch main\n\tsigningkey.txt\nnothing added to commit but untracked files present\n',
    ],
    [1, `${noise}Aborting commit due to empty commit message.\n`, 'Git : Aborting commit due to empty commit message.'],
    [128, `${noise}fatal: something odd\n`, 'Git : something odd'],
    [
      128,
      `error: Committing is not possible because you have unmerged files.\nfatal: Exiting\n`,
      'Des conflits restent ouverts : réglez-les, puis marquez-les comme résolus.',
      'U\ta.txt\n',
    ],
  ] as const) {
    assert.equal(commitRefusal({ code, stdout, stderr }), message)
  }
  // A `[rejected]` line is matched alone, so the noise before it has no effect. For `[remote
  // rejected]`, the server's lines give the reason without its progress, and the text in
  // parentheses serves when there are none.
  for (const [code, stderr, message, stdout = ''] of [
    [1, failed, `${hook} : les tests sont rejected`, 'les tests sont rejected\n'],
    [
      1,
      `${noise} ! [rejected]        main -> main (fetch first)\n${failed}`,
      'Le dépôt distant a des commits que vous n’avez pas : récupérez-les d’abord.',
    ],
    [
      1,
      `remote: error: a.bin is 120 MB; rejected        \nremote: \nTo ../s\n${declined('pre-receive hook declined')}`,
      `${hook} : error: a.bin is 120 MB; rejected`,
    ],
    [
      1,
      `remote: Resolving deltas:  50% (1/2)   \rremote: Resolving deltas: 100% (2/2), done.   \nremote: At least 1 review is required\n${declined('push declined due to rules')}`,
      'Le dépôt distant a refusé l’opération : At least 1 review is required',
    ],
    [1, declined('shallow update not allowed'), 'Le dépôt distant a refusé l’opération : shallow update not allowed'],
    [1, `error: src refspec main does not match any\n${failed}`, 'Git : src refspec main does not match any'],
    [
      128,
      "remote: This name already exists\nfatal: unable to access 'https://example.com/': error 403",
      'Le dépôt distant est injoignable.',
    ],
  ] as const) {
    assert.equal(pushRefusal({ code, stdout, stderr }), message)
  }
  // Lines are added from the last one backwards while they fit in 300 characters. "the reason · 1
  // failed" takes 21, so the line of 400 becomes "…" and "first" is not reached.
  const long = commitRefusal({ code: 1, stdout: '', stderr: `first\n${'x'.repeat(400)}\nthe reason\n1 failed` })
  assert.equal(long, `${hook} : … · the reason · 1 failed`)
})
