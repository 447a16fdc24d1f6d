/*
 * Supplies the capture flow with Electron's screens, sources and images, so that the flow gets
 * them through plain functions. Displays, the cursor and the text reader are looked up at each
 * call, because screens can be plugged in or the pointer moved between two captures.
 */
import { desktopCapturer, nativeImage, screen } from 'electron'

import { mayRecordScreen } from '../app/screenAccess.ts'
import type { Application } from '../application.ts'
import type { CaptureFlowDeps } from '../capture/captureFlow.ts'
import { pixelOrder } from '../core/pixelOrder.ts'
import { openCaptureOverlay } from '../windows/captureOverlay.ts'
import { hideAppWindows } from '../windows/hideWindows.ts'
import { ownMediaSourceIds } from './sharePicker.ts'

export function captureFlowDeps(application: Application): CaptureFlowDeps {
  const { lang, shellSession, paths, devtools } = application.context
  const decode = (bytes: Buffer) => nativeImage.createFromBuffer(bytes)
  return {
    lang,
    pictures: {
      decode,
      // The buffer holds raw pixels, not an encoded file. With a scale factor of 1 the image
      // measures as many units as it has pixels: 200 × 100 pixels give 200 × 100, even on a
      // display scaled to 200%.
      fromPixels: (pixels, size) => nativeImage.createFromBitmap(pixels, { ...size, scaleFactor: 1 }),
      pixelOrder: () => pixelOrder(decode),
    },
    mayRecordScreen: () => mayRecordScreen(application, undefined),
    hideAppWindows,
    ownMediaSourceIds,
    displays: () => screen.getAllDisplays(),
    // The display under the pointer, or the closest one if the pointer is on none.
    pointedDisplay: () => screen.getDisplayNearestPoint(screen.getCursorScreenPoint()).id,
    getSources: (type, thumbnailSize) => desktopCapturer.getSources({ types: [type], thumbnailSize }),
    textReader: () => application.localOcr,
    openOverlay: (bounds, events) =>
      openCaptureOverlay({ lang, shellSession, devtools, bridgeScript: paths.shellBridgeScript }, bounds, events),
  }
}
