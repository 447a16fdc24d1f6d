/*
 * Each control built here adds a function to `draw`, and `show` passes one view of the settings to
 * all of them. A person's change travels the other way: the control's listener sends a patch
 * through `change`, and the view that comes back is drawn by the same functions. So a control ends
 * up with the value that the application holds, even after a failed patch. `shortcutRow` keeps its
 * recording state to itself and joins in through the function it returns.
 */
import {
  BOOLEAN_KEYS,
  CHOICE_KEYS,
  type DesktopPatch,
  type DesktopSettingsView,
  PERMISSION_CHOICES,
  SHORTCUT_KEYS,
  type ShortcutKey,
} from '../../src/shared/core/desktopSettings.ts'
import { NOTIFY_WHEN, PREFERRED_EDITORS } from '../../src/shared/core/settings.ts'
import { pickLang } from '../../src/shared/texts/language.ts'
import { shortcutLabel } from '../../src/shared/texts/shortcutLabel.ts'
import { desktopApp } from './bridge.ts'
import { h, type Site } from './elements.ts'
import type { Text } from './texts.ts'

/** Shows every setting of the application as the application reports it. Every change goes through the application. */

const CHOICES = {
  microphone: PERMISSION_CHOICES,
  camera: PERMISSION_CHOICES,
  preferredEditor: PREFERRED_EDITORS,
  notifyDone: NOTIFY_WHEN,
  notifyWait: NOTIFY_WHEN,
  notifyQuestion: NOTIFY_WHEN,
} as const satisfies Record<(typeof CHOICE_KEYS)[number], readonly Text[]>

/** Returns the name of a key. Its position counts only where a modifier may have changed the character. */
function keyName(key: string, code: string): string {
  // A letter is taken as typed, so the keyboard layout counts: on a French keyboard, the key at
  // position `KeyQ` gives "A".
  if (/^[a-z]$/i.test(key)) return key.toUpperCase()
  // Shift and 1 may give the character "!", but the code `Digit1` still yields "1". The space bar
  // yields "Space" in place of a blank, and `ArrowUp` has no such code prefix, so it becomes "Up".
  return /^(Key|Digit|Space$)/.test(code) ? code.replace(/^Key|^Digit/, '') : key.replace('Arrow', '')
}

/** Returns the combination in the application's spelling, or undefined while only modifiers are held. */
function accelerator({ key, code, ctrlKey, altKey, shiftKey, metaKey }: KeyboardEvent): string | undefined {
  // A modifier sends its own keydown before the key that it modifies, so the caller has to wait
  // for another event.
  if (['Control', 'Alt', 'AltGraph', 'Shift', 'Meta'].includes(key)) return undefined
  const held = [ctrlKey && 'CommandOrControl', altKey && 'Alt', shiftKey && 'Shift', metaKey && 'Super']
  // Modifiers that aren't held are `false` and drop out. Ctrl, Shift and 1 become
  // "CommandOrControl+Shift+1", with the modifiers in this fixed order, whichever was pressed
  // first.
  return [...held.filter(Boolean), keyName(key, code)].join('+')
}

