/*
 * Builds the tray's tooltip and menu from a TrayState and the menu context, without changing
 * either. Both texts take their recording and remote wording from the same two helpers, so they
 * can't disagree. The menu puts what is running first, with the means to stop it, then the ways to
 * open or start something, and quitting last.
 */
import type { MenuItemConstructorOptions } from 'electron'

import type { RemoteIndicator } from '../../shared/agent/codeRemote.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { RecordingLight } from '../../shared/windows/localPage.ts'
import { codeFolderItems, entry, grouped, settingsItems, startItems } from './appMenu.ts'
import type { MenuContext } from './menuContext.ts'

type Item = MenuItemConstructorOptions

/** The state that the tray's tooltip and menu show. */
export interface TrayState {
  badge: number
  activity: string | null
  recording: RecordingLight | null
  remote: RemoteIndicator['state']
}

function recordingLine(lang: Lang, light: RecordingLight): string {
  return t(lang, light === 'sound' ? 'meeting.trayLineSound' : 'meeting.trayLine')
}

/**
 * The empty state means that there is nothing to show. A state other than 'attached' or
 * 'confirming' gets the waiting text, so a newly added one would too.
 */
function remoteLine(lang: Lang, remote: RemoteIndicator['state']): string | undefined {
  if (remote === '') return undefined
  if (remote === 'attached') return t(lang, 'tray.remoteAttached')
  return t(lang, remote === 'confirming' ? 'tray.remoteConfirming' : 'tray.remoteWaiting')
}

export function trayTooltip(lang: Lang, { badge, recording, activity, remote }: TrayState): string {
  const head = badge > 0 ? t(lang, 'tray.tooltipBadge', { count: badge }) : t(lang, 'tray.tooltip')
  // The tooltip has room for one of the two: a recording hides the activity. With a badge of 0, no
  // recording, no activity and no remote session, just the plain head remains.
  const parts = [head, recording ? recordingLine(lang, recording) : activity, remoteLine(lang, remote)]
  // Drops null, undefined and empty parts, so no stray dot appears between the others.
  return parts.filter((part) => part).join(' · ')
}

/** Returns the tray's menu. `more` are the items of other features, in groups. */
export function trayMenu(context: MenuContext, state: TrayState, more: readonly (readonly Item[])[] = []): Item[] {
  const { actions, lang, updateReady } = context
  const { recording, remote, activity } = state
  // A disabled item serves as a line of text that can't be clicked.
  const line = (label: string): Item => ({ label, enabled: false })
  const piloted = remoteLine(lang, remote)
  // A group that doesn't apply is passed as an empty array, which `grouped` leaves out together
  // with its separator. The order of the arguments is the order in the menu.
  return grouped(
    recording
      ? [
          line(`● ${recordingLine(lang, recording)}`),
          entry(context, recording === 'sound' ? 'meeting.turnOff' : 'meeting.stop', actions.stopRecording),
        ]
      : [],
    piloted ? [line(`● ${piloted}`), entry(context, 'tray.remoteStop', actions.stopRemote)] : [],
    activity ? [line(activity)] : [],
    [
      entry(context, 'tray.open', actions.showMain),
      entry(context, 'menu.newChat', actions.newChat),
      ...startItems(context, { meeting: true }),
    ],
    codeFolderItems(context),
    ...more,
    updateReady === undefined ? [] : [entry(context, 'menu.installUpdate', actions.installUpdate)],
    [{ label: t(lang, 'menu.appSettings'), submenu: settingsItems(context) }],
    [entry(context, 'menu.quit', actions.quit)],
  )
}
