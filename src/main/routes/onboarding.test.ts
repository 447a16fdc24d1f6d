import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import { DESKTOP_IPC } from '../../shared/channels.ts'
import type { Application } from '../application.ts'
import { Gestures } from '../core/gestures.ts'
import { testIpc } from './fixture.ts'
import { registerOnboardingRoutes } from './onboarding.ts'

test('the Code page opens the assistant after a click, and not after a key', async () => {
  const opened: string[] = []
  const gestures = new Gestures()
  const view = Object.assign(new EventEmitter(), { id: 1 })
  gestures.attach(view)
  const { ipc, askInShort } = testIpc('en')
  registerOnboardingRoutes(ipc, {
    context: { lang: 'en' },
    gestures,
    onboarding: { open: (step: string) => opened.push(step) },
    pages: { showsCode: () => true },
  } as unknown as Application)
  const open = () => askInShort(DESKTOP_IPC.openSetup, 1, 'kivoCli')

  view.emit('before-input-event', {}, { type: 'keyDown', key: 'Enter' })
  view.emit('input-event', {}, { type: 'rawKeyDown' })
  assert.match(await open(), /^refused: /)
  view.emit('input-event', {}, { type: 'mouseDown', button: 'left' })
  assert.equal(await open(), 'ok')
  assert.match(await open(), /^refused: /)
  assert.deepEqual(opened, ['kivoCli'])
})
