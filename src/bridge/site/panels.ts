/*
 * Shapes the arguments of the panel calls into payloads for the main process. Small builders for
 * ids, files and rectangles are shared between the members. Wrong types don't throw here: text
 * becomes "" and unusable optional fields are left out. Keep the parameters of these functions
 * plain, because members.ts reads their `length` to decide how many arguments cross, and default
 * or rest parameters don't count.
 */
import { isRecord, recordOf } from '../../shared/core/json.ts'
import { toNumber } from '../../shared/core/payload.ts'
import { CODE_PANELS_IPC, PANELS_VERSION } from '../../shared/panels/channels.ts'
import type { PanelsApi } from '../../shared/site/kivoAI.ts'
import { ask, type FamilyOf, hear, order, tell, textOr } from './members.ts'

const MAX_ACCEPTS = 16
const MAX_ACCEPT_NAME = 32
/**
 * Longer messages are cut to this length, not refused.
 */
const MAX_COMMIT_MESSAGE = 20_000

const panel = (panelId: unknown) => ({ panelId: textOr(panelId) })
const connection = (connId: unknown) => ({ connId: textOr(connId) })
const file = (connId: unknown, path: unknown) => ({ ...connection(connId), path: textOr(path) })

/**
 * Numeric text is converted, so "12" becomes 12, while a missing side is sent as NaN. `radius`
 * appears in the result only if the page gave one.
 */
function rectangle(value: unknown) {
  const bounds = recordOf(value)
  return {
    x: toNumber(bounds.x),
    y: toNumber(bounds.y),
    width: toNumber(bounds.width),
    height: toNumber(bounds.height),
    ...('radius' in bounds && { radius: toNumber(bounds.radius) }),
  }
}

function mount(options: unknown) {
  const { connId, kind, bounds, accepts } = recordOf(options)
  // Names are filtered before the list is cut, so a name of 33 characters doesn't use up one of
  // the 16 places.
  const isName = (name: unknown) => typeof name === 'string' && name.length <= MAX_ACCEPT_NAME
  return {
    ...connection(connId),
    kind: textOr(kind),
    bounds: rectangle(bounds),
    ...(Array.isArray(accepts) && { accepts: accepts.filter(isName).slice(0, MAX_ACCEPTS) }),
  }
}

function openFile(connId: unknown, path: unknown, options: unknown) {
  const given = recordOf(options)
  const { diff } = given
  // `opts` is sent even when empty. For `{ line: "3", diff: "HEAD" }` it is `{ line: 3 }`, because
  // an unknown `diff` is dropped.
  return {
    ...file(connId, path),
    opts: {
      ...('line' in given && { line: toNumber(given.line) }),
      ...((diff === 'agent' || diff === 'git') && { diff }),
    },
  }
}

/** The functions for the panels that the application shows over the Code page. */
export const panelsFamily: FamilyOf<PanelsApi> = {
  version: PANELS_VERSION,
  mount: ask(CODE_PANELS_IPC.mount, mount, 'rect'),
  setBounds: tell(
    CODE_PANELS_IPC.setBounds,
    (panelId, bounds) => ({ ...panel(panelId), bounds: rectangle(bounds) }),
    'json',
    'rect',
  ),
  focus: tell(CODE_PANELS_IPC.focus, panel),
  unmount: tell(CODE_PANELS_IPC.unmount, panel),
  openFile: order(CODE_PANELS_IPC.openFile, openFile),
  revealInExplorer: order(CODE_PANELS_IPC.reveal, file),
  newTerminal: ask(CODE_PANELS_IPC.newTerminal, connection),
  setCommitMessage: tell(CODE_PANELS_IPC.setCommitMessage, (connId, text) => ({
    ...connection(connId),
    text: textOr(text, MAX_COMMIT_MESSAGE),
  })),
  onEvent: hear(CODE_PANELS_IPC.event, (event) =>
    isRecord(event) && typeof event.type === 'string' ? [event] : undefined,
  ),
}
