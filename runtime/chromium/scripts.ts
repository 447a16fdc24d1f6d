import { randomBytes } from 'node:crypto'
import { attendFrame } from '../page/attend.ts'
import { type BridgeConfig, prepareBridge, type ToPage } from '../page/bridge.ts'
import { makeCodec } from '../page/codec.ts'
import { limitConsole } from '../page/console.ts'
import { makeCrossing } from '../page/crossing.ts'
import { preparePage } from '../page/document.ts'
import { keepPermissions } from '../page/permissions.ts'
import { keepPresence } from '../page/presence.ts'
import { keepSharing } from '../page/sharing.ts'

export const codec = makeCodec()

/** The name of the isolated world, in which bridge scripts run. */
export const BRIDGE_WORLD = 'bridge'

const TO_MAIN = 'toMain'
const FROM_MAIN = 'fromMain'
const START = 'startBridge'
/** The name of the event that connects the two worlds of a page. It is random, so that no page can guess it. */
const SECRET = `knock${randomBytes(9).toString('hex')}`
/** The maximum length of one message. The browser takes seconds for a longer one, or its pipe breaks. */
const PART_CHARACTERS = 4_000_000

export interface PageScripts {
  /** The text of the bridge script, if the page has one. */
  bridge: string | undefined
  argv: string[]
  schemes: string[]
  /** True when the application decides which sockets may open. */
  asksForSockets: boolean
}

/** Makes the runtime's scripts and the bridge script run in every new document, before the page's own scripts. */
export function installScripts(tell: (method: string, params: object) => void, scripts: PageScripts): void {
  const { bridge, argv, schemes, asksForSockets } = scripts
  const config: BridgeConfig = {
    argv,
    schemes,
    asksForSockets,
    secret: SECRET,
    toMain: TO_MAIN,
    fromMain: FROM_MAIN,
    start: START,
    platform: process.platform,
    arch: process.arch,
    versions: { ...process.versions },
  }
  const install = (source: string, world?: string) =>
    tell('Page.addScriptToEvaluateOnNewDocument', { source, ...(world && { worldName: world }) })

  install(`(${limitConsole})()`)
  tell('Runtime.addBinding', { name: TO_MAIN, executionContextName: BRIDGE_WORLD })
  install(`(${preparePage})('${SECRET}', ${makeCrossing}, ${keepPresence}, ${keepPermissions}, ${keepSharing})`)
  const parts = `(${makeCodec})(), ${makeCrossing}, ${attendFrame}`
  install(`(${prepareBridge})(${JSON.stringify(config)}, ${parts})`, BRIDGE_WORLD)
  if (!bridge) return
  install(`${START}((require, module, exports, process, location) => {${bridge}\n})`, BRIDGE_WORLD)
}

/** Yields the expressions that deliver a message when they are evaluated in the isolated world, in this order. */
export function* spoken(message: ToPage): Generator<string> {
  const text = codec.encode(message)
  for (let at = 0; at < text.length; at += PART_CHARACTERS) {
    const end = at + PART_CHARACTERS
    yield `${FROM_MAIN}(${JSON.stringify(text.slice(at, end))}, ${end < text.length})`
  }
}
