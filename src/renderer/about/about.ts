import type { AboutState } from '../../shared/windows/localPage.ts'
import { applyColors, byId, setText, shellApi } from '../common/page.ts'

/** The version, and where to learn more. */

const COPIED_MS = 1600
const LINKS = ['help', 'whatsNew', 'contact', 'licenses', 'copy'] as const

const shell = shellApi()
const version = byId('version', HTMLElement)
const rights = byId('rights', HTMLElement)
const close = byId('close', HTMLButtonElement)
let labels: AboutState['labels'] | undefined

const buttons = new Map(
  LINKS.map((which) => {
    const button = document.createElement('button')
    button.type = 'button'
    button.addEventListener('click', () => {
      shell?.aboutLink(which)
      if (which !== 'copy' || !labels) return
      setText(button, labels.copied)
      setTimeout(() => setText(button, labels?.copy ?? ''), COPIED_MS)
    })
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
  labels = state.labels
  applyColors(state.colors)
  document.documentElement.lang = state.lang
  document.title = labels.title
  setText(version, labels.version)
  setText(rights, labels.rights)
  setText(close, labels.close)
  for (const [which, button] of buttons) setText(button, labels[which])
})
shell?.ready()
