/*
 * Builds the site's chat, settings and sign-in pages as elements that the caller places. In a
 * chat, a message goes from the composer through `talk` into the browser's storage, and `site.go`
 * then opens the address of the chat, where it is read back from there. The sign-in pages differ
 * in where they report: one sends the email to the site's server, the other sends the browser to
 * an address on this computer.
 */
import { type Chat, chatOf, say } from './chats.ts'
import { isAtWork } from './code.ts'
import { Composer } from './composer.ts'
import { h, type Site } from './elements.ts'
import type { Text } from './texts.ts'
import { TRYOUT_PATH } from './tryout.ts'
import { Transcript } from './turn.ts'
import { tellInTime } from './writing.ts'

/** Adds a message to a conversation, or starts a new one. The answer is a fixed text, so it comes at once. */
export function talk(site: Site, id: string | undefined, text: string): Chat | undefined {
  // The person's text is inserted by a function, because "$&" in a plain replacement string would
  // be read as a pattern. The result is undefined if the chat couldn't be stored.
  return say(
    id,
    text,
    site.t('reply').replace('{text}', () => text),
  )
}

export function chatPage(site: Site, id?: string): HTMLElement {
  // The first argument names the draft, so all chats that aren't started yet share the one called
  // "new".
  const composer = new Composer(site, id ?? 'new', (text) => {
    const said = talk(site, id, text)
    if (said) site.go(`/c/${said.id}`)
    // False makes the composer put the text back into its field.
    return said !== undefined
  })
  const chat = id ? chatOf(id) : undefined
  // An unknown id also gets the start page. A message sent from there creates a chat with that id.
  if (!chat) {
    const symbol = h('img', { className: 'symbol', src: '/static/symbol.svg', alt: '' })
    return h('main', { className: 'start' }, symbol, h('h1', {}, site.t('welcome')), composer.element)
  }
  const transcript = new Transcript(site)
  tellInTime(transcript, chat)
  return h('main', { className: 'chat' }, transcript.element, composer.element)
}

function selection(site: Site, label: Text, name: 'language' | 'theme', options: [string, string][]): HTMLElement {
  const select = h('select', { id: name }, ...options.map(([value, text]) => h('option', { value }, text)))
  // Set after the options are in place, because a select can only take the value of an option that
  // it has.
  select.value = site.choice(name)
  select.addEventListener('change', () => site.choose(name, select.value))
  return h('label', { className: 'setting' }, site.t(label), select)
}

export function settingsPage(site: Site): HTMLElement {
  return h(
    'main',
    { className: 'settings' },
    h('h1', {}, site.t('settings')),
    selection(site, 'language', 'language', [
      ['fr', 'Français'],
      ['en', 'English'],
    ]),
    selection(site, 'theme', 'theme', [
      ['system', site.t('themeSystem')],
      ['light', site.t('themeLight')],
      ['dark', site.t('themeDark')],
    ]),
    h('a', { href: '/settings/desktop', className: 'setting' }, site.t('desktopSettings'), h('span', {}, '›')),
    h('a', { href: TRYOUT_PATH, className: 'setting' }, site.t('tryout'), h('span', {}, '›')),
  )
}

export function signInPage(site: Site): HTMLElement {
  const email = h('input', {
    type: 'email',
    required: true,
    autofocus: true,
    autocomplete: 'email',
    ariaLabel: site.t('email'),
  })
  const form = h(
    'form',
    { className: 'card' },
    h('img', { className: 'symbol', src: '/static/symbol.svg', alt: '' }),
    h('h1', {}, site.t('signIn')),
    h('p', { className: 'hint' }, site.t('signInBody')),
    h('label', {}, site.t('email'), email),
    h('button', { className: 'primary' }, site.t('signIn')),
  )
  form.addEventListener('submit', async (event) => {
    // The browser's own submission would load a new page and end the agents.
    event.preventDefault()
    await fetch('/api/session', { method: 'POST', body: email.value })
    // The whole site depends on the account, but a reload would end the agents that run in this page.
    if (!isAtWork()) location.assign('/')
    else {
      // The account must be read before the person returns, so that the earlier page can be shown
      // for the new one.
      await site.readAccount()
      history.back()
    }
  })
  return h('main', { className: 'start' }, form)
}

/** Asks whether the agent may use the account. The answer goes only to this computer, where the agent waits for it. */
export function agentSignInPage(site: Site): HTMLElement {
  const query = new URLSearchParams(location.search)
  // `URL.parse` gives `null` for a missing or malformed address, which leaves both buttons
  // disabled.
  const back = URL.parse(query.get('redirect_uri') ?? '')
  // The host must be written exactly so: an address with `localhost` or `https:` is refused.
  const local = back?.protocol === 'http:' && back.hostname === '127.0.0.1'
  const choice = (text: Text, className: string, answer: Record<string, string>) => {
    const element = h('button', { className, type: 'button', disabled: !local }, site.t(text))
    element.addEventListener('click', () => {
      // The `state` of the request is returned unchanged with either answer, so that the waiting
      // program can match the two.
      const parameters = { state: query.get('state') ?? '', ...answer }
      location.assign(`${back?.href}?${new URLSearchParams(parameters)}`)
    })
    return element
  }
  return h(
    'main',
    { className: 'start' },
    h(
      'div',
      { className: 'card' },
      h('h1', {}, site.t('authorizeTitle')),
      h('p', { className: 'hint' }, site.t('authorizeBody')),
      choice('authorize', 'primary', { code: crypto.randomUUID() }),
      choice('refuse', '', { error: 'access_denied' }),
    ),
  )
}

export function missingPage(site: Site): HTMLElement {
  return h('main', { className: 'start' }, h('h1', {}, site.t('notFound')))
}
