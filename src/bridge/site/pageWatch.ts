/*
 * Sends the page's language, its colours and a single ready signal. After the document is parsed,
 * a mutation observer runs `check` on changes, and the load event offers a second way to readiness
 * for pages without a splash screen. The last language and theme are remembered, so unchanged
 * values aren't sent again.
 */
import { SITE } from '../../shared/channels.ts'
import type { Line } from './host.ts'

const MAX_LANG = 35
/** How long after the load event a splash screen may appear. */
const LOAD_READY_MS = 150

function modeOf({ classList }: Element): 'dark' | 'light' | 'other' {
  if (classList.contains('dark')) return 'dark'
  return classList.contains('light') ? 'light' : 'other'
}

/** Reports the page's colours and language to the main process, and when its first screen is visible. */
export function watchPage(line: Pick<Line, 'send'>): void {
  let theme = ''
  let lang = ''
  let isReady = false
  let sawSplash = false

  function reportTheme(): void {
    const root = document.documentElement
    if (!root) return
    const nowLang = root.getAttribute('lang') ?? ''
    if (nowLang !== lang) {
      lang = nowLang
      // An emptied language is remembered but not sent, so a return from "" to "fr" is reported
      // again.
      if (lang !== '') line.send(SITE.siteLang, { lang: lang.slice(0, MAX_LANG) })
    }
    const color = document.querySelector('meta[name="theme-color"]')?.getAttribute('content') ?? ''
    const mode = modeOf(root)
    const nowTheme = `${mode} ${color}`
    if (nowTheme === theme) return
    theme = nowTheme
    line.send(SITE.theme, { color, mode })
  }

  function reportReady(source: 'splash' | 'load'): void {
    if (isReady) return
    isReady = true
    // The first frame may still show the previous content.
    requestAnimationFrame(() => requestAnimationFrame(() => line.send(SITE.ready, { source })))
  }

  function check(): void {
    reportTheme()
    if (isReady) return
    // The absence of a splash screen counts only after one was seen. Otherwise the first check
    // would report a page without one as ready.
    if (document.getElementById('splash-screen')) sawSplash = true
    else if (sawSplash) reportReady('splash')
  }

  function start(): void {
    check()
    // Added and removed nodes reveal the splash screen, while the three attributes cover the mode,
    // the theme colour and the language.
    const changes = { subtree: true, childList: true, attributeFilter: ['class', 'content', 'lang'] }
    if (document.documentElement) new MutationObserver(check).observe(document.documentElement, changes)
  }

  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', start, { once: true })
  else start()
  addEventListener(
    'load',
    () => {
      reportTheme()
      setTimeout(() => {
        // Once a splash screen was seen, only its removal makes the page ready, with no time
        // limit.
        if (!sawSplash) reportReady('load')
      }, LOAD_READY_MS)
    },
    { once: true },
  )
}
