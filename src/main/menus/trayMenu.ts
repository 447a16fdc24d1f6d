import type { MenuItemConstructorOptions } from 'electron'

import type { Lang } from '../../shared/texts/language.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import type { RecordingLight } from '../../shared/windows/localPage.ts'

type Item = MenuItemConstructorOptions

/** How far sessions are steered from another device; "" for not at all. */
export type TrayRemote = '' | 'waiting' | 'reconnecting' | 'attached' | 'confirming'

/** What the icon tells of. */
export interface TrayState {
  badge: number
  update: string | undefined
  activity: string | null
  recording: RecordingLight | null
  remote: TrayRemote
}

/** What its menu does. An entry whose action is missing is not there. */
export interface TrayActions {
  open(): void
  newChat(): void
  meeting(): void
  quit(): void
  stopRecording(): void
  stopRemote(): void
  installUpdate(): void
  /** The quick window and what goes to it, with their shortcuts. */
  startItems(): Item[]
  settingsItems(): Item[]
  codeItems(): Item[]
  kivoBotItems(): Item[]
  pinnedItems(): Item[]
}

function recordingLine(lang: Lang, light: RecordingLight): string {
  return t(lang, light === 'sound' ? 'meeting.trayLineSound' : 'meeting.trayLine')
}

function remoteLine(lang: Lang, remote: TrayRemote): string | undefined {
  if (remote === '') return undefined
  if (remote === 'attached') return t(lang, 'tray.remoteAttached')
  return t(lang, remote === 'confirming' ? 'tray.remoteConfirming' : 'tray.remoteWaiting')
}

export function trayTooltip(lang: Lang, { badge, recording, activity, remote }: TrayState): string {
  const head = badge > 0 ? t(lang, 'tray.tooltipBadge', { count: badge }) : t(lang, 'tray.tooltip')
  const parts = [head, recording ? recordingLine(lang, recording) : activity, remoteLine(lang, remote)]
  return parts.filter((part) => part).join(' · ')
}

export function trayMenu(lang: Lang, state: TrayState, actions: TrayActions): Item[] {
  const { recording, remote, activity, update } = state
  const entry = (key: MessageKey, click: () => void): Item => ({ label: t(lang, key), click: () => click() })
  const line = (label: string): Item => ({ label, enabled: false })
  const piloted = remoteLine(lang, remote)
  const groups: Item[][] = [
    recording
      ? [
          line(`● ${recordingLine(lang, recording)}`),
          entry(recording === 'sound' ? 'meeting.turnOff' : 'meeting.stop', actions.stopRecording),
        ]
      : [],
    piloted ? [line(`● ${piloted}`), entry('tray.remoteStop', actions.stopRemote)] : [],
    activity ? [line(activity)] : [],
    [entry('tray.open', actions.open), entry('menu.newChat', actions.newChat), ...withMeeting(lang, actions)],
    actions.codeItems(),
    actions.kivoBotItems(),
    actions.pinnedItems(),
    update === undefined ? [] : [entry('menu.installUpdate', actions.installUpdate)],
    [{ label: t(lang, 'menu.appSettings'), submenu: actions.settingsItems() }],
    [entry('menu.quit', actions.quit)],
  ]
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, at) => (at === 0 ? group : [{ type: 'separator' as const }, ...group]))
}

/** The meeting notes stand between the capture and the clipboard. */
function withMeeting(lang: Lang, { startItems, meeting }: TrayActions): Item[] {
  const items = startItems()
  const notes = { label: t(lang, 'menu.meeting'), click: () => meeting() }
  const at = items.findIndex(({ label }) => label === t(lang, 'menu.clipboard'))
  return at < 0 ? [...items, notes] : items.toSpliced(at, 0, notes)
}
