/*
 * Gives a page one object whose functions turn its calls into IPC messages and hand pushed
 * messages to its listeners. Arguments count as unknown values: they pass through `toNumber`,
 * `textOf` or a `shellPayload` reader before `ipcRenderer.send`, and calls that need none send the
 * channel alone. In the other direction, most listeners go through `pushed`, which picks the part
 * of the payload they receive.
 */
import { contextBridge, ipcRenderer } from 'electron'

import { textOf } from '../shared/approvals/visible.ts'
import { SHELL } from '../shared/channels.ts'
import { SHELL_ORIGIN } from '../shared/config.ts'
import { isRecord, type JsonRecord } from '../shared/core/json.ts'
import { toNumber } from '../shared/core/payload.ts'
import { type KivoaiShell, type LocalPageState, shellPayload } from '../shared/windows/localPage.ts'

/** Exposes the shell API to the application's own pages, and to no other page. */

type ShellBridge = { [Name in keyof KivoaiShell]: (...args: unknown[]) => void }

/**
 * Ignores a listener that is not a function, and drops payloads that are not records, so `read`
 * can destructure without a check. A further call adds a listener and replaces none.
 */
function pushed(channel: string, listener: unknown, read: (payload: JsonRecord) => unknown): void {
  if (typeof listener !== 'function') return
  ipcRenderer.on(channel, (_event, payload: unknown) => {
    if (isRecord(payload)) listener(read(payload))
  })
}

const shell: ShellBridge = {
  onState(listener) {
    if (typeof listener !== 'function') return
    // The wrapper keeps the IPC event from the page, which receives the state alone.
    ipcRenderer.on(SHELL.state, (_event, state: LocalPageState) => listener(state))
  },
  ready: () => ipcRenderer.send(SHELL.ready),
  retry: () => ipcRenderer.send(SHELL.retry),
  // A value with no numeric reading is sent as NaN: ('12', {}) becomes x 12 and y NaN.
  openMenu: (x, y) => ipcRenderer.send(SHELL.menu, { x: toNumber(x), y: toNumber(y) }),
  installUpdate: () => ipcRenderer.send(SHELL.installUpdate),
  titleClick: (click) => ipcRenderer.send(SHELL.titleClick, shellPayload.titleClick(click)),
  captureShown: () => ipcRenderer.send(SHELL.captureShown),
  captureMode: (mode) => ipcRenderer.send(SHELL.captureMode, { mode: textOf(mode) }),
  captureDone: (choice) => ipcRenderer.send(SHELL.captureDone, shellPayload.captureDone(choice)),
  onCaptureMode: (listener) => pushed(SHELL.captureModeChanged, listener, ({ mode }) => mode),
  onCaptureWindows: (listener) =>
    pushed(SHELL.captureWindows, listener, ({ windows }) => (Array.isArray(windows) ? windows : [])),
  captureEditDone: (answer) => ipcRenderer.send(SHELL.captureEditDone, shellPayload.captureEditDone(answer)),
  onCaptureSuggest: (listener) => pushed(SHELL.captureSuggest, listener, (update) => update),
  aboutLink: (which) => ipcRenderer.send(SHELL.aboutLink, { which: textOf(which) }),
  aboutClose: () => ipcRenderer.send(SHELL.aboutClose),
  approvalAnswer: (key, optionId) =>
    ipcRenderer.send(SHELL.approvalAnswer, { key: textOf(key), optionId: textOf(optionId) }),
  shareDone: (choice) => ipcRenderer.send(SHELL.shareDone, shellPayload.shareDone(choice)),
  docAction: (action) => ipcRenderer.send(SHELL.docAction, shellPayload.docAction(action)),
  trustedAction: (action) => ipcRenderer.send(SHELL.trustedAction, shellPayload.trustedAction(action)),
}

if (`${location.protocol}//${location.host}` === SHELL_ORIGIN) contextBridge.exposeInMainWorld('kivoaiShell', shell)
