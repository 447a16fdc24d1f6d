/*
 * Gives the page three functions that carry states in and requests out over IPC. Requests are
 * rebuilt here, so the main process receives only text fields.
 */
import { contextBridge, ipcRenderer } from 'electron'

import { SHELL_ORIGIN } from '../shared/config.ts'
import { recordOf } from '../shared/core/json.ts'
import { WELCOME_IPC, WELCOME_PAGE } from '../shared/onboarding/welcome.ts'

/** Exposes the welcome API to the welcome page, and to no other page. */

const texts = (from: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(from).filter(([, value]) => typeof value === 'string'))

const welcome = {
  onState(listener: unknown): void {
    if (typeof listener === 'function') ipcRenderer.on(WELCOME_IPC.state, (_event, state: unknown) => listener(state))
  },
  ready: (): void => ipcRenderer.send(WELCOME_IPC.ready),
  request(request: unknown): void {
    const { type, step, action } = recordOf(request)
    // `type` is always sent, as '' when absent. A `step` or `action` that isn't a string is
    // dropped: { type: 'go', step: 2 } is sent as { type: 'go' }.
    ipcRenderer.send(WELCOME_IPC.request, { type: String(type ?? ''), ...texts({ step, action }) })
  },
}

if (`${location.protocol}//${location.host}` === SHELL_ORIGIN && location.pathname === `/${WELCOME_PAGE}.html`) {
  contextBridge.exposeInMainWorld('kivoaiWelcome', welcome)
}
