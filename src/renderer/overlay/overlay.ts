/*
 * Shows one of two faces: the symbol with its status lines in mode `splash`, or a message with a
 * retry button in every other mode. Each overlay state that the shell pushes goes through `draw`,
 * and the button, Enter and F5 lead back to `shell.retry`. The listeners are in place before
 * `ready` is called.
 */
import type { OverlayMode, OverlayState } from '../../shared/windows/localPage.ts'
import { applyColors, applySystemTheme, byId, setText, shellApi } from '../common/page.ts'
import { SplashStatus } from './splashStatus.ts'

/** Covers the site's page: with the symbol while it loads, or with the reason why it can't be shown. */

const shell = shellApi()
applySystemTheme()

const screen = byId('screen', HTMLElement)
const splash = byId('splash', HTMLImageElement)
const message = byId('message', HTMLElement)
const title = byId('title', HTMLElement)
const body = byId('body', HTMLElement)
const retry = byId('retry', HTMLButtonElement)
const spinner = byId('spinner', HTMLElement)
const retryLabel = byId('retry-label', HTMLElement)
const status = new SplashStatus(() => shell?.retry())
let lastMode: OverlayMode = 'splash'

function draw({ mode, lang, colors, labels, retrying, leaving }: OverlayState): void {
  applyColors(colors)
  document.documentElement.lang = lang
  screen.classList.toggle('leaving', leaving)
  const starting = mode === 'splash'
  splash.hidden = !starting
  splash.alt = labels.splash
  message.hidden = starting
  if (!starting) {
    setText(title, labels.title)
    setText(body, labels.body)
    retry.disabled = retrying
    spinner.hidden = !retrying
    setText(retryLabel, retrying ? labels.retrying : labels.retry)
    // Takes the focus only when the mode changes, so a repeated state doesn't pull it back from
    // where the person moved it.
    if (mode !== lastMode && !retrying) retry.focus({ preventScroll: true })
  }
  status.update(starting && !leaving, lang)
  lastMode = mode
}

retry.addEventListener('click', () => shell?.retry())
shell?.onState((state) => {
  if (state.kind === 'overlay') draw(state)
})
addEventListener('keydown', (event) => {
  if ((event.key !== 'Enter' && event.key !== 'F5') || message.hidden || retry.disabled) return
  // Without this, Enter on the focused button would also click it, and retry twice.
  event.preventDefault()
  shell?.retry()
})
shell?.ready()
