/*
 * Paints the recording dot straight into bitmap pixels, once over the tray's icon and once on an
 * empty square for the taskbar button. Both go through one painting step that changes the buffer
 * it is given. A failure comes back as null or false, not as an exception.
 */
import { type BaseWindow, type NativeImage, nativeImage } from 'electron'

import { paintDot } from '../../shared/capture/meeting.ts'
import type { Size } from '../../shared/site/desktop.ts'
import { log } from '../core/log.ts'
import { pixelOrder } from '../core/pixelOrder.ts'

const OVERLAY = { width: 16, height: 16 }

function withDot(pixels: Buffer, { width, height }: Size, place: { x: number; y: number; r: number }): NativeImage {
  const redFirst = pixelOrder((png) => nativeImage.createFromBuffer(png)) === 'rgba'
  paintDot(pixels, width, height, place.x, place.y, place.r, redFirst)
  return nativeImage.createFromBitmap(pixels, { width, height, scaleFactor: 1 })
}

/** Returns the tray's icon with the dot for a recording in its corner. */
export function dottedTrayIcon(file: string): NativeImage | null {
  try {
    const icon = nativeImage.createFromPath(file)
    const size = icon.getSize()
    // Electron returns an empty image, not an error, for a file that it can't read.
    if (size.width === 0 || size.height === 0) return null
    // A 32-pixel square icon gets a radius of 8.32 and a centre at 23.18, half a pixel from the
    // edges.
    const r = Math.max(2.5, 0.26 * Math.min(size.width, size.height))
    const place = { x: size.width - r - 0.5, y: size.height - r - 0.5, r }
    return withDot(Buffer.from(icon.toBitmap()), size, place)
  } catch (error) {
    log.warn('icône du voyant non dessinée', error)
    return null
  }
}

/**
 * Kept after the first drawing. A failed one leaves it unset, so the next call tries again.
 */
let overlayDot: NativeImage | undefined

/** Shows the dot on the window's taskbar button, which only Windows supports. */
export function showOverlayDot(window: BaseWindow, description: string): boolean {
  if (process.platform !== 'win32' || window.isDestroyed()) return false
  try {
    overlayDot ??= withDot(Buffer.alloc(OVERLAY.width * OVERLAY.height * 4), OVERLAY, { x: 8, y: 8, r: 7 })
    window.setOverlayIcon(overlayDot, description)
    return true
  } catch {
    return false
  }
}
