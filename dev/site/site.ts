import { desktopApp } from './bridge.ts'
import { allChats, chatOf, titleOf } from './chats.ts'
import { codePage } from './code.ts'
import {
  agentSignInPage,
  chatPage,
  desktopSettingsPage,
  h,
  missingPage,
  quickPage,
  type Site,
  settingsPage,
  signInPage,
} from './pages.ts'
import { type Language, type Text, textOf } from './texts.ts'

const root = document.documentElement
const dark = matchMedia('(prefers-color-scheme: dark)')
const titleBar = desktopApp()?.desktop.titleBar
let email: string | null = null
let sidebar = innerWidth >= 640
/** A page that stands alone has no sidebar. */
let shown: { title: string; alone: boolean } = { title: '', alone: true }

const site: Site = {
  t: (key) => textOf(language(), key),
  go(path) {
    history.pushState(null, '', path)
    draw()
  },
  choice: (name) => (name === 'language' ? language() : (localStorage.getItem('theme') ?? 'system')),
  choose(name, value) {
    localStorage.setItem(name, value)
    draw()
  },
}

function language(): Language {
  const chosen = localStorage.getItem('language') ?? navigator.language
  return chosen.startsWith('en') ? 'en' : 'fr'
}

/** Kivo Desktop takes its own colours from here. */
function paint(): void {
  const theme = site.choice('theme')
  const isDark = theme === 'dark' || (theme === 'system' && dark.matches)
  root.classList.toggle('dark', isDark)
  root.classList.toggle('light', !isDark)
  root.lang = language()
  document.querySelector('meta[name=theme-color]')?.setAttribute('content', isDark ? '#11142d' : '#faf9fc')
}

/** The title of the page and the page itself. */
function pageOf(path: string): { title?: string; page: HTMLElement; alone?: boolean } {
  const id = /^\/c\/([\w-]+)$/.exec(path)?.[1]
  const chat = id ? chatOf(id) : undefined
  if (id) return { title: chat ? titleOf(chat) : site.t('newChat'), page: chatPage(site, id) }
  switch (path.replace(/(.)\/$/, '$1')) {
    case '/':
      return { page: chatPage(site) }
    case '/quick':
      return { page: quickPage(site), alone: true }
    case '/code':
      return { title: site.t('code'), page: codePage(site) }
    case '/settings':
      return { title: site.t('settings'), page: settingsPage(site) }
    case '/settings/desktop':
      return { title: site.t('desktopSettings'), page: desktopSettingsPage(site) }
    case '/login':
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

function account(): HTMLElement {
  if (!email) return Object.assign(link('/login', site.t('signIn')), { id: 'account' })
  const leave = h('button', { type: 'button', id: 'account', title: site.t('signOut') }, email)
  leave.addEventListener('click', async () => {
    await fetch('/api/session', { method: 'DELETE' })
    await readAccount()
  })
  return leave
}

function sideBar(): HTMLElement {
  const chats = allChats().map((chat) => link(`/c/${chat.id}`, titleOf(chat)))
  const places = h('nav', {}, link('/', site.t('newChat')), link('/code', site.t('code')))
  const list = h('nav', { className: 'chats', ariaLabel: site.t('chats') }, h('h2', {}, site.t('chats')), ...chats)
  if (chats.length === 0) list.append(h('p', { className: 'hint' }, site.t('noChats')))
  return h('aside', {}, places, list, h('nav', {}, link('/settings', site.t('settings')), account()))
}

/** The application shows these controls in its own title strip. */
function declare(): void {
  const { title, alone } = shown
  const surface = location.pathname.startsWith('/code') ? 'code' : 'chat'
  titleBar?.set(alone ? null : { title, surface, sidebar: { open: sidebar }, create: true, search: true, actions: [] })
}

function draw(): void {
  paint()
  const { title, page, alone = false } = pageOf(location.pathname)
  document.title = title ? `${title} · Kivo AI` : 'Kivo AI'
  document.getElementById('site')?.replaceChildren(page)
  shown = { title: title ?? '', alone }
  drawSidebar()
}

/** Changes nothing in the page, where somebody may be writing. */
function drawSidebar(): void {
  declare()
  document.querySelector('#site > aside')?.remove()
  if (sidebar && !shown.alone) document.getElementById('site')?.prepend(sideBar())
}

function showBox(title: Text, ...content: HTMLElement[]): HTMLDialogElement {
  const box = h('dialog', { className: 'card' }, h('h1', {}, site.t(title)), ...content)
  box.addEventListener('close', () => box.remove())
  document.body.append(box)
  box.showModal()
  return box
}

/** Finds a conversation by any word in it. */
function search(): void {
  const field = h('input', { type: 'search', ariaLabel: site.t('search') })
  const results = h('nav', {})
  const show = () => {
    const words = field.value.toLowerCase()
    const found = allChats().filter(({ messages }) => messages.some(({ text }) => text.toLowerCase().includes(words)))
    results.replaceChildren(...found.slice(0, 8).map((chat) => link(`/c/${chat.id}`, titleOf(chat))))
    if (found.length === 0) results.append(h('p', { className: 'hint' }, site.t('noChats')))
  }
  field.addEventListener('input', show)
  show()
  const box = showBox('search', field, results)
  results.addEventListener('click', () => box.close())
}

function showShortcuts(): void {
  const rows: [string, Text][] = [
    ['Ctrl+Shift+O', 'newChat'],
    ['Ctrl+K', 'search'],
    ['Ctrl+B', 'sidebar'],
  ]
  const list = rows.map(([keys, text]) => h('p', { className: 'setting' }, site.t(text), h('kbd', {}, keys)))
  const close = h('button', { className: 'primary', type: 'button' }, site.t('close'))
  const box = showBox('shortcuts', ...list, close)
  close.addEventListener('click', () => box.close())
}

function toggleSidebar(): void {
  sidebar = !sidebar
  drawSidebar()
}

async function readAccount(): Promise<void> {
  const answer = await fetch('/api/session')
  email = answer.ok ? await answer.text() : null
  document.getElementById('account')?.replaceWith(account())
}

document.addEventListener('click', (event) => {
  const clicked = (event.target as Element).closest('a')
  if (!clicked || clicked.origin !== location.origin || event.ctrlKey || event.metaKey || event.shiftKey) return
  event.preventDefault()
  site.go(clicked.pathname + clicked.search)
})
document.addEventListener('keydown', (event) => {
  if (event.ctrlKey && event.shiftKey && event.code === 'KeyO') site.go('/')
  else if (event.ctrlKey && event.code === 'KeyB') toggleSidebar()
  else if (event.ctrlKey && event.code === 'KeyK') search()
  else return
  event.preventDefault()
})
addEventListener('popstate', draw)
dark.addEventListener('change', paint)
// A cancelled event tells the application that the page has done it by itself, without a reload.
addEventListener('kivoai-navigate', (event) => {
  event.preventDefault()
  site.go((event as CustomEvent<{ url: string }>).detail.url)
})
addEventListener('kivoai-desktop-shortcuts', (event) => {
  event.preventDefault()
  showShortcuts()
})
titleBar?.onAction((action) => {
  if (action.type === 'sidebar') toggleSidebar()
  if (action.type === 'create' || action.type === 'chat') site.go('/')
  if (action.type === 'code') site.go('/code')
  if (action.type === 'search') search()
})

draw()
document.getElementById('splash-screen')?.remove()
desktopApp()?.appHydrated()
await readAccount()
