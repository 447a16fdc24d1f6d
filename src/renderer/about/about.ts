/*
 * Builds the link buttons once, without text, and fills in texts and colours whenever the shell
 * sends an `about` state. Clicks and Escape only send requests back through the shell. `ready`
 * comes last, when the state listener is already registered.
 */
import { applyColors, byId, setText, shellApi } from '../common/page.ts'

/** Shows the application's version, and links to more information. */

const COPIED_MS = 1600
const LINKS = ['help', 'whatsNew', 'contact', 'licenses', 'copy'] as const

const shell = shellApi()
const version = byId('version', HTMLElement)
const rights = byId('rights', HTMLElement)
const close = byId('close', HTMLButtonElement)
/** How often the information had been copied when the previous state arrived. */
let copies: number | undefined

const buttons = new Map(
  LINKS.map((which) => {
    const button = document.createElement('button')
    button.type = 'button'
    button.addEventListener('click', () => shell?.aboutLink(which))
    const item = document.createElement('li')
    item.append(button)
    byId('links', HTMLElement).append(item)
    return [which, button]
  }),
)

close.addEventListener('click', () => shell?.aboutClose())
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') shell?.aboutClose()
})

shell?.onState((state) => {
  if (state.kind !== 'about') return
  const { labels } = state
  applyColors(state.colors)
  document.documentElement.lang = state.lang
  document.title = labels.title
  setText(version, labels.version)
  setText(rights, labels.rights)
  setText(close, labels.close)
  for (const [which, button] of buttons) setText(button, labels[which])
  const copy = buttons.get('copy')
  // The first state only sets the baseline, so copies made before it show no confirmation. If the
  // count then goes from 2 to 3, the button shows `copied` for 1600 ms.
  if (copy && copies !== undefined && state.copies > copies) {
    setText(copy, labels.copied)
    setTimeout(() => setText(copy, labels.copy), COPIED_MS)
  }
  copies = state.copies
})
shell?.ready()
