import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { button, openProject, project } from './panels/folder.ts'

const item = (name: string) => ({ role: 'treeitem', name })

test('x', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir)
  await kivo.press(button('Fichiers'))
  await kivo.find(item('README.md'))
  await wait(1500)
  await kivo.press(item('src'))
  await kivo.press(item('prix.ts'))
  await kivo.find({ role: 'tab', name: 'prix.ts' })
  await wait(1000)
  await kivo.picture('/tmp/shots/editor.png')
  await kivo.press('export')
  await kivo.type('// bonjour à tous\n')
  await wait(1000)
  await kivo.picture('/tmp/shots/editor2.png')
})
