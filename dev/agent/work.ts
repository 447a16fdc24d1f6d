/*
 * Turns one prompt of the person into one job and carries it out through the turn. The job table
 * is tried from top to bottom, and the words a pattern captures become the job's arguments. Jobs
 * that act on files or commands put the action in a callback for `turn.step`, which asks for
 * permission if needed, runs the callback and returns false on refusal or failure; the job then
 * tells the result with `turn.say`. An aborted turn leaves by an exception, so no closing sentence
 * follows. Removed files are moved to a trash that mirrors the folder, which is what lets them be
 * restored later.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, extname, isAbsolute, join, relative, resolve } from 'node:path'
import { docKindOf } from '../../src/shared/documents/kinds.ts'
import { store } from './store.ts'
import type { Turn } from './turn.ts'
import { count, words } from './words.ts'

/**
 * Applied after the filters, so it limits what is listed and read, not how much of the folder is
 * walked.
 */
const MAX_FILES = 2_000
const MAX_BYTES = 200_000
/**
 * Chosen once, when the module loads. A notes file written earlier in the other language counts as
 * an ordinary file of the project.
 */
const NOTES = words('POINT-DU-PROJET.md', 'PROJECT-NOTES.md')

/** The jobs that the person can ask for. The first matching pattern counts. Without a match, the agent looks around. */
const JOBS: readonly (readonly [RegExp, (turn: Turn, ...found: string[]) => Promise<void>])[] = [
  [/^\s*(?:lance|exécute|run)\s+(.+)$/im, runCommand],
  [/^\s*(?:lis|montre|read)\s+(\S+)/im, readFile],
  [/^\s*(?:crée|écris|create|write)\s+(\S+)\s*([\s\S]*)/im, writeFile],
  [/^\s*(?:supprime|efface|delete)\s+(\S+)/im, deleteFile],
  [/\bdocuments?\b/i, listDocuments],
  [/\b(?:publie|pousse|push)\b/i, publish],
  [/\b(?:e-?mail|courriel)\b/i, sendMail],
  [/\b(?:serveur|arrière-plan|background)\b/i, runInBackground],
  [/\b(?:choix|choisis|question)\b/i, askQuestion],
]

/**
 * For “read notes.md”, `found` holds the whole match and then “notes.md”. `slice(1)` drops the
 * whole match, so `readFile` gets just the name. The order of the table matters: “run ls
 * documents” also contains a word of a later pattern, but runs as a command.
 */
export async function work(turn: Turn, prompt: string): Promise<void> {
  for (const [pattern, job] of JOBS) {
    const found = pattern.exec(prompt)
    if (found) return job(turn, ...found.slice(1))
  }
  return lookAround(turn)
}

