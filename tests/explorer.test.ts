import { test } from 'node:test'
import { button, openProject, project } from './panels/folder.ts'

test('x', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir)
  await kivo.press(button('Fichiers'))
  await kivo.find({ role: 'treeitem', name: 'README.md' })
  await kivo.picture('/tmp/shots/explorer.png')
})
