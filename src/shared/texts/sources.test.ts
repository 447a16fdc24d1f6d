/*
 * Checks the program's sources as text, for rules about texts that the compiler cannot enforce.
 * The sources are read once, when the module loads, and two of the tests share them. One collects
 * the sentences given to refusals and looks up each in `ENGLISH_REFUSALS`; another looks for casts
 * that would hide a key without a text. The search is made of regular expressions, not a parser,
 * so a third test pins the forms of code it must understand. When a refusal is raised in a new
 * form, add a sample there first.
 */
import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import * as codeErrors from '../agent/codeErrors.ts'
import { ENGLISH_REFUSALS } from './refusals.ts'

/**
 * The errors whose French message is put into English on its way to a page. `PanelError` is not among them:
 * the panels show theirs as they are.
 */
const REFUSALS = 'CodeBridgeError|PreviewError|BridgeError|CaptureRefused'

/**
 * Two folders up from `src/shared/texts` is `src`, whatever folder the tests are started from.
 */
const src = join(import.meta.dirname, '../..')
/**
 * Tests are left out because their samples, such as those further down, would be taken for real
 * refusals.
 */
const sources = globSync('**/*.ts', { cwd: src, exclude: ['**/*.test.ts'] }).map((file) => ({
  file: `src/${file}`,
  code: readFileSync(join(src, file), 'utf8'),
}))

/**
 * One group for each kind of quote, so exactly one of the three is set in a match. Quoted strings
 * end on their own line, while a template may run over several. The pattern has no `g` flag
 * because it serves as a part of other patterns, through `source`.
 */
const LITERAL = /'((?:[^'\\\n]|\\.)*)'|"((?:[^"\\\n]|\\.)*)"|`([^`]*)`/
/**
 * Gives the text as written in the source: an escape such as `\n` stays two characters.
 */
const literals = (code: string) =>
  [...code.matchAll(new RegExp(LITERAL, 'g'))].map((found) => found[1] ?? found[2] ?? found[3] ?? '')

/** What stands between the bracket at `open` and the one that closes it. */
function argumentsAt(code: string, open: number): string {
  // A literal is matched whole, so the brackets inside it are never counted: in `('busy', 'attend
  // (déjà).')` only the outer two change the depth. The expression is built anew on each call
  // because its `lastIndex` moves as it searches.
  const inside = new RegExp(`${LITERAL.source}|[()]`, 'g')
  // The first match must be the bracket at `open` itself, which brings the depth to 1. Starting
  // further on would end the search at the wrong bracket.
  inside.lastIndex = open
  let depth = 0
  for (let found = inside.exec(code); found; found = inside.exec(code)) {
    if (found[0] === '(') depth++
    // The result keeps the opening bracket and leaves out the closing one.
    if (found[0] === ')' && --depth === 0) return code.slice(open, found.index)
  }
  // Reached when the bracket is not closed: the rest of the code counts as arguments.
  return code.slice(open)
}

