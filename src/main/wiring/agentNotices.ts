import { NOTIFY_SETTING, shouldNotifyCode } from '../../shared/agent/codeNotify.ts'
import type { AgentNoticesDeps } from '../agent/notices.ts'
import type { Slots } from '../slots.ts'
import { openCodePlace } from './openFolder.ts'

export function agentNoticesDeps(slots: Slots): AgentNoticesDeps {
  const { windows } = slots
  const { lang, settings } = slots.basis
  return {
    lang,
    wants: (event, owner) => {
      const window = windows.windowOf(owner)
      const watched = window?.visible === true && window.focused
      const { notifications, [NOTIFY_SETTING[event]]: when } = settings.get()
      return shouldNotifyCode(notifications, when, watched)
    },
    notice: (notice) => slots.notifications.notice({ ...notice, silent: !settings.get().notificationSound }),
    flash: (owner) => {
      const window = windows.windowOf(owner)
      if (window && !window.focused) window.win.flashFrame(true)
    },
    openPlace: (...place) => openCodePlace(slots, ...place),
    isBusy: (connId) => slots.codeBridge.connBusy(connId),
    siteShowed: (...titles) => slots.notifications.siteShowedRecently(...titles),
    holdSite: (...titles) => slots.notifications.suppressSite(...titles),
  }
}
