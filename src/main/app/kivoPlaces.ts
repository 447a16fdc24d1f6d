/*
 * Turns a window's agent places into either a direct jump or a popup menu. The places come from
 * the activity record for the window's site page, so a window without one does nothing, as does
 * one with no places. Both routes end in the same opening call, which gets the page's id along
 * with the place's folder and session.
 */
import { TITLE_BAR_HEIGHT } from '../../shared/config.ts'
import { menuLabel } from '../../shared/menus/menuLabel.ts'
import { t } from '../../shared/texts/messages.ts'
import type { TitleAnchor } from '../../shared/windows/titleBar.ts'
import type { Application } from '../application.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

const PLACE_LABELS = {
  waiting: 'title.kivoPlaceWaiting',
  asking: 'title.kivoPlaceAsking',
  working: 'title.kivoPlaceWorking',
} as const

/** Opens the only folder where an agent waits or, if none waits, works. Otherwise a menu offers all of them. */
export class KivoPlaces {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  show(window: MainWindow, anchor: TitleAnchor | null): void {
    const { codeBridge, context, folders, platform } = this.#application
    const owner = window.siteContentsId
    if (owner === undefined) return
    const places = codeBridge.activity.placesFor(owner)
    const waiting = places.filter(({ state }) => state !== 'working')
    // Here "waiting" covers both waiting and asking. One waiting and two working opens the waiting
    // one; two waiting and one working leaves three places, so the menu appears.
    const [only, ...others] = waiting.length === 1 ? waiting : places
    if (!only) return
    const open = ({ folderId, sessionId }: typeof only) => folders.openPlace(owner, folderId, sessionId)
    if (others.length === 0) {
      open(only)
      return
    }
    const entries = places.map((place) => ({
      label: t(context.lang, PLACE_LABELS[place.state], {
        folder: menuLabel(place.name, process.platform),
      }),
      click: () => open(place),
    }))
    const at = { x: Math.max(0, Math.round(anchor?.x ?? 0)), y: TITLE_BAR_HEIGHT }
    platform.popUpMenu(window.win, at, entries, () => window.handKeyboardBack())
  }
}
