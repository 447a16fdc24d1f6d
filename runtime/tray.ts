/*
 * Keeps an icon in the notification area of the desk and passes on what the person does with it.
 * The setters for image and tooltip change `#shown` and draw it again under the same id. The desk
 * answers through the callback of `#draw`: the action `menu` opens the current menu, and another
 * action becomes an event of that name.
 */
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import type { NativeImage } from 'electron'
import type { DeskTray } from './desk/model.ts'
import { newId, refused, show } from './desk/surroundings.ts'
import type { Menu } from './menu.ts'

function address(image: NativeImage | string): string {
  if (typeof image !== 'string') return image.toDataURL()
  return `data:image/png;base64,${readFileSync(image, 'base64')}`
}

export class Tray extends EventEmitter {
  readonly #shown: DeskTray
  #remove: (() => void) | undefined
  #menu: Menu | null = null
  #destroyed = false

  constructor(image: NativeImage | string) {
    super()
    if (refused.has('tray')) throw new Error('This system has no notification area')
    this.#shown = { id: newId(), tooltip: '', image: address(image) }
    this.#draw()
  }

  setImage(image: NativeImage | string): void {
    this.#shown.image = address(image)
    this.#draw()
  }

  setToolTip(tooltip: string): void {
    this.#shown.tooltip = tooltip
    this.#draw()
  }

  setContextMenu(menu: Menu | null): void {
    // The menu is looked up when the person asks for it, so a new one needs no drawing.
    this.#menu = menu
  }

  destroy(): void {
    this.#destroyed = true
    this.#remove?.()
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  #draw(): void {
    // After `destroy`, a new image or tooltip throws here instead of bringing the icon back.
    if (this.#destroyed) throw new Error('Tray is destroyed')
    this.#remove = show('trays', { ...this.#shown }, (act) => {
      if (act.act !== 'tray') return
      if (act.action === 'menu') this.#menu?.popup()
      else this.emit(act.action, {})
    })
  }
}
