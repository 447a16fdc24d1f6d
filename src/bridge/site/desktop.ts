/*
 * Builds the functions a page uses for the computer and the application, most of them an IPC
 * channel with a converter for the arguments. `desktopFamily` assembles them for one system and
 * one surface. Some converters pass a value on unchanged, others reduce it to a fixed shape, and
 * `declaration` throws on a state it cannot accept.
 */
import { DESKTOP_IPC, SITE } from '../../shared/channels.ts'
import { isRecord } from '../../shared/core/json.ts'
import type { DesktopApi } from '../../shared/site/kivoAI.ts'
import { DESKTOP_BRIDGE_VERSION, type Surface, TITLE_BAR_VERSION } from '../../shared/site/siteBridge.ts'
import { ask, type FamilyOf, hearSilently, order, tell, textOr } from './members.ts'

/**
 * A longer step name is cut, not refused: 40 characters become the first 32. A step that is not
 * text becomes null.
 */
const MAX_STEP_NAME = 32
/** The longest JSON text of the state that a page sets for the title strip, in characters. */
const MAX_TITLE_BAR = 16_384

const whole = (value: unknown) => value
/**
 * Turns undefined into null but keeps 0, false and '' as they are.
 */
const wholeOrNull = (value: unknown) => value ?? null

export const setBadge = tell(SITE.setBadge, (count) => ({ count }), 'number')

function declaration(state: unknown) {
  if (state === undefined || state === null) return null
  if (!isRecord(state)) throw new TypeError('titleBar.set : un objet ou null.')
  // Measures the JSON text, so keys, quotes and braces count: `{ a: 1 }` is 7 characters. A state
  // that contains itself makes `JSON.stringify` throw here. The state itself is returned, not its
  // text.
  if (JSON.stringify(state).length > MAX_TITLE_BAR) throw new RangeError('titleBar.set : état trop gros.')
  return state
}

/** The functions for the page's part of the title strip. */
const titleBar: FamilyOf<NonNullable<DesktopApi['titleBar']>> = {
  version: TITLE_BAR_VERSION,
  set: tell(SITE.titleBar, declaration),
  onAction: hearSilently(SITE.titleAction, (action) => (isRecord(action) ? [action] : undefined)),
}

/** Returns the functions for the computer and for the application itself. */
export function desktopFamily(os: string, surface: Surface): FamilyOf<DesktopApi> {
  // Two members depend on the arguments: `systemAudio` exists only on 'win32' and `titleBar` only
  // on the `main` surface. Elsewhere the key is absent, so a page can test for it before calling.
  return {
    version: DESKTOP_BRIDGE_VERSION,
    surface,
    capture: ask(DESKTOP_IPC.capture, wholeOrNull),
    meeting: {
      setRecording: order(DESKTOP_IPC.meetingSetRecording, (recording) => ({ recording: recording === true })),
      ...(os === 'win32' && { systemAudio: ask(DESKTOP_IPC.meetingSystemAudio) }),
    },
    quick: {
      open: order(DESKTOP_IPC.quickOpen, wholeOrNull),
      hide: order(DESKTOP_IPC.quickHide),
      continueInMain: order(DESKTOP_IPC.quickContinue, (path) => ({ path: textOr(path) })),
      takePending: ask(DESKTOP_IPC.quickTakePending),
    },
    openWindow: order(DESKTOP_IPC.openWindow, (path) => ({ path: typeof path === 'string' ? path : '/' })),
    setBadge,
    settings: {
      get: ask(DESKTOP_IPC.settingsGet),
      set: ask(DESKTOP_IPC.settingsSet, wholeOrNull),
    },
    checkForUpdates: ask(DESKTOP_IPC.checkUpdates),
    installUpdate: order(DESKTOP_IPC.installUpdate),
    info: ask(DESKTOP_IPC.info),
    manageTrustedFolders: order(DESKTOP_IPC.trustedOpen),
    openSetup: order(DESKTOP_IPC.openSetup, (step) => (typeof step === 'string' ? step.slice(0, MAX_STEP_NAME) : null)),
    setQuietHours: order(DESKTOP_IPC.setQuietHours, whole),
    setActivity: order(DESKTOP_IPC.setActivity, whole),
    setPinned: order(DESKTOP_IPC.setPinned, whole),
    kivoBot: {
      setState: order(DESKTOP_IPC.kivoBotSetState, whole),
      pcStatus: ask(DESKTOP_IPC.kivoBotPcStatus),
      pcPair: ask(DESKTOP_IPC.kivoBotPcPair),
      pcUnlink: order(DESKTOP_IPC.kivoBotPcUnlink),
    },
    ...(surface === 'main' && { titleBar }),
  }
}
