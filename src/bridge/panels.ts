import { contextBridge, ipcRenderer } from 'electron'

import { textOf } from '../shared/approvals/visible.ts'
import { isRecord, recordOf } from '../shared/core/json.ts'
import { PANEL_IPC } from '../shared/panels/channels.ts'
import { PANELS_ORIGIN } from '../shared/panels/contract.ts'
import type { PanelReply } from '../shared/panels/events.ts'
import type { KivoaiPanel } from '../shared/panels/panelApi.ts'

/** Exposes the panel API to the pages of the panels, and to no other page. The host does all checks. */

type PanelBridge = { [Name in keyof KivoaiPanel]: (...args: unknown[]) => unknown }
type Listener = (event: unknown) => void

const listeners = new Set<Listener>()

function request(op: unknown, args: unknown = {}): Promise<PanelReply> {
  return ipcRenderer.invoke(PANEL_IPC.call, { op: textOf(op), args })
}

function refusal(reply: unknown): Error {
  const { message } = recordOf(reply)
  return new Error(typeof message === 'string' ? message : 'Demande refusée.')
}

const panel: PanelBridge = {
  async call(op, args) {
    const reply = await request(op, args)
    if (reply?.ok === true) return reply.value
    throw refusal(reply)
  },
  async act(op, args) {
    const reply = await request(op, args)
    if (reply?.ok === true) return { value: reply.value }
    if (reply?.confirm) return { confirm: reply.confirm }
    throw refusal(reply)
  },
  onEvent(given) {
    if (typeof given !== 'function') return () => {}
    // Every call adds a new function, because two callers may pass the same one.
    const listener: Listener = (event) => given(event)
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
  ptyInput(id, data) {
    if (typeof id === 'string' && typeof data === 'string' && data !== '')
      ipcRenderer.send(PANEL_IPC.ptyInput, { id, data })
  },
}

/** Calls all listeners. An error in one doesn't stop the others, and is thrown later so that the page reports it. */
function deliver(event: unknown): void {
  for (const listener of [...listeners]) {
    try {
      listener(event)
    } catch (error) {
      setTimeout(() => {
        throw error
      })
    }
  }
}

if (`${location.protocol}//${location.host}` === PANELS_ORIGIN && window.top === window) {
  contextBridge.exposeInMainWorld('kivoaiPanel', panel)
  ipcRenderer.on(PANEL_IPC.event, (_event, event: unknown) => {
    if (isRecord(event)) deliver(event)
  })
}
