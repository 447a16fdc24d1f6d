/*
 * Describes the preview calls and hands their arguments on almost unchanged. Requests keep an id
 * of the wrong type, so `reload(5)` sends `{ previewId: 5 }`, while `setBounds`, which gets no
 * response, turns it into "".
 */
import { isRecord } from '../../shared/core/json.ts'
import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import type { PreviewApi } from '../../shared/site/kivoAI.ts'
import { ask, type FamilyOf, hear, order, tell, textOr } from './members.ts'

const preview = (previewId: unknown) => ({ previewId })

/**
 * Returning undefined makes the host drop the message. A valid one becomes the listener's
 * arguments: `{ previewId: "v", event: { type: "loaded" } }` arrives as "v" and the event object.
 */
function readEvent(message: unknown) {
  if (!isRecord(message) || typeof message.previewId !== 'string' || !isRecord(message.event)) return undefined
  return [message.previewId, message.event]
}

/** The functions for the previews that the application shows over the Code page. Their manager checks all arguments. */
export const previewFamily: FamilyOf<PreviewApi> = {
  show: ask(PREVIEW_IPC.show, (options) => options),
  setBounds: tell(PREVIEW_IPC.setBounds, (previewId, bounds) => ({ previewId: textOr(previewId), bounds })),
  navigate: order(PREVIEW_IPC.navigate, (previewId, target) => ({ previewId, target })),
  reload: order(PREVIEW_IPC.reload, preview),
  back: order(PREVIEW_IPC.back, preview),
  setDevice: order(PREVIEW_IPC.setDevice, (previewId, device) => ({ previewId, device })),
  capture: ask(PREVIEW_IPC.capture, preview),
  openExternal: order(PREVIEW_IPC.openExternal, preview),
  hide: order(PREVIEW_IPC.hide, preview),
  pickElement: ask(PREVIEW_IPC.pick, preview),
  cancelPickElement: order(PREVIEW_IPC.pickCancel, preview),
  onEvent: hear(PREVIEW_IPC.event, readEvent),
}
