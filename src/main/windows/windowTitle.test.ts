/*
 * Checks how raw page titles become window titles and how the title strip picks its texts. Each
 * row of the table pairs a page title with the title expected for it, and the raw title is the
 * assertion message, so a failing row names itself.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import { displayTitle, titleLabels, windowTitle } from './windowTitle.ts'

// The last row needs a cut by code points: 120 of these emoji are 240 UTF-16 units, so a plain cut
// of the string at 120 would keep only 60.
test('a window is called as its page, without the name of the site around it', () => {
  for (const [page, shown] of [
    ['Budget 2027 • Kivo AI', 'Budget 2027'],
    ['  Budget\n 2027 - kivo ai ', 'Budget 2027'],
    ['Budget • Kivo AI • Kivo AI', 'Budget • Kivo AI'],
    ['What Kivo AI can do', 'What Kivo AI can do'],
    ['Kivo AI', 'Kivo Desktop'],
    ['• Kivo AI', 'Kivo Desktop'],
    ['Kivo AI – Plateforme souveraine', 'Kivo Desktop'],
    ['', 'Kivo Desktop'],
    [undefined, 'Kivo Desktop'],
    ['x'.repeat(300), 'x'.repeat(120)],
    ['🙂'.repeat(121), '🙂'.repeat(120)],
  ] as const) {
    assert.equal(displayTitle(page), shown, page)
  }
  assert.equal(windowTitle('Budget • Kivo AI'), 'Budget · Kivo Desktop')
  assert.equal(windowTitle('Kivo AI'), 'Kivo Desktop')
})

test('the strip speaks of what is on: a recording, or the sound of the computer', () => {
  assert.equal(titleLabels('en', 'recording').recordingStop, 'Stop')
  assert.equal(titleLabels('en', 'sound').recordingStop, 'Turn off (reload the affected pages)')
  assert.equal(titleLabels('fr', null).kivoFolders, '{count} dossiers')
})
