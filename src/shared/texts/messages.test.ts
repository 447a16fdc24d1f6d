/*
 * Checks the texts of the interface in two ways. Some tests run the functions that choose a
 * language, fill in values, set French spacing, label shortcuts and translate refusals, with
 * tables of inputs and expected results. Others walk the text tables themselves, so a new text is
 * checked without a new test case. Expected strings write a non-breaking space as “~”, which the
 * spaced helper converts before the comparison.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { frenchSpaces, keepNames, NBSP, pickLang } from './language.ts'
import { MESSAGES, type MessageKey, t } from './messages.ts'
import { ENGLISH_REFUSALS, localizeMessage } from './refusals.ts'
import { shortcutLabel } from './shortcutLabel.ts'
import { WELCOME_TEXTS, wt } from './welcome.ts'

/**
 * A non-breaking space looks like a normal one in an editor, so a visible sign stands for it. An
 * expected text can't contain a real “~”.
 */
const spaced = (text: string) => text.replaceAll('~', NBSP)

test('a text is filled in one pass, then set by the rules of its language', () => {
  // “à lire : tout” shows that the spacing is applied after the filling, so values get it too.
  // “$&$'{name}” must come out literally, neither read as a replacement pattern nor filled again.
  // An inherited name doesn't count as a value, so its placeholder stays.
  for (const [lang, values, text] of [
    ['fr', { name: 'Projet' }, 'Ouvrir «~Projet~» dans Code~?'],
    ['en', { name: 'Projet' }, 'Open “Projet” in Code?'],
    ['fr', { name: 'à lire : tout' }, 'Ouvrir «~à lire~: tout~» dans Code~?'],
    ['en', { name: 'Kivo Desktop' }, 'Open “Kivo~Desktop” in Code?'],
    ['en', { name: "$&$'{name}" }, "Open “$&$'{name}” in Code?"],
    ['en', {}, 'Open “{name}” in Code?'],
    ['en', Object.create({ name: 'inherited' }), 'Open “{name}” in Code?'],
  ] as const) {
    assert.equal(t(lang, 'approval.folderHeading', values), spaced(text))
  }
  // The value of n looks like the placeholder for total, yet it must not become 3.
  assert.equal(t('fr', 'approval.position', { n: '{total}', total: 3 }), '{total} sur 3')
  // “toString” exists on the prototype of MESSAGES but isn't a key of its own, so the key itself
  // comes back.
  assert.equal(t('en', 'toString' as MessageKey), 'toString')
})

test('French marks keep their space, names of products stay on one line', () => {
  // These stay unchanged because a normal space is replaced but never added, and a tab doesn't
  // count as one.
  for (const text of ['12:30', 'a:b', '«mot»', 'Réglages › Kivo · 3', 'a\t: b']) assert.equal(frenchSpaces(text), text)
  // Of two spaces before the colon, just the one that touches it changes.
  assert.equal(frenchSpaces('deux  : « oui » ; non !'), spaced('deux ~: «~oui~»~; non~!'))
  // A second pass finds no normal space left to replace, so text that is already set can go
  // through again.
  assert.equal(frenchSpaces(frenchSpaces('« a » : b')), frenchSpaces('« a » : b'))
  assert.equal(
    keepNames('(Kivo CLI), Kivo AI. Kivo CLIs, Kivo  CLI, Kivo Bot'),
    spaced('(Kivo~CLI), Kivo~AI. Kivo CLIs, Kivo  CLI, Kivo Bot'),
  )
})

test('the language is the first of the two that is asked for', () => {
  // Tags in other languages, empty or undefined are skipped, case is ignored, and French is the
  // fallback.
  for (const [tags, lang] of [
    [['de-DE', 'en-GB', 'fr-FR'], 'en'],
    [['FR-ca'], 'fr'],
    [[undefined, '', 'en'], 'en'],
    [['de-DE'], 'fr'],
    [[], 'fr'],
    [undefined, 'fr'],
  ] as const) {
    assert.equal(pickLang(tags), lang, String(tags))
  }
})

test('a shortcut reads like the keys of that computer', () => {
  // “constructor” guards against finding a key name on an object's prototype. The Plus key must
  // read as “+” after the separator, hence “Ctrl++”. A missing shortcut reads like “off”.
  for (const [accelerator, lang, platform, label] of [
    ['CommandOrControl+Shift+Space', 'fr', 'darwin', 'Cmd+Maj+Espace'],
    ['CommandOrControl+Shift+Space', 'fr', 'win32', 'Ctrl+Maj+Espace'],
    ['Alt+Space', 'en', 'darwin', 'Option+Space'],
    ['Control+Return', 'en', 'darwin', 'Ctrl+Enter'],
    ['Super+F1', 'en', 'linux', 'Win+F1'],
    ['CommandOrControl+Plus', 'en', 'win32', 'Ctrl++'],
    ['Alt+constructor', 'fr', 'linux', 'Alt+constructor'],
    ['off', 'fr', 'linux', 'Aucun'],
    [undefined, 'en', 'linux', 'None'],
  ] as const) {
    assert.equal(shortcutLabel(accelerator, lang, platform), label, accelerator)
  }
})

