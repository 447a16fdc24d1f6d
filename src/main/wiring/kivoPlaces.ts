/*
 * Takes the person from the title bar to a folder where an agent works. The places come from the
 * code bridge for the page of that window, and a choice ends in `openCodePlace`, either directly
 * or through a native menu.
 */
import { Menu } from 'electron'

import { TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import { t } from '../../shared/texts/messages.ts'
import type { TitleAnchor } from '../../shared/windows/titleBar.ts'
import type { CodePlace } from '../agent/activity.ts'
import type { Slots } from '../slots.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { handKeyboardBack } from '../windows/titleKeyboard.ts'
import { openCodePlace } from './openFolder.ts'

/** Leads to where the agent works in that window: at once when it is plain where the person wants to go, else by a menu. */
export function showKivoPlaces(slots: Slots, window: MainWindow, anchor: TitleAnchor | null): void {
  const owner = window.siteContentsId
  if (owner === undefined) return
  const places = slots.codeBridge.placesFor(owner)
  const waiting = places.filter(({ state }) => state === 'waiting')
  const open = ({ folderId, sessionId }: CodePlace) => openCodePlace(slots, owner, folderId, sessionId)
  // A single waiting place wins over any number of working ones: with two working and one waiting,
  // `others` is empty and the waiting one opens at once. With two waiting, the menu lists all
  // places, working ones included.
  const [only, ...others] = waiting.length === 1 ? waiting : places
  if (!only) return
  if (others.length === 0) {
    open(only)
    return
  }
  const { lang } = slots.basis
  const menu = Menu.buildFromTemplate(
    places.map((place) => ({
      label: t(lang, place.state === 'waiting' ? 'title.kivoPlaceWaiting' : 'title.kivoPlaceWorking', {
        folder: place.name,
      }),
      click: () => open(place),
    })),
  )
  menu.popup({
    window: window.win,
    x: Math.max(0, Math.round(anchor?.x ?? 0)),
    y: TITLE_BAR_HEIGHT,
    // The menu takes the keyboard from the window, so it is handed back once the menu closes.
    callback: () => handKeyboardBack(window),
  })
}
