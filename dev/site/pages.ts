import { BOOLEAN_KEYS } from '../../src/shared/core/desktopSettings.ts'
import { desktopApp } from './bridge.ts'
import { chatOf, say } from './chats.ts'
import type { Text } from './texts.ts'

/** What every page gets from the site around it. */
export interface Site {
  t(key: Text): string
  go(path: string): void
  /** The choices that hold for the whole site, such as its language. */
  choice(name: 'language' | 'theme'): string
  choose(name: 'language' | 'theme', value: string): void
}

type Child = Node | string

export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties)
  element.append(...children)
  return element
}

export function composer(site: Site, onSend: (text: string) => void, start = ''): HTMLElement {
  const field = h('textarea', { rows: 1, placeholder: site.t('message'), ariaLabel: site.t('message'), value: start })
  const submit = () => {
    if (field.value.trim()) onSend(field.value.trim())
  }
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
    event.preventDefault()
    submit()
  })
  const send = h('button', { className: 'primary', type: 'button', onclick: submit }, site.t('send'))
  // Once it is on the page.
  queueMicrotask(() => field.focus())
  return h('div', { className: 'composer' }, field, send)
}

/** Says something beside an element, in place of what was said there before. */
export function sayBeside(element: HTMLElement, text: string, role: 'status' | 'alert'): void {
  const next = element.nextElementSibling
  if (next?.classList.contains('said')) next.remove()
  element.after(h('span', { className: 'hint said', role }, text))
}

/** A button that says why it could not do it. */
export function button(name: string, act: () => Promise<unknown>, className = ''): HTMLButtonElement {
  const element = h('button', { type: 'button', className }, name)
  element.addEventListener('click', () => {
    act().catch((error: Error) => sayBeside(element, error.message, 'alert'))
  })
  return element
}

export function bubble(mine: boolean, text: string, who: string): HTMLElement {
  return h('article', { className: mine ? 'mine' : 'reply' }, h('h3', {}, who), h('p', {}, text))
}

export function chatPage(site: Site, id?: string): HTMLElement {
  const chat = id ? chatOf(id) : undefined
  const send = (text: string) =>
    site.go(
      `/c/${
        say(
          id,
          text,
          site.t('reply').replace('{text}', () => text),
        ).id
      }`,
    )
  if (!chat) {
    const symbol = h('img', { className: 'symbol', src: '/static/symbol.svg', alt: '' })
    return h('main', { className: 'start' }, symbol, h('h1', {}, site.t('welcome')), composer(site, send))
  }
  const messages = chat.messages.map(({ mine, text }) => bubble(mine, text, mine ? site.t('you') : 'Kivo'))
  const scroller = h('div', { className: 'messages' }, ...messages)
  queueMicrotask(() => scroller.lastElementChild?.scrollIntoView())
  return h('main', { className: 'chat' }, scroller, composer(site, send))
}

export function quickPage(site: Site): HTMLElement {
  const answers = h('div', { className: 'messages' })
  let chat: string | undefined
  const follow = h('button', { type: 'button', hidden: true }, site.t('continueInMain'))
  follow.addEventListener('click', () => void desktopApp()?.desktop.quick.continueInMain(`/c/${chat}`))
  const write = (start = '') =>
    composer(
      site,
      (text) => {
        const { id, messages } = say(
          chat,
          text,
          site.t('reply').replace('{text}', () => text),
        )
        chat = id
        for (const { mine, text: said } of messages.slice(-2)) {
          answers.append(bubble(mine, said, mine ? site.t('you') : 'Kivo'))
        }
        follow.hidden = !desktopApp()
        page.lastElementChild?.replaceWith(write())
      },
      start,
    )
  const page = h('main', { className: 'quick' }, h('h1', {}, site.t('quickHint')), answers, follow, write())
  addEventListener('kivoai-desktop-pending', async () => {
    const pending = await desktopApp()?.desktop.quick.takePending()
    if (pending?.text) page.lastElementChild?.replaceWith(write(pending.text))
  })
  return page
}

function selection(site: Site, label: Text, name: 'language' | 'theme', options: [string, string][]): HTMLElement {
  const select = h('select', {}, ...options.map(([value, text]) => h('option', { value }, text)))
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
  )
}

export function desktopSettingsPage(site: Site): HTMLElement {
  const page = h('main', { className: 'settings' }, h('h1', {}, site.t('desktopSettings')))
  const desktop = desktopApp()?.desktop
  if (!desktop) {
    page.append(h('p', { className: 'hint' }, site.t('desktopNeedsApp')))
    return page
  }
  const { settings } = desktop
  const switches = BOOLEAN_KEYS.map((key) => {
    const tick = h('input', { type: 'checkbox', disabled: true })
    tick.addEventListener('change', async () => {
      // The person may refuse a change in the application's own question.
      const now = await settings.set({ [key]: tick.checked }).catch(() => settings.get())
      tick.checked = now[key]
    })
    page.append(h('label', { className: 'setting' }, site.t(key), tick))
    return { key, tick }
  })
  const trusted = h('button', { className: 'setting', type: 'button' }, site.t('trustedFolders'), h('span', {}, '›'))
  trusted.addEventListener('click', () => void desktop.manageTrustedFolders())
  page.append(trusted)
  settings.get().then(
    (now) => {
      for (const { key, tick } of switches) Object.assign(tick, { checked: now[key], disabled: false })
    },
    (error: Error) => page.append(h('p', { className: 'hint' }, error.message)),
  )
  return page
}

export function signInPage(site: Site): HTMLElement {
  const email = h('input', { type: 'email', required: true, autocomplete: 'email', ariaLabel: site.t('email') })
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
    event.preventDefault()
    await fetch('/api/session', { method: 'POST', body: email.value })
    // The whole site depends on who is signed in.
    location.assign('/')
  })
  return h('main', { className: 'start' }, form)
}

/** The agent waits for the person's answer at an address of this computer, and nowhere else. */
export function agentSignInPage(site: Site): HTMLElement {
  const query = new URLSearchParams(location.search)
  const back = URL.parse(query.get('redirect_uri') ?? '')
  const local = back?.protocol === 'http:' && back.hostname === '127.0.0.1'
  const choice = (text: Text, className: string, answer: Record<string, string>) => {
    const element = h('button', { className, type: 'button', disabled: !local }, site.t(text))
    element.addEventListener('click', () => {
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