test('every code that completes a key has its text', () => {
  // These keys are completed with a code while the application runs, so the compiler can't check
  // them. A new code must be added here along with its text.
  const families: Readonly<Record<string, string>> = {
    'approval.step.*': 'execute edit create read delete move search fetch think other',
    'approval.family.*': 'read send create update cancel delete other',
    'approval.field.*': 'recipients subject body amount files links other',
    'approval.blur.*': 'off detect secrets redact strict',
    'approval.publish.*': 'git_push pr_create deploy package_publish forge_write unrestricted_launch',
    'approval.shareMode.*': 'ask edits auto',
    'approval.remoteAnswered.*': 'allowed refused cancelled',
    'doc.kind.*': 'pdf docx xlsx csv image markdown text',
    'openFolder.*': 'drive_root network device invalid too_long missing not_folder',
    'finish.*': 'answer research image video',
    'confirm.*Title confirm.*Body confirm.*Ok':
      'autoUpdate openAtLogin clipboardShortcut dictateShortcut pinnedTitles kivoCliAutoUpdate microphone camera explorerMenu',
    '*.title *.body': 'offline unreachable crashed',
  }
  // Both sides are lists split at spaces, and each pattern is combined with each code: “*.title
  // *.body” with three codes gives six keys, from “offline.title” to “crashed.body”.
  const keys = Object.entries(families).flatMap(([patterns, codes]) =>
    patterns.split(' ').flatMap((pattern) => codes.split(' ').map((code) => pattern.replace('*', code))),
  )
  // Comparing the missing keys with an empty list makes a failure name them together. Without its
  // text, t would show the raw key to the user.
  assert.deepEqual(
    keys.filter((key) => !Object.hasOwn(MESSAGES, key)),
    [],
  )
})

test('both languages say every text, with the same values and their own signs', () => {
  // Sorting lets the two languages place their values in a different order. Repeats are kept, so a
  // value used twice in French must be used twice in English.
  const placeholders = (text: string) => [...text.matchAll(/\{\w+\}/g)].map(String).sort()
  // The welcome texts are added because MESSAGES doesn't include them.
  for (const [key, { fr, en }] of [...Object.entries(MESSAGES), ...Object.entries(WELCOME_TEXTS)]) {
    assert.deepEqual(placeholders(fr), placeholders(en), `${key}: give both languages the same {placeholders}`)
    assert.doesNotMatch(fr + en, /['"]/, `${key}: write ’ « » “ ” instead of straight quotes`)
    assert.doesNotMatch(en, / [:;!?]|[«»]/, `${key}: English puts no space before a mark`)
    assert.ok(fr && en, `${key}: say it in both languages`)
  }
  // Refusals are stored with normal spaces; the non-breaking ones appear when a message is shown.
  for (const text of Object.entries(ENGLISH_REFUSALS).flat()) assert.doesNotMatch(text, /['"\u00a0]/, text)
})

test('a refusal is put into the language of the interface once', () => {
  for (const [french, english, shown] of [
    ['Demande refusée.', 'Request refused.', 'Demande refusée.'],
    [
      'Dossier inconnu : choisissez-le à nouveau.',
      'Unknown folder: choose it again.',
      'Dossier inconnu~: choisissez-le à nouveau.',
    ],
    [
      'Code demande Kivo CLI 0.3.0 ou plus récent : mettez-le à jour.',
      'Code needs Kivo CLI 0.3.0 or later: update it.',
      'Code demande Kivo CLI 0.3.0 ou plus récent~: mettez-le à jour.',
    ],
    ['Kivo CLI n’a pas pu démarrer.', 'Kivo CLI could not start.', 'Kivo CLI n’a pas pu démarrer.'],
    ['constructor', 'constructor', 'constructor'],
  ] as const) {
    assert.equal(localizeMessage('en', french), english)
    // Text that is already English must pass through unchanged, so localizing a message twice does
    // no harm.
    assert.equal(localizeMessage('en', english), english)
    // A refusal that already has its French spacing must still be recognized.
    assert.equal(localizeMessage('en', spaced(shown)), english, 'set in French already')
    assert.equal(localizeMessage('fr', french), spaced(shown))
    assert.equal(localizeMessage('fr', spaced(shown)), spaced(shown))
  }
})

test('the welcome texts are filled and set like the others', () => {
  assert.equal(wt('fr', 'welcome.stepOf', { n: 3, total: 6 }), 'Étape 3 sur 6')
  // Without values the placeholder stays in the text, as it does with t.
  assert.equal(wt('en', 'kivo.installed'), 'Kivo CLI {version} is installed.')
  assert.equal(wt('fr', 'kivo.failed', { reason: 'a' }), spaced('Kivo CLI n’a pas pu être installé~: a'))
})
