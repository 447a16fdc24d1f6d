/*
 * Serves the shell's pages under their own scheme and lets a parent process drive them over IPC. A
 * request carries an id, a command name and arguments, and the reply repeats the id with a value
 * or an error. Messages from the page gather in one shared list until the parent asks for them.
 * The scheme has to be registered before the app is ready, and the handlers have to exist before
 * id 0 is sent.
 */
import { app, ipcMain, protocol, session, WebContentsView } from 'electron'

import { answerWithFile } from '../../src/main/core/pageFiles.ts'
import { appPaths } from '../../src/main/core/paths.ts'
import { SHELL } from '../../src/shared/channels.ts'
import { SHELL_ORIGIN, SHELL_PARTITION, SHELL_SCHEME } from '../../src/shared/config.ts'
import { SHELL_CSP, SHELL_TYPES } from '../../src/shared/core/shellFiles.ts'

/**
 * Shows one of the application's own pages at a time, with its real bridge and policy. The test that started this
 * process chooses the page, sends it messages and runs scripts in it. It receives what the page sends.
 */

const paths = appPaths(app.getAppPath())
const heard: unknown[][] = []
let view: WebContentsView | undefined

async function open(address: string, width: number, height: number): Promise<void> {
  view?.webContents.close()
  view = new WebContentsView({
    webPreferences: {
      session: session.fromPartition(SHELL_PARTITION),
      preload: paths.shellBridgeScript,
      sandbox: true,
    },
  })
  view.setBounds({ x: 0, y: 0, width, height })
  // Emptied before loading, because the new page may already send messages while it loads.
  heard.length = 0
  await view.webContents.loadURL(`${SHELL_ORIGIN}/${address}`)
}

const commands: Record<string, (...args: never[]) => unknown> = {
  open,
  resize: (width: number, height: number) => view?.setBounds({ x: 0, y: 0, width, height }),
  push: (state: unknown) => view?.webContents.send(SHELL.state, state),
  run: (code: string) => view?.webContents.executeJavaScript(code, true),
  // Hands over the list and empties it, so a second call returns just what came in between.
  heard: () => heard.splice(0),
}

protocol.registerSchemesAsPrivileged([{ scheme: SHELL_SCHEME, privileges: { standard: true, secure: true } }])
app.on('ready', () => {
  const pages = { scheme: SHELL_SCHEME, folder: paths.renderer, types: SHELL_TYPES, policy: SHELL_CSP }
  session.fromPartition(SHELL_PARTITION).protocol.handle(SHELL_SCHEME, (request) => answerWithFile(request, pages))
  for (const channel of Object.values(SHELL)) {
    ipcMain.on(channel, (_event, ...args) => {
      heard.push([channel.replace('kivoai-shell:', ''), ...args])
    })
  }
  process.on('message', async ({ id, command, args }: { id: number; command: string; args: never[] }) => {
    try {
      process.send?.({ id, value: await commands[command]?.(...args) })
    } catch (error) {
      // A failure is answered as text, otherwise the parent would wait for this id forever.
      process.send?.({ id, error: String(error) })
    }
  })
  process.on('disconnect', () => app.exit())
  // Id 0 announces readiness. It can't clash with a request, since the parent counts those from 1.
  process.send?.({ id: 0 })
})
