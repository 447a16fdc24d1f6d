/*
 * Draws the site in the browser: the address decides the page, and `draw` puts that page, the
 * sidebar and the window title in place. Page builders get the `site` object, through which they
 * translate texts, navigate and change settings; both navigation and a changed setting end in
 * another `draw`. `shown` and `sidebar` hold what the sidebar and the application's title strip
 * are derived from. The listeners at the end lead clicks, keys, history steps and the
 * application's events to the same few functions.
 */
import { type Lang, pickLang } from '../../src/shared/texts/language.ts'
import { desktopApp } from './bridge.ts'
import { allChats, type Chat, chatOf, titleOf } from './chats.ts'
import { codePage } from './code.ts'
import { desktopSettingsPage } from './desktopSettings.ts'
import { button, h, type Site } from './elements.ts'
import { kivoBotPage } from './kivoBot.ts'
import { agentSignInPage, chatPage, missingPage, settingsPage, signInPage } from './pages.ts'
import { quickPage } from './quick.ts'
import { type Text, textOf } from './texts.ts'
import { TRYOUT_PATH, tryoutPage } from './tryout.ts'

/** The language that was set for this start of the application, or an empty text. */
declare const FORCED_LANGUAGE: string

const root = document.documentElement
const dark = matchMedia('(prefers-color-scheme: dark)')
const titleBar = desktopApp()?.desktop.titleBar
/**
 * Also null until the first `readAccount` has finished, so the sidebar starts with the sign-in
 * link.
 */
let email: string | null = null
/** In a narrow window, the sidebar covers the page until the person has chosen something in it. */
const narrow = matchMedia('(width < 640px)')
/**
 * One flag for each window width: `beside` lasts across pages, while `draw` resets `over`. A wide
 * window that becomes narrow and wide again thus has its sidebar as before.
 */
const sidebar = { beside: true, over: false }
/** The current page. If it is `alone`, it has no sidebar. */
let shown: { title: string; alone: boolean } = { title: '', alone: true }

const site: Site = {
  t: (key) => textOf(language(), key),
  go(path) {
    // Following a link to the current address adds no history entry, so one step back still leaves
    // the page.
    if (path === location.pathname + location.search) history.replaceState(null, '', path)
    else history.pushState(null, '', path)
    draw()
  },
  readAccount,
  choice: (name) => (name === 'language' ? language() : (localStorage.getItem('theme') ?? 'system')),
  // The `storage` event reaches only other windows, so this one has to draw itself.
  choose(name, value) {
    localStorage.setItem(name, value)
    draw()
    // `draw` has replaced the control that was used. Its successor is found by its id, which must
    // be the setting's name.
    document.getElementById(name)?.focus()
  },
}

function language(): Lang {
  return pickLang([localStorage.getItem('language'), FORCED_LANGUAGE, ...navigator.languages])
}

/** Applies the theme and the language. Kivo Desktop takes its own colours from this page. */
function paint(): void {
  const theme = site.choice('theme')
  const isDark = theme === 'dark' || (theme === 'system' && dark.matches)
  // Exactly one of the two classes is set. With `system` stored, a dark system gives `dark`; with
  // `light` stored, the system doesn't matter.
  root.classList.toggle('dark', isDark)
  root.classList.toggle('light', !isDark)
  root.lang = language()
  document.querySelector('meta[name=theme-color]')?.setAttribute('content', isDark ? '#11142d' : '#faf9fc')
}

/** Returns the page for a path, and its title. */
function pageOf(path: string): { title?: string; page: HTMLElement; alone?: boolean } {
  const id = /^\/c\/([\w-]+)$/.exec(path)?.[1]
  const chat = id ? chatOf(id) : undefined
  // An id without a stored chat still gets a chat page, under the title for new chats.
  if (id) return { title: chat ? titleOf(chat) : site.t('newChat'), page: chatPage(site, id) }
  // Drops one slash at the end but keeps a lone one: `/code/` becomes `/code`, and `/` stays,
  // because a character must precede the slash.
  switch (path.replace(/(.)\/$/, '$1')) {
    case '/':
      return { page: chatPage(site) }
    case '/quick':
      return { page: quickPage(site), alone: true }
    case '/code':
      return { title: site.t('code'), page: codePage(site) }
    case TRYOUT_PATH:
      return { title: site.t('tryout'), page: tryoutPage(site) }
    case '/agents/kivo-bot':
      return { title: 'Kivo Bot', page: kivoBotPage(site) }
    case '/settings':
      return { title: site.t('settings'), page: settingsPage(site) }
    case '/settings/desktop':
      return { title: site.t('desktopSettings'), page: desktopSettingsPage(site) }
    case '/auth':
      return { title: site.t('signIn'), page: signInPage(site), alone: true }
    case '/cli-login':
      return { title: site.t('authorizeTitle'), page: agentSignInPage(site), alone: true }
    default:
      return { title: site.t('notFound'), page: missingPage(site) }
  }
}

