import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { button, openProject, project } from './panels/folder.ts'

const settled = () => wait(1500)

test('first look', async (t) => {
  const kivo = await openProject(t, project(), { env: { SHELL: '/bin/bash' } })
  await kivo.press(button('Terminal'))
  await kivo.find('Aucun terminal')
  await settled()
  await kivo.picture('/tmp/shots/empty.png')
  await kivo.press(button('Nouveau terminal'))
  await kivo.point('Cliquez ici pour démarrer le terminal.')
  await kivo.hold()
  await kivo.release()
  await kivo.find('bash 1')
  await wait(1000)
  await kivo.type('echo bonjour; ls --color\n')
  await wait(1000)
  await kivo.picture('/tmp/shots/terminal.png')
  await kivo.find('bonjour')
})