export function desktopSettingsPage(site: Site): HTMLElement {
  const page = h('main', { className: 'settings' }, h('h1', {}, site.t('desktopSettings')))
  const desktop = desktopApp()?.desktop
  // Without the application there is nothing to read or change, so the page ends here, before any
  // control or listener exists.
  if (!desktop) {
    page.append(h('p', { className: 'hint' }, site.t('desktopNeedsApp')))
    return page
  }
  const { settings } = desktop
  const problem = h('p', { className: 'hint', role: 'alert', hidden: true })
  page.append(problem)
  // Filled while the rows are built. The first `show` runs later, from a promise, so it reaches
  // all of them.
  const draw: ((now: DesktopSettingsView) => void)[] = []
  const show = (now: DesktopSettingsView) => {
    for (const each of draw) each(now)
  }
  const tell = ({ message }: Error) => {
    problem.textContent = message
    problem.hidden = false
    problem.scrollIntoView({ block: 'nearest' })
  }
  // A failed patch leads to a new read, because the control already shows the value that was
  // refused. `finally` reports the error but passes the settings on to `show`, which puts the
  // control back.
  const change = async (patch: DesktopPatch) => {
    problem.hidden = true
    // The person may refuse the change in the application's own dialog.
    show(await settings.set(patch).catch((error: Error) => settings.get().finally(() => tell(error))))
  }
  const row = (text: string, control: HTMLElement) => {
    const setting = h('label', { className: 'setting' }, text, control)
    page.append(setting)
    return setting
  }

  for (const key of BOOLEAN_KEYS) {
    // Disabled until the first view arrives, so that nobody changes a value that the page doesn't
    // know yet.
    const tick = h('input', { type: 'checkbox', disabled: true })
    tick.addEventListener('change', () => void change({ [key]: tick.checked }))
    row(site.t(key), tick)
    draw.push((now) => Object.assign(tick, { checked: now[key], disabled: false }))
  }
  const explorer = h('input', { type: 'checkbox' })
  explorer.addEventListener('change', () => void change({ explorerMenu: explorer.checked }))
  const explorerRow = row(site.t('explorerMenu'), explorer)
  // `null` hides the row, while `false` shows it without a tick.
  draw.push(({ explorerMenu }) => {
    explorerRow.hidden = explorerMenu === null
    explorer.checked = explorerMenu === true
  })
  for (const key of CHOICE_KEYS) {
    const options = CHOICES[key].map((value) => h('option', { value }, site.t(value)))
    const select = h('select', { disabled: true }, ...options)
    select.addEventListener('change', () => void change({ [key]: select.value }))
    row(site.t(key), select)
    draw.push((now) => {
      // Only the editor list has choices that can be absent: an editor must be in `now.editors`,
      // and "auto" is always offered. For the other keys, each option stays enabled.
      const isThere = (value: string) => key !== 'preferredEditor' || value === 'auto' || now.editors.includes(value)
      for (const option of options) option.disabled = !isThere(option.value)
      Object.assign(select, { value: now[key], disabled: false })
    })
  }
  // `shortcutRow` adds its own button to the page, so `row` isn't used here.
  for (const key of SHORTCUT_KEYS) draw.push(shortcutRow(site, key, page, (keys) => change({ [key]: keys })))

  const trusted = h('button', { className: 'setting', type: 'button' }, site.t('trustedFolders'), h('span', {}, '›'))
  trusted.addEventListener('click', () => void desktop.manageTrustedFolders())
  page.append(trusted)
  settings.get().then(show, tell)
  // Menus and other windows also change settings. While a menu is open, the page keeps the focus but loses the pointer.
  const readAgain = () => {
    // The listener on the window would outlive the page, so it removes itself at the first focus
    // after the page is gone.
    if (page.isConnected) settings.get().then(show, tell)
    else removeEventListener('focus', readAgain)
  }
  addEventListener('focus', readAgain)
  page.addEventListener('pointerenter', readAgain)
  return page
}

/** Makes a button that records the next key combination. Returns the function that shows the current one. */
function shortcutRow(
  site: Site,
  key: ShortcutKey,
  page: HTMLElement,
  change: (keys: string | null) => Promise<void>,
): (now: DesktopSettingsView) => void {
  const button = h('button', { type: 'button', className: 'setting', ariaLabel: site.t(key) }, site.t(key))
  const keys = h('span', {})
  button.append(keys)
  // The label to show when nothing is being recorded. A view that arrives during a recording
  // updates it without touching the visible text.
  let current = ''
  let isTaking = false
  // Ends a recording on a finished combination or when the button loses the focus. It is harmless
  // without a recording, because it then only writes the current label again.
  const stop = () => {
    isTaking = false
    keys.textContent = current
    button.removeEventListener('keydown', take)
  }
  const take = (event: KeyboardEvent) => {
    // Tab, for example, would otherwise move the focus, and the `blur` listener would end the
    // recording.
    event.preventDefault()
    // The site's own shortcuts must not react.
    event.stopPropagation()
    const combination = accelerator(event)
    if (!combination) return
    stop()
    // Escape leaves the shortcut as it was, and Backspace removes it by sending `null`. Both count
    // with modifiers too, since only `event.key` is compared.
    if (event.key !== 'Escape') void change(event.key === 'Backspace' ? null : combination)
  }
  button.addEventListener('click', () => {
    isTaking = true
    keys.textContent = site.t('recordShortcut')
    // A second click during a recording adds nothing, because the same function is registered only
    // once.
    button.addEventListener('keydown', take)
  })
  button.addEventListener('blur', stop)
  page.append(button)
  return (now) => {
    const system = /Mac/.test(navigator.userAgent) ? 'darwin' : 'linux'
    const shortcut = shortcutLabel(now[key], pickLang([site.choice('language')]), system)
    // The replacement is a function so that a "$" in the shortcut is inserted as it is, not read
    // as a replacement pattern.
    current = now.shortcutsTaken.includes(key) ? site.t('taken').replace('{shortcut}', () => shortcut) : shortcut
    if (!isTaking) keys.textContent = current
  }
}