function link(path: string, text: string): HTMLElement {
  const element = h('a', { href: path }, text)
  if (location.pathname === path) element.ariaCurrent = 'page'
  return element
}

function linkTo(chat: Chat): HTMLElement {
  const title = titleOf(chat)
  return Object.assign(link(`/c/${chat.id}`, title), { title })
}

function account(): HTMLElement {
  if (!email) return Object.assign(link('/auth', site.t('signIn')), { id: 'account' })
  return h('button', { type: 'button', id: 'account', title: email, onclick: showAccount }, email)
}

function sideBar(): HTMLElement {
  const chats = allChats().map(linkTo)
  const places = h(
    'nav',
    {},
    link('/', site.t('newChat')),
    link('/code', site.t('code')),
    link('/agents/kivo-bot', 'Kivo Bot'),
  )
  const list = h('nav', { className: 'chats', ariaLabel: site.t('chats') }, h('h2', {}, site.t('chats')), ...chats)
  if (chats.length === 0) list.append(h('p', { className: 'hint' }, site.t('noChats')))
  return h('aside', {}, places, list, h('nav', {}, link('/settings', site.t('settings')), account()))
}

/** Describes the page's controls to the application, which shows them in its own title strip. */
function declare(): void {
  // Runs at the start of each sidebar redraw, even if the sidebar stays hidden, so that the strip
  // knows its current state. Paths that don't start with `/code` all count as `chat`.
  const { title, alone } = shown
  const surface = location.pathname.startsWith('/code') ? 'code' : 'chat'
  titleBar?.set(
    alone ? null : { title, surface, sidebar: { open: isSidebarOpen() }, create: true, search: true, actions: [] },
  )
}

function draw(): void {
  paint()
  sidebar.over = false
  document.querySelector('dialog')?.close()
  const { title, page, alone = false } = pageOf(location.pathname)
  document.title = title ? `${title} · Kivo AI` : 'Kivo AI'
  // This removes the old sidebar too, so `drawSidebar` must come later. `shown` has to be set in
  // between, because `declare` and `drawSidebar` read it.
  document.getElementById('site')?.replaceChildren(page)
  shown = { title: title ?? '', alone }
  drawSidebar()
  focusPage()
}

/** Focuses the new page, because the element that had the focus was removed. */
function focusPage(): void {
  const page = document.querySelector<HTMLElement>('#site > main')
  if (page) page.tabIndex = -1
  const field = page?.querySelector<HTMLElement>('[autofocus]') ?? page
  field?.focus({ preventScroll: true })
}

function isSidebarOpen(): boolean {
  return narrow.matches ? sidebar.over : sidebar.beside
}

/** Redraws only the sidebar, because the person may be writing in the page. */
function drawSidebar(): void {
  declare()
  for (const old of document.querySelectorAll('#site > :not(main)')) old.remove()
  if (!isSidebarOpen() || shown.alone) return
  document.getElementById('site')?.prepend(sideBar(), h('div', { className: 'veil', onclick: toggleSidebar }))
}

function toggleSidebar(): void {
  if (narrow.matches) sidebar.over = !sidebar.over
  else sidebar.beside = !sidebar.beside
  // Has to be asked before `drawSidebar`, which removes the sidebar and with it the focus.
  const hadKeyboard = document.querySelector('aside')?.contains(document.activeElement)
  drawSidebar()
  if (sidebar.over) document.querySelector<HTMLElement>('aside a')?.focus()
  else if (hadKeyboard) focusPage()
}

function showBox(title: Text, ...content: HTMLElement[]): HTMLDialogElement {
  const box = h('dialog', { className: 'card' }, h('h1', {}, site.t(title)), ...content)
  const before = document.activeElement as HTMLElement | null
  box.addEventListener('close', () => {
    box.remove()
    // The focus has already moved on if, for example, `draw` closed this dialog and focused a new
    // page.
    if (document.activeElement !== before) return
    // The browser returns the focus, but leaves the cursor in the removed dialog.
    before?.blur()
    before?.focus()
  })
  document.body.append(box)
  box.showModal()
  return box
}

