/*
 * Decides between light and dark colours from an override and the system's setting, and emits
 * `updated` only when that result differs from the one last announced. The desk's `colours` action
 * feeds the system's setting.
 */
import { EventEmitter } from 'node:events'
import { addToDesk } from './desk-host.ts'
import { system } from './system.ts'

class NativeTheme extends EventEmitter {
  #source: 'system' | 'light' | 'dark' = 'system'
  #told = system.dark

  constructor() {
    super()
    system.on('changed', () => this.#tell())
  }

  get shouldUseDarkColors(): boolean {
    return this.#source === 'system' ? system.dark : this.#source === 'dark'
  }

  get themeSource(): 'system' | 'light' | 'dark' {
    return this.#source
  }

  set themeSource(source: 'system' | 'light' | 'dark') {
    this.#source = source
    // Several assignments in one turn are judged together: on a light system, 'dark' followed by
    // 'light' emits nothing.
    setImmediate(() => this.#tell())
  }

  #tell(): void {
    if (this.#told === this.shouldUseDarkColors) return
    this.#told = this.shouldUseDarkColors
    this.emit('updated')
  }
}

export const nativeTheme = new NativeTheme()

addToDesk({
  state: () => ({}),
  act(act) {
    if (act.act === 'colours') system.set({ dark: act.dark })
  },
})
