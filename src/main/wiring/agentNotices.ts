/*
 * Connects the agent's notices to the windows, the notification service and the settings. Settings
 * and windows are looked up at each event, so a changed preference or a closed window counts at
 * once.
 */
import { NOTIFY_SETTING, shouldNotifyCode } from '../../shared/agent/codeNotify.ts'
import type { AgentNoticesDeps } from '../agent/notices.ts'
import type { Application } from '../application.ts'

export function agentNoticesDeps(application: Application): AgentNoticesDeps {
  const { folders, notifications, windows } = application
  const { lang, settings } = application.context
  return {
    lang,
    wants: (event, owner) => {
      const window = windows.windowOf(owner)
      // An owner without a window counts as not watched, and so does a visible window without the
      // focus.
      const watched = window?.visible === true && window.focused
      // Inside this function `notifications` is the setting, not the service of the same name
      // outside.
      const { notifications, [NOTIFY_SETTING[event]]: when } = settings.get()
      return shouldNotifyCode(notifications, when, watched)
    },
    notice: (notice) => notifications.notice({ ...notice, silent: !settings.get().notificationSound }),
    flash: (owner) => {
      const window = windows.windowOf(owner)
      if (window && !window.focused) window.win.flashFrame(true)
    },
    folderOpening: folders,
    isBusy: (connId) => application.codeBridge.activity.connBusy(connId),
    notifications,
  }
}
