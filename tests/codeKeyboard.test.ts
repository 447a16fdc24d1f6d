import { test } from 'node:test'
import { button, openProject, project, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const file = { role: 'treeitem', name: 'a.txt' }

test('in the panels the application’s keys act, and the keyboard comes back to the one that had it', async (t) => {
  const kivo = await openProject(t, project({ 'a.txt': 'un\n' }))
  const windows = (count: number) =>
    soon(`${count} windows`, async () => (await kivo.read()).windows.filter(({ visible }) => visible).length === count)
  await kivo.press(button('Fichiers'))
  await kivo.find(file)
  await settled()
  await kivo.press(file)
  await kivo.find({ role: 'tab', name: 'a.txt' })
  await settled()
  await kivo.press('un')

  await kivo.key('Ctrl+N')
  await windows(2)
  await kivo.frame('close')
  await windows(1)
  await kivo.type('vingt-et-')
  await kivo.find('vingt-et-')

  // The panel that has the keyboard goes away: what is left must still hear the person.
  await kivo.press(file)
  await kivo.key('Ctrl+B')
  await kivo.gone(file)
  await kivo.key('Ctrl+N')
  await windows(2)
})
