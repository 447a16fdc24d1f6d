import type { Application } from '../application.ts'
import type { QuickWindowOptions } from '../windows/quickWindow.ts'

export function quickWindowOptions({ context, lifecycle, windows, windowWork }: Application): QuickWindowOptions {
  return {
    ...context,
    mayOpen: () => !lifecycle.quitting,
    // A Mac's application stays without windows. Elsewhere it ends with the last one, and nobody sees this one.
    staysHidden: () => process.platform === 'darwin' || windows.all.length > 0,
    onSitePageGone: (owner) => windowWork.forgetPage(owner),
  }
}
