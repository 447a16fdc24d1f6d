/*
 * Builds the quick window's page, where a typed message and its attachments become one question in
 * a short conversation. The application announces new data with window events; the page then
 * fetches it with `takePending` and turns it into removable buttons, refusal notes and composer
 * text. `chat` carries the conversation's id from one question to the next until it is continued
 * in the main window. Without the desktop application, the buttons that depend on it stay hidden.
 */
import type { QuickPending } from '../../src/shared/site/kivoAI.ts'
import { desktopApp } from './bridge.ts'
import { Composer } from './composer.ts'
import { button, h, type Site, sayBeside } from './elements.ts'
import { talk } from './pages.ts'
import { Transcript } from './turn.ts'

/** The page of the quick window: a short conversation, and the data that the application hands over for it. */

/** Aborts the listeners of the previous page. */
let listening = new AbortController()

/** Makes an attachment for the next message. A click removes it. */
function attachment(site: Site, name: string, picture?: string): HTMLElement {
  const image = picture ? [h('img', { src: picture, alt: '' })] : []
  // The replacement is a function because a string would give `$` sequences such as `$&` in a file
  // name a special meaning.
  const element = h('button', { type: 'button', title: site.t('detach').replace('{name}', () => name) }, ...image, name)
  element.addEventListener('click', () => element.remove())
  return element
}

/** Makes an attachment for everything that the application hands over. */
function attachmentsOf(site: Site, pending: QuickPending): HTMLElement[] {
  const { attachText, capture, captureText, files = [] } = pending
  // Only images get a data URL to show; for other files the button has just the name.
  const pictured = [...files, ...(capture ? [capture] : [])].map(({ name, type, dataBase64 }) =>
    attachment(site, name, type.startsWith('image/') ? `data:${type};base64,${dataBase64}` : undefined),
  )
  return [
    ...pictured,
    ...(attachText ? [attachment(site, `${site.t('copiedText')} : ${attachText.slice(0, 40)}`)] : []),
    ...(captureText ? [attachment(site, captureText.name)] : []),
  ]
}

export function quickPage(site: Site): HTMLElement {
  const quick = desktopApp()?.desktop.quick
  const transcript = new Transcript(site)
  const attached = h('div', { className: 'attached' })
  let chat: string | undefined

  const composer = new Composer(site, 'quick', (text) => {
    // Only buttons are read, so refusal notes in the same element stay out of the message. An
    // attachment `a.png` adds the line `[a.png]`.
    const names = [...attached.querySelectorAll('button')].map(({ textContent }) => `[${textContent}]`)
    const said = talk(site, chat, [text, ...names].join('\n'))
    // Without a result, the attachments and `chat` stay as they were.
    if (!said) return false
    chat = said.id
    attached.replaceChildren()
    transcript.tell(said.messages.slice(-2))
    // `follow` is declared further down, so this callback must not run before `quickPage` has
    // reached that declaration.
    follow.hidden = !quick
    return true
  })
  const follow = button(site.t('continueInMain'), async () => {
    await quick?.continueInMain(`/c/${chat}`)
    // The next question starts a new conversation.
    chat = undefined
    transcript.clear()
    follow.hidden = true
  })
  follow.hidden = true
  const paste = button(site.t('pasteCopied'), async () => quick?.open({ withClipboard: true }))
  paste.hidden = !quick
  const capture = button(site.t('attachCapture'), async () => quick?.open({ withCapture: true }))
  capture.hidden = !quick

  const dictate = (on: boolean) => sayBeside(composer.element, site.t(on ? 'dictating' : 'dictated'))
  const take = async () => {
    const pending = await quick?.takePending()
    if (!pending) return
    const refused = (pending.refused ?? []).map((reason) =>
      h('p', { className: 'hint', role: 'alert' }, site.t(`refused.${reason}`)),
    )
    // Old refusals go, but earlier attachments stay, so several handovers add up until a message
    // is sent.
    for (const old of attached.querySelectorAll('.hint')) old.remove()
    attached.append(...attachmentsOf(site, pending), ...refused)
    if (pending.text) composer.add(pending.text)
    if (pending.dictate) dictate(true)
    composer.focus()
  }
  // These listeners are on the window and would outlive a replaced page. Aborting the previous
  // controller first keeps an old page from taking the pending data too.
  listening.abort()
  listening = new AbortController()
  const { signal } = listening
  addEventListener('kivoai-desktop-pending', () => void take(), { signal })
  addEventListener('kivoai-desktop-shown', () => composer.focus(), { signal })
  addEventListener('kivoai-desktop-dictate', () => dictate(true), { signal })
  addEventListener('kivoai-desktop-dictate-release', () => dictate(false), { signal })
  // Dictation stops when the window is hidden.
  addEventListener('kivoai-desktop-hidden', () => sayBeside(composer.element), { signal })

  const title = h('h1', {}, site.t('quickHint'))
  return h(
    'main',
    { className: 'quick' },
    title,
    transcript.element,
    follow,
    attached,
    composer.element,
    paste,
    capture,
  )
}