/** Returns the absolute path of a file in the project folder, or undefined for a path outside it. */
async function inFolder(turn: Turn, path: string): Promise<string | undefined> {
  // Takes off the quotation marks and punctuation that surround a name in a sentence:
  // “`src/a.ts`,” becomes “src/a.ts”. Dots are removed only at the end, so “.env” and “../x” keep
  // theirs.
  const whole = resolve(turn.session.cwd, path.replace(/^[`"«]+|[`"».,]+$/g, ''))
  const inside = relative(turn.session.cwd, whole)
  // An empty relative path is the project folder itself, which is refused too, so no job can
  // delete or overwrite it as a file. The test for an absolute path matters on Windows, where
  // `relative` returns one for a file on another drive.
  if (inside !== '' && !inside.startsWith('..') && !isAbsolute(inside)) return whole
  await turn.say(
    words(
      'Je reste dans le dossier du projet : ce fichier est ailleurs.',
      'I stay in the project’s folder, and this file is elsewhere.',
    ),
  )
  return undefined
}

/**
 * Returns undefined for a file that is missing, too large or a folder. An empty file gives an
 * empty string, so callers must compare with undefined instead of testing for truth.
 */
function readText(file: string): string | undefined {
  try {
    return statSync(file).size <= MAX_BYTES ? readFileSync(file, 'utf8') : undefined
  } catch {
    return undefined
  }
}

async function lookAround(turn: Turn): Promise<void> {
  const { cwd } = turn.session
  const look = words('Parcourir le dossier', 'Look through the folder')
  const steps = [look, `${words('Écrire', 'Write')} ${NOTES}`, words('Vérifier le résultat', 'Check the result')]
  await turn.say(words('Je regarde d’abord ce que contient le projet.', 'First I look at what the project holds.'))
  // The length of the second argument marks the current step: an empty array puts the first step
  // in progress, and an array of three leaves none in progress.
  await turn.plan(steps, [])

  // Kept outside the callback because `turn.step` returns only whether the step succeeded, and the
  // text is needed again for the file.
  let notes = ''
  await turn.step({ kind: 'search', title: look, paths: [cwd] }, async (show) => {
    notes = describeFolder(cwd)
    await show(notes)
  })

  await turn.plan(steps, [true])
  const written = await edit(turn, join(cwd, NOTES), notes)
  // If the person refuses the file, `written` is false: the plan then shows that step as pending
  // while the check is in progress.
  await turn.plan(steps, [true, written])
  const checked = await command(turn, existsSync(join(cwd, '.git')) ? 'git status --short' : 'ls -l')
  await turn.plan(steps, [true, written, checked])

  await turn.say(
    [
      written
        ? words(
            `**C’est fait.** Le point sur le projet est dans \`${NOTES}\`.`,
            `**Done.** What I found is in \`${NOTES}\`.`,
          )
        : words('Je n’ai rien écrit.', 'I wrote nothing.'),
      checked
        ? words('L’état du dossier est affiché ci-dessus.', 'The state of the folder is shown above.')
        : words('Je n’ai pas vérifié l’état du dossier.', 'I did not check the state of the folder.'),
      words(
        'Dites-moi par quoi continuer : « lis », « écris », « supprime » ou « lance », puis un fichier ou une commande.',
        'Tell me how to go on: “read”, “write”, “delete” or “run”, then a file or a command.',
      ),
    ].join('\n\n'),
  )
}

/** Lists the documents of the folder, which the person can then open. */
async function listDocuments(turn: Turn): Promise<void> {
  // The limit comes before the sort, so in a very large folder the order of the walk decides which
  // documents are left out, not the alphabet.
  const names = globSync('**/*', {
    cwd: turn.session.cwd,
    exclude: (name) => /^(?:\.|node_modules$)/.test(basename(name)),
  })
    .filter((name) => docKindOf(name))
    .slice(0, MAX_FILES)
    .sort()
  await turn.say(
    names.length > 0
      ? [
          words('Voici les documents du dossier :', 'These are the documents of the folder:'),
          ...names.map((name) => `- \`${name}\``),
        ].join('\n')
      : words('Il n’y a pas de document dans ce dossier.', 'There is no document in this folder.'),
  )
}

/** Describes a project: its kinds of files, and the tasks that its comments mention. */
function describeFolder(cwd: string): string {
  // The notes file is left out so that the description doesn't depend on its own result. Otherwise
  // a second run in an unchanged folder would count one more file, and `edit` would see a change.
  // A file that disappears during the walk gives undefined instead of an exception, and is
  // skipped.
  const files = globSync('**/*', { cwd, exclude: (name) => /^(?:\.|node_modules$|dist$)/.test(basename(name)) })
    .filter((name) => name !== NOTES && statSync(join(cwd, name), { throwIfNoEntry: false })?.isFile())
    .slice(0, MAX_FILES)
    .sort()
  // Counts the files by extension and keeps the eight largest groups. “Makefile” has no extension
  // and goes into a group with a name of its own.
  const kinds = Object.entries(
    Object.groupBy(files, (name) => extname(name) || words('sans extension', 'no extension')),
  )
    .map(([kind, names = []]) => ({ kind, number: names.length }))
    .sort((a, b) => b.number - a.number)
    .slice(0, 8)
  const todos = files.flatMap((name) =>
    (readText(join(cwd, name)) ?? '').split('\n').flatMap((line, at) => {
      const todo = /\b(?:TODO|FIXME)\b[\s:]*(.{3,120})/.exec(line)?.[1]
      return todo ? [`- ${name}:${at + 1} : ${todo.trim()}`] : []
    }),
  )
  return [
    `# ${basename(cwd)}`,
    '',
    `${count(files.length, 'fichier', 'file')}.`,
    ...kinds.map(({ kind, number }) => `- ${kind}${words(' :', ':')} ${number}`),
    '',
    words('## À faire', '## To do'),
    '',
    ...(todos.length > 0
      ? todos.slice(0, 20)
      : [words('Rien n’est noté dans les fichiers.', 'Nothing is noted in the files.')]),
    '',
  ].join('\n')
}

/** Writes a file in a step that shows the change first. */
async function edit(turn: Turn, path: string, newText: string): Promise<boolean> {
  const oldText = readText(path) ?? null
  // Equal text counts as success without a step, so the person isn't asked about a change that
  // changes nothing.
  if (oldText === newText) return true
  const act = oldText === null ? words('Créer', 'Create') : words('Modifier', 'Change')
  const title = `${act} ${relative(turn.session.cwd, path)}`
  // The difference is part of the step's content, so it is sent before the question and the person
  // sees what they allow. The callback, and with it the new folder, comes only after the
  // permission.
  return turn.step({ kind: 'edit', title, paths: [path], content: [{ type: 'diff', path, oldText, newText }] }, () => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, newText)
  })
}

/**
 * Runs a line in the shell and shows both of its outputs as they arrive. Any exit code other than
 * 0 becomes an exception, which `turn.step` reports as a failure below the output already shown.
 */
function command(turn: Turn, line: string): Promise<boolean> {
  return turn.step({ kind: 'execute', title: line, rawInput: { command: line } }, async (show) => {
    const child = spawn(line, {
      cwd: turn.session.cwd,
      shell: true,
      signal: turn.signal,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    // With an encoding set, the stream holds back an incomplete character until its other bytes
    // arrive, so an accent split between two chunks stays whole.
    child.stdout.setEncoding('utf8').on('data', show)
    child.stderr.setEncoding('utf8').on('data', show)
    const { promise, resolve: end, reject } = Promise.withResolvers<number | null>()
    // “close” comes after both outputs have ended, whereas “exit” can come while text is still on
    // its way. Stopping the turn kills the child and raises “error”, which rejects the promise.
    child.on('error', reject).on('close', end)
    const code = await promise
    // The code is null when a signal ended the command, which also counts as a failure and is
    // shown as “?”.
    if (code !== 0)
      throw new Error(
        `${words('La commande s’est terminée avec le code', 'The command ended with code')} ${code ?? '?'}.`,
      )
  })
}

async function runCommand(turn: Turn, line = ''): Promise<void> {
  const done = await command(turn, line.replaceAll('`', '').trim())
  await turn.say(
    done
      ? words('La commande est terminée, sans erreur.', 'The command has ended without an error.')
      : words('La commande n’est pas allée au bout.', 'The command did not get to its end.'),
  )
}

async function readFile(turn: Turn, name = ''): Promise<void> {
  const path = await inFolder(turn, name)
  if (!path) return
  const text = readText(path)
  // The text is read before the step, but the failure is thrown inside it, so that the step itself
  // appears as failed. The same value then decides the answer, and the result of the step isn't
  // needed.
  await turn.step({ kind: 'read', title: `${words('Lire', 'Read')} ${name}`, paths: [path] }, (show) => {
    if (text === undefined) throw new Error(words('Ce fichier ne se lit pas.', 'This file can’t be read.'))
    return show(text)
  })
  if (text === undefined) return turn.say(words(`Je n’ai pas pu lire \`${name}\`.`, `I could not read \`${name}\`.`))
  const lines = text.split('\n')
  await turn.say(
    `\`${name}\` ${words('a', 'has')} ${count(lines.length, 'ligne', 'line')}. ${words('Il commence ainsi :', 'It begins like this:')}\n\n> ${lines.find((line) => line.trim()) ?? ''}`,
  )
}

async function writeFile(turn: Turn, name = '', text = ''): Promise<void> {
  const path = await inFolder(turn, name)
  if (!path) return
  // Without a text, the file gets its own name as a heading: “create notes.md” writes “#
  // notes.md”. The text is trimmed first, so the file ends with exactly one line break.
  const written = await edit(turn, path, `${text.trim() || `# ${basename(path)}`}\n`)
  await turn.say(
    written
      ? words(`\`${name}\` est écrit.`, `\`${name}\` is written.`)
      : words(`Je n’ai pas touché à \`${name}\`.`, `I did not touch \`${name}\`.`),
  )
}

async function deleteFile(turn: Turn, name = ''): Promise<void> {
  const path = await inFolder(turn, name)
  if (!path) return
  const inside = relative(turn.session.cwd, path)
  const notice = { delete: { kinds: ['tool'], paths: [inside], more: 0, unread: false, trash: true } }
  // Being grave, this step asks even if the person has allowed its kind for good: `Turn` tests
  // `grave` before it looks at the kinds already allowed.
  const step = {
    kind: 'delete',
    title: `${words('Supprimer', 'Delete')} ${inside}`,
    paths: [path],
    notice,
    grave: true,
  } as const
  const done = await turn.step(step, () => {
    // Keeps the relative path inside the trash: “src/a.ts” goes to “src/a.ts” there.
    // `restoreFiles` relies on this to find the original place.
    const place = join(store.trash(turn.session.cwd), inside)
    mkdirSync(dirname(place), { recursive: true })
    renameSync(path, place)
  })
  await turn.say(
    done
      ? words(`\`${inside}\` est dans la corbeille.`, `\`${inside}\` is in the trash.`)
      : words(`\`${inside}\` est toujours là.`, `\`${inside}\` is still there.`),
  )
}

/** Only simulates a publication. No data leaves this computer. */
async function publish(turn: Turn): Promise<void> {
  const line = 'git push --dry-run'
  const notice = { publish: ['git_push'] }
  const step = { kind: 'execute', title: line, rawInput: { command: line }, notice, grave: true } as const
  // The callback starts no process and only shows a text. The command line is there for the
  // approval view.
  const done = await turn.step(step, (show) =>
    show(words('Rien n’est parti : c’était un essai.', 'Nothing has left: this was a trial.')),
  )
  await turn.say(
    done
      ? words('La publication est prête.', 'It is ready to be published.')
      : words('Rien n’est publié.', 'Nothing is published.'),
  )
}

async function sendMail(turn: Turn): Promise<void> {
  const rawInput = {
    to: ['equipe@kivoai.example'],
    subject: words('Point de la semaine', 'This week'),
    body: words(
      'Bonjour,\n\nVoici où en est le projet.\n\nBonne journée',
      'Hello,\n\nThis is where the project stands.\n\nHave a good day',
    ),
  }
  // Goes through the same grave approval as a real message would, but the callback only shows a
  // text.
  const step = { kind: 'other', title: 'kivoai_gmail_send_email', rawInput, grave: true } as const
  const done = await turn.step(step, (show) =>
    show(words('Message d’essai : rien n’a été envoyé.', 'A trial: nothing was sent.')),
  )
  await turn.say(
    done ? words('Le message est parti.', 'The message is on its way.') : words('Je n’envoie rien.', 'I send nothing.'),
  )
}

/** Starts a command that continues after the answer, as a development server does. */
async function runInBackground(turn: Turn): Promise<void> {
  const commandId = `bg_${Date.now()}`
  const report = (status: string) =>
    turn.client.notify<unknown>('_kivo/background/update', { sessionId: turn.session.sessionId, commandId, status })
  // This line is only displayed. The process below runs the same script with the Node.js
  // executable that runs the agent, so it doesn't depend on the search path.
  const line = 'node --eval "setTimeout(() => {}, 20000)"'
  const started = await turn.step({ kind: 'execute', title: line, rawInput: { command: line } }, async () => {
    // The turn's signal isn't passed on, so the process outlives a stopped turn. The step ends
    // once “running” is reported, without waiting for the twenty seconds.
    const child = spawn(process.execPath, ['--eval', 'setTimeout(() => {}, 20000)'], { stdio: 'ignore' })
    // Ends the child together with the agent if the agent exits first.
    process.on('exit', () => child.kill())
    // This report can come long after the answer, when nothing awaits it. The empty `catch` keeps
    // a closed connection from causing an unhandled rejection.
    child.on('exit', () => report('exited').catch(() => {}))
    await report('running')
  })
  await turn.say(
    started
      ? words(
          'Le serveur tourne en arrière-plan pendant vingt secondes.',
          'The server runs in the background for twenty seconds.',
        )
      : words('Je n’ai rien lancé.', 'I started nothing.'),
  )
}

async function askQuestion(turn: Turn): Promise<void> {
  const asked = turn.client.request<{ action: string; content?: { couleur?: string } }>('elicitation/create', {
    mode: 'form',
    sessionId: turn.session.sessionId,
    message: words('Quelle couleur pour le bouton ?', 'Which colour for the button?'),
    requestedSchema: {
      type: 'object',
      properties: {
        couleur: {
          type: 'string',
          title: words('Couleur', 'Colour'),
          enum: [words('Bleu', 'Blue'), words('Vert', 'Green'), 'Orange'],
        },
      },
      required: ['couleur'],
    },
  })
  // If the person stops the turn, they never answer the question.
  await Promise.race([asked, once(turn.signal, 'abort')])
  // Tells the two ends of the race apart: after an abort it throws, otherwise `asked` has already
  // settled and the next line returns at once.
  turn.signal.throwIfAborted()
  const answer = await asked
  // A refused or cancelled form has no colour, and the answer then keeps the present one.
  const colour = answer.action === 'accept' ? answer.content?.couleur : undefined
  await turn.say(
    colour
      ? `${words('Ce sera donc :', 'Then it will be')} ${colour.toLowerCase()}.`
      : words('Je garde la couleur actuelle.', 'I keep the present colour.'),
  )
}

/** Restores all files that were removed from a folder, except where a new file has taken the place. */
export function restoreFiles(cwd: string): string[] {
  const trash = store.trash(cwd)
  // Only files are moved back, so the emptied folders stay in the trash.
  const removed = globSync('**/*', { cwd: trash }).filter((name) => statSync(join(trash, name)).isFile())
  // The list is complete before the first move. A file whose place is taken stays in the trash and
  // is missing from the returned paths, which are relative to the folder.
  const restored = removed.filter((name) => !existsSync(join(cwd, name)))
  for (const name of restored) {
    mkdirSync(dirname(join(cwd, name)), { recursive: true })
    renameSync(join(trash, name), join(cwd, name))
  }
  return restored
}
