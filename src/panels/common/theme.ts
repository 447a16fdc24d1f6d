import type { PanelTheme } from '../../shared/panels/events.ts'

/** Follows every change of the colours; components that draw with colours of their own read them again then. */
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

/** The colour that a token has now, as six hexadecimal digits; what lies behind a see-through one is not mixed in. */
export function probeColor(variable: string, fallback: string): string {
  const probe = document.createElement('i')
  // In a contrast theme every text has the system's colour for texts, which would become that of a surface.
  const bare = 'position: fixed; visibility: hidden; transition: none; forced-color-adjust: none'
  probe.style.cssText = `${bare}; color: var(${variable}, ${fallback})`
  document.body.append(probe)
  const color = getComputedStyle(probe).color
  probe.remove()
  const channels = /^rgba?\((\d+),\s*(\d+),\s*(\d+)/.exec(color)?.slice(1)
  if (!channels) return fallback
  return `#${channels.map((channel) => Number(channel).toString(16).padStart(2, '0')).join('')}`
}
