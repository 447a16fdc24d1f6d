import assert from 'node:assert/strict'
import { test } from 'node:test'
import { frenchSpaces, keepNames, NBSP, pickLang } from './language.ts'
import { MESSAGES, type MessageKey, t } from './messages.ts'
import { shortcutLabel } from './shortcutLabel.ts'

const spaced = (text: string) => text.replaceAll('~', NBSP)

test('a text is filled in one pass, then set by the rules of its language', () => {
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
  assert.equal(t('fr', 'approval.position', { n: '{total}', total: 3 }), '{total} sur 3')
  assert.equal(t('en', 'toString' as MessageKey), 'toString')
})

test('French marks keep their space, names of products stay on one line', () => {
  for (const text of ['12:30', 'a:b', '«mot»', 'Réglages › Kivo · 3', 'a\t: b']) assert.equal(frenchSpaces(text), text)
  assert.equal(frenchSpaces('deux  : « oui » ; non !'), spaced('deux ~: «~oui~»~; non~!'))
  assert.equal(frenchSpaces(frenchSpaces('« a » : b')), frenchSpaces('« a » : b'))
  assert.equal(
    keepNames('(Kivo CLI), Kivo AI. Kivo CLIs, Kivo  CLI, Kivo Bot'),
    spaced('(Kivo~CLI), Kivo~AI. Kivo CLIs, Kivo  CLI, Kivo Bot'),
  )
})

test('the language is the first of the two that is asked for', () => {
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

test('both languages say every text, with the same values and their own signs', () => {
  const placeholders = (text: string) => [...text.matchAll(/\{\w+\}/g)].map(String).sort()
  for (const [key, { fr, en }] of Object.entries(MESSAGES)) {
    assert.deepEqual(placeholders(fr), placeholders(en), `${key}: give both languages the same {placeholders}`)
    assert.doesNotMatch(fr + en, /['"]/, `${key}: write ’ « » “ ” instead of straight quotes`)
    assert.doesNotMatch(en, / [:;!?]|[«»]/, `${key}: English puts no space before a mark`)
  }
})
