import { pendingCapture } from '../../shared/app/quickPending.ts'
import { DESKTOP_IPC } from '../../shared/channels.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { readQuickOpen } from '../../shared/site/desktop.ts'
import { appPath } from '../../shared/site/urls.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import { clipboardConcealed } from '../app/clipboardIntake.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { confirmOptions } from '../core/native.ts'
import { type Checks, found } from './checks.ts'
import { BridgeError, type Ipc } from './ipc.ts'

/** Registers the site's requests about the quick window. */
export function registerQuickRoutes(
  ipc: Ipc,
  application: Application,
  checks: Pick<Checks, 'mayCapture' | 'mayComeForward'>,
): void {
  const { captureFlow, context, dictation, pages, platform, quickHandOver, quickWindow, windows } = application
  const { lang, site } = context
  const refuse = (key: MessageKey) => new BridgeError('refused', t(lang, key))
  let asking = false

  /**
   * Asks the person whether the page may have the clipboard's text. A second request during the question is refused.
   */
  const mayPaste = async (owner: number): Promise<boolean> => {
    if (asking) return false
    asking = true
    const question = confirmOptions(
      t(lang, 'quick.clipboardTitle'),
      t(lang, 'quick.clipboardBody'),
      t(lang, 'quick.clipboardPaste'),
      t(lang, 'approval.modeCancel'),
    )
    try {
      return (await platform.showQuestion(pages.windowFor(owner), question)) === 0
    } finally {
      asking = false
    }
  }
  const copiedText = async (owner: number): Promise<string> => {
    if (!quickWindow.isQuickSite(owner)) {
      log.warn('fenêtre rapide : presse-papiers refusé (hors de la fenêtre rapide)')
      throw refuse('quick.clipboardOnlyQuick')
    }
    if (!(await mayPaste(owner))) throw refuse('quick.clipboardRefused')
    if (await clipboardConcealed(platform.clipboard, process.platform)) throw refuse('quick.clipboardConcealed')
    return (await platform.clipboard.readText()).trim()
  }

  ipc.handle(DESKTOP_IPC.quickOpen, {
    page: 'any',
    read: readQuickOpen,
    person: checks.mayComeForward,
    run: async ({ text = '', withClipboard, withCapture, dictate }, message) => {
      if (dictate && !text && !withClipboard && !withCapture) {
        dictation.start(false)
        return
      }
      const copied = withClipboard ? await copiedText(message.owner) : ''
      const all = quickHandOver.cut([text, copied].filter((part) => part !== '').join('\n\n'))
      if (withCapture) checks.mayCapture(message)
      const taken = withCapture ? await captureFlow.run('region', { allowText: true }) : undefined
      const pending = { ...(all && { text: all }), ...(taken && pendingCapture(taken)) }
      quickWindow.show(all || taken ? pending : undefined)
    },
  })
  ipc.handle(DESKTOP_IPC.quickHide, { page: 'any', run: () => quickWindow.hide() })
  ipc.handle(DESKTOP_IPC.quickContinue, {
    page: 'any',
    read: (payload) => found(appPath(readMembers(payload)?.path, site.origin), 'invalid', 'Adresse invalide.'),
    person: checks.mayComeForward,
    run: (path) => {
      const current = windows.current()
      // Opened before the quick window is hidden, because the application would end without any window.
      const window = current ?? windows.open(path)
      quickWindow.hide()
      if (current) void window.navigate(path)
      else window.showAndFocus()
    },
  })
  ipc.handle(DESKTOP_IPC.quickTakePending, {
    page: 'any',
    run: (_, { owner }) => (quickWindow.isQuickSite(owner) && quickWindow.takePending()) || null,
  })
}