/** The sentences that a file puts into refusals: written there, named by a constant, or handed to a small helper. */
function refusalsOf(code: string): { line: number; text: string }[] {
  // A helper is a function or arrow whose body begins by making a refusal with a lowercase name as
  // its last argument, as in `no = (text: string) => new BridgeError('refused', text)`. Its name
  // is captured, so that calls to it can be searched too. The keywords are excluded because `if
  // (text === 'a b') { throw new BridgeError('refused', text) }` has the same shape, and 'a b'
  // would then pass for a refusal.
  const helpers = code.matchAll(
    new RegExp(
      `\\b(?!if\\b|for\\b|while\\b|switch\\b|catch\\b)(\\w+)\\s*(?:=\\s*)?\\([^()]*\\)[^;{}=]*(?:=>|\\{)\\s*` +
        `(?:return |throw )?new (?:${REFUSALS})\\([^()]*\\b[a-z]\\w*\\)`,
      'g',
    ),
  )
  // For a file with the helper `no`, the alternatives are `new (?:…)` and `\bno`. The helper's own
  // declaration may match as well, but its parameters add no sentence.
  const raised = [`new (?:${REFUSALS})`, ...[...helpers].map((found) => `\\b${found[1]}`)].join('|')
  // The constants of `codeErrors.ts` come first, for the files that import them. A constant of the
  // same name declared in the file then replaces the shared one.
  const constants = new Map<string, string>(Object.entries(codeErrors))
  // The value may start on the line after the `=`. Only its first literal is kept.
  for (const [, name = '', value = ''] of code.matchAll(/const ([A-Z_\d]+)(?:: string)? =\s*(['"`].*)/g)) {
    constants.set(name, literals(value)[0] ?? '')
  }
  return [...code.matchAll(new RegExp(`(?:${raised})\\(`, 'g'))].flatMap((found) => {
    // The match ends with the opening bracket, so its last character is where `argumentsAt` must
    // start.
    const given = argumentsAt(code, found.index + found[0].length - 1)
    // Capitals inside a sentence match too, and a name that is not a known constant gives an empty
    // text. Both are harmless: an empty text holds no space, so the filter below drops it.
    const named = [...given.matchAll(/\b[A-Z][A-Z_\d]+\b/g)].map(([name]) => constants.get(name) ?? '')
    const line = code.slice(0, found.index).split('\n').length
    // A code such as `unknown_session` and a key such as `code.onlyCodePage` hold no space.
    return [...literals(given), ...named].filter((text) => text.includes(' ')).map((text) => ({ line, text }))
  })
}

// The comparison is exact, down to the apostrophe and the kind of space. Each miss is listed with
// its file and line, so one run shows them all.
test('every refusal that a page can show has its English form', () => {
  const missing = sources.flatMap(({ file, code }) =>
    refusalsOf(code)
      .filter(({ text }) => !ENGLISH_REFUSALS.has(text))
      .map(({ line, text }) => `${file}:${line}  ${text}`),
  )
  assert.ok(
    missing.length === 0,
    `These refusals would reach an English interface in French:\n${missing.join('\n')}\nGive each its English form in \
src/shared/texts/refusals.ts (the French exactly as here, with ’ and ordinary spaces). When it holds a value, make it a \
text of src/shared/texts with a {placeholder}, and raise t(lang, …).`,
  )
})

// Each sample is a piece of code with the sentences it must yield, in order. Some must yield none:
// a key passed to `t` holds no space, and an `if` is not a helper. In the second sample both
// branches of the condition count, but the string given to `log` lies outside the brackets and
// does not.
test('the search for refusals sees through constants and helpers', () => {
  for (const [code, texts] of [
    [`throw new CodeBridgeError('busy', 'Une question attend (déjà).')`, ['Une question attend (déjà).']],
    [`new PreviewError('refused', ok ? 'Zone a.' : "Zone b.")\nlog('pas un refus')`, ['Zone a.', 'Zone b.']],
    [`const GONE = 'Session perdue.'\nthrow new BridgeError('gone', GONE)`, ['Session perdue.']],
    [`throw new CodeBridgeError('untrusted', UNTRUSTED_MESSAGE)`, [codeErrors.UNTRUSTED_MESSAGE]],
    [`const no = (text: string) => new BridgeError('refused', text)\nthrow no('Pas ici.')`, ['Pas ici.']],
    [`function no(text: string): never {\n  throw new BridgeError('refused', text)\n}\nno('Pas là.')`, ['Pas là.']],
    [`new BridgeError('refused', t(lang, 'code.trashGesture'))`, []],
    [`if (text === 'a b') {\n  throw new BridgeError('refused', text)\n}`, []],
  ] as const) {
    assert.deepEqual(
      refusalsOf(code).map(({ text }) => text),
      texts,
      code,
    )
  }
})

// A cast to a key type compiles even when no text has that key, so the compiler stays silent and
// only this search of the sources finds it.
test('no key of a text escapes the compiler', () => {
  const escaped = sources
    .filter(({ code }) => /\bas (?:unknown as )?(?:MessageKey|WelcomeKey)\b/.test(code))
    .map(({ file }) => file)
  assert.deepEqual(
    escaped,
    [],
    'A cast hides a key that has no text. Give the code that completes the key its own type instead: \
a template such as `doc.kind.…` is checked when what completes it is a union of the kinds.',
  )
})