/** Opens a search that finds conversations by any word in them. */
function search(): void {
  if (document.querySelector('dialog[open] [type=search]')) return
  const chats = allChats()
  const field = h('input', { type: 'search', ariaLabel: site.t('search') })
  const results = h('nav', { className: 'results' })
  const show = () => {
    const words = field.value.toLowerCase()
    // The typed text is one phrase: `red car` doesn't find "a red old car". An empty field matches
    // each chat that has a message, so the search opens with up to 8 chats.
    const found = chats.filter(({ messages }) => messages.some(({ text }) => text.toLowerCase().includes(words)))
    results.replaceChildren(...found.slice(0, 8).map(linkTo))
    if (found.length > 0) return
    const why = h('p', { className: 'hint', role: 'status' }, site.t(chats.length > 0 ? 'noMatch' : 'noChats'))
    results.append(why)
  }
  field.addEventListener('input', show)
  field.addEventListener('keydown', (event) => {
    // The Enter that ends an input method's composition must not open a result.
    if (event.isComposing || !/^(Enter|Escape)$/.test(event.key)) return
    // Without this, the key would also act on the next focused element, and Escape would only empty the field.
    event.preventDefault()
    // Enter clicks the first result, if there is one. The click reaches the document's listener,
    // which calls `site.go`, and `draw` then closes this dialog.
    if (event.key === 'Escape') box.close()
    else results.querySelector('a')?.click()
  })
  show()
  const box = showBox('search', field, results)
}

function showShortcuts(): void {
  if (document.querySelector('dialog[open]')) return
  const rows: [string, Text][] = [
    ['Ctrl+Shift+O', 'newChat'],
    ['Ctrl+K', 'search'],
    ['Ctrl+B', 'sidebar'],
    ['Ctrl+/', 'shortcuts'],
  ]
  const list = rows.map(([keys, text]) => h('p', { className: 'setting' }, site.t(text), h('kbd', {}, keys)))
  const box = showBox(
    'shortcuts',
    ...list,
    button(site.t('close'), async () => box.close(), 'primary'),
  )
}

function showAccount(): void {
  // The order matters: once the session is gone, `readAccount` puts a new account element into the
  // sidebar, and only that one can take the focus.
  const leave = async () => {
    await fetch('/api/session', { method: 'DELETE' })
    box.close()
    await readAccount()
    document.getElementById('account')?.focus()
  }
  const address = h('p', { className: 'hint' }, email ?? '')
  const close = button(site.t('close'), async () => box.close(), 'primary')
  const box = showBox('account', address, close, button(site.t('signOut'), leave))
}

async function readAccount(): Promise<void> {
  // Any answer that isn't OK counts as signed out, such as the 401 for a missing cookie. Only the
  // account element is replaced, so the page keeps what the person has typed.
  const answer = await fetch('/api/session')
  email = answer.ok ? await answer.text() : null
  document.getElementById('account')?.replaceWith(account())
}

document.addEventListener('click', (event) => {
  const clicked = (event.target as Element).closest('a')
  // These clicks stay with the browser: links to other origins, and clicks with a modifier key,
  // which can open a tab or window.
  if (!clicked || clicked.origin !== location.origin || event.ctrlKey || event.metaKey || event.shiftKey) return
  event.preventDefault()
  site.go(clicked.pathname + clicked.search)
})
document.addEventListener('keydown', (event) => {
  // `code` names the key's position on the keyboard, whatever the layout, while `/` is compared as
  // a character, because it sits elsewhere on other layouts. Keys without a match return before
  // `preventDefault` and so keep their usual effect.
  if (event.ctrlKey && event.shiftKey && event.code === 'KeyO') site.go('/')
  else if (event.ctrlKey && event.code === 'KeyB') toggleSidebar()
  else if (event.ctrlKey && event.code === 'KeyK') search()
  else if (event.ctrlKey && event.key === '/') showShortcuts()
  else if (event.key === 'Escape' && sidebar.over) toggleSidebar()
  else return
  event.preventDefault()
})
addEventListener('popstate', draw)
// Only the colours change, so the page isn't rebuilt.
dark.addEventListener('change', paint)
// Another window has changed the theme or the conversations.
addEventListener('storage', () => {
  paint()
  drawSidebar()
})
// The other of the two `sidebar` flags now applies.
narrow.addEventListener('change', drawSidebar)
// A cancelled event means that the page navigates by itself, so the application doesn't reload it.
addEventListener('kivoai-navigate', (event) => {
  event.preventDefault()
  site.go((event as CustomEvent<{ url: string }>).detail.url)
})
addEventListener('kivoai-desktop-shortcuts', (event) => {
  event.preventDefault()
  showShortcuts()
})
// The recording starts on that page, with a click of the person.
addEventListener('kivoai-desktop-meeting', () => site.go(TRYOUT_PATH))
titleBar?.onAction((action) => {
  if (action.type === 'sidebar') toggleSidebar()
  if (action.type === 'create' || action.type === 'chat') site.go('/')
  if (action.type === 'code') site.go('/code')
  if (action.type === 'search') search()
})

// The page has to be in place before the splash screen goes and the application is told. The
// account comes last, so that a slow answer doesn't hold up the page.
draw()
document.getElementById('splash-screen')?.remove()
desktopApp()?.appHydrated()
await readAccount()
