import { app, type BaseWindow, type NativeImage } from 'electron'

import { log } from '../core/log.ts'

/** The latest count of each window, so that a slow drawing of an older count doesn't replace it. */
const latest = new WeakMap<BaseWindow, number>()

/** Shows a count on the Dock, the launcher or the window's taskbar button. */
export async function applyBadge(
  count: number,
  window: BaseWindow,
  draw: (text: string) => Promise<NativeImage | null>,
  describe: (count: number) => string,
): Promise<void> {
  try {
    if (process.platform === 'darwin') app.dock?.setBadge(count <= 0 ? '' : count > 99 ? '99+' : String(count))
    else if (process.platform === 'linux') app.setBadgeCount(count)
    else if (process.platform === 'win32' && !window.isDestroyed()) {
      latest.set(window, count)
      const image = count > 0 ? await draw(count > 9 ? '9+' : String(count)) : null
      if (window.isDestroyed() || latest.get(window) !== count || (count > 0 && !image)) return
      window.setOverlayIcon(image, image ? describe(count) : '')
    }
  } catch (error) {
    log.warn('pastille non posée', error)
  }
}
