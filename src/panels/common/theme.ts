import type { PanelTheme } from '../../shared/panels/events.ts'

/** Calls the listener when the theme changes, for components that must read their colours again. */
export function onThemeChange(listener: () => void): void {
  window.addEventListener('kivo-theme', listener)
}

function tell(detail: unknown): void {
  window.dispatchEvent(new CustomEvent('kivo-theme', { detail }))
}

export function applyPageTheme(theme: Partial<PanelTheme> | undefined): void {
  const { dark = false, background = '' } = theme ?? {}
  const { classList, style } = document.documentElement
  classList.toggle('dark', dark)
  classList.toggle('oled', dark && background === '#000000')
  if (background) style.setProperty('--background', background)
  tell(theme)
}

export function setCardFrame(card: boolean): void {
  if (document.body.classList.contains('card') === card) return
  document.body.classList.toggle('card', card)
  tell({ frame: true })
}

/** Returns the current colour of a token as six hexadecimal digits. Ignores its transparency. */
export function probeColor(variable: string, fallback: string): string {
  const probe = document.createElement('i')
  // Without this, a contrast theme would replace the colour with the system's text colour.
  const bare = 'position: fixed; visibility: hidden; transition: none; forced-color-adjust: none'
  probe.style.cssText = `${bare}; color: var(${variable}, ${fallback})`
  document.body.append(probe)
  const color = getComputedStyle(probe).color
  probe.remove()
  const channels = /^rgba?\((\d+),\s*(\d+),\s*(\d+)/.exec(color)?.slice(1)
  if (!channels) return fallback
  return `#${channels.map((channel) => Number(channel).toString(16).padStart(2, '0')).join('')}`
}
