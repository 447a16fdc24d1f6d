import type { Application } from '../application.ts'
import type { QuickWindowOptions } from '../windows/quickWindow.ts'

export function quickWindowOptions({ context, lifecycle, windows, windowWork }: Application): QuickWindowOptions {
  return {
    ...context,
    mayOpen: () => !lifecycle.quitting,
    // On macOS the application runs on without windows. Elsewhere a hidden quick window must not keep it running.
    staysHidden: () => process.platform === 'darwin' || windows.all.length > 0,
    onSitePageGone: (owner) => windowWork.forgetPage(owner),
  }
}
