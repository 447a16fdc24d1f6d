/*
 * Takes changes of settings from pages and menus, stores them and puts them in force. A page's
 * request is read against the current settings, and each sensitive change in it must get through
 * #confirm before apply runs, so a refusal there leaves the whole patch unstored. Menus reach
 * apply without those checks, except for a few settings with their own path or question. Most
 * values pass through #store, which also runs the matching entry of #effects. Refusals are thrown
 * as CodedError, with a code for the caller and a text in the person's language.
 */
import { setTimeout as wait } from 'node:timers/promises'

import { SITE } from '../../shared/channels.ts'
import { CodedError } from '../../shared/core/codedError.ts'
import {
  type DesktopPatch,
  type DesktopSettingsView,
  type PatchError,
  permissionValue,
  readDesktopPatch,
  SHORTCUT_KEYS,
  STORED_KEYS,
  toDesktopSettings,
} from '../../shared/core/desktopSettings.ts'
import type { SettingKey, Settings } from '../../shared/core/settings.ts'
import {
  calmForSettingQuestion,
  SETTING_QUESTION_WAIT_MS,
  type SensitiveChange,
  SettingAskPolicy,
  sensitiveSettings,
  tooManySensitive,
} from '../../shared/core/settingsGuard.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import { shortcutLabel } from '../../shared/texts/shortcutLabel.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { confirmOptions } from '../core/native.ts'
import { steadyNow } from '../core/steadyClock.ts'

/**
 * The pause between two looks at the page while #calm waits, in milliseconds.
 */
const CALM_STEP_MS = 150

/**
 * The Record type demands a text for each reason for which a patch can be rejected, so a new
 * PatchError doesn't compile until it has one.
 */
const REFUSED: Readonly<Record<PatchError, MessageKey>> = {
  invalid: 'settings.invalid',
  unavailable: 'settings.unavailable',
  shortcut_invalid: 'settings.shortcutInvalid',
  shortcut_reserved: 'settings.shortcutReserved',
  shortcut_editing: 'settings.shortcutEditing',
  shortcut_altgr: 'settings.shortcutAltGr',
  shortcut_weak: 'settings.shortcutWeak',
  shortcut_same: 'settings.shortcutSame',
}

/**
 * Texts for the verdicts with which the policy refuses before anyone is asked. The page gets the
 * code 'refused' for all of them, and only the text tells them apart.
 */
const NOT_ASKED = {
  no_gesture: 'settings.noGesture',
  refused_recently: 'settings.refusedRecently',
  too_many: 'settings.tooMany',
} as const

/** Applies every change of a setting, whether it comes from the settings page, a menu or the welcome assistant. */
export class SettingsFlow {
  readonly #application: Application
  /**
   * Is told of each question and its answer by #confirm, and gives the verdict on whether the next
   * one may be asked.
   */
  readonly #policy = new SettingAskPolicy()
  /** The pages for which a question is pending. */
  readonly #asking = new Set<number>()

  constructor(application: Application) {
    this.#application = application
  }

  #now() {
    const { context, explorerEntries } = this.#application
    // The entry in the file explorer is taken from its live state, not from the stored settings.
    return toDesktopSettings(context.settings.get(), { explorerMenu: explorerEntries.value })
  }

  #refusal(code: string, key: MessageKey): CodedError {
    return new CodedError(code, t(this.#application.context.lang, key))
  }

  /** Returns the settings as the page shows them. */
  view(): DesktopSettingsView {
    const { folderTrust, openers, shortcuts } = this.#application
    return {
      ...this.#now(),
      shortcutsTaken: shortcuts.taken,
      editors: openers.availableEditors(),
      trustedFolders: folderTrust.list().length,
      badgeSupported: process.platform !== 'linux',
    }
  }

  /** Applies a change that a page requests. The person must confirm each change that weakens their protection. */
  async changeFromPage(payload: unknown, owner: number): Promise<DesktopSettingsView> {
    // The patch is read and weighed against this one snapshot, so both steps judge the same
    // starting point.
    const before = this.#now()
    const read = readDesktopPatch(payload, before)
    if (!read.ok) throw this.#refusal(read.error, REFUSED[read.error])
    const sensitive = sensitiveSettings(before, read.patch)
    // Checked before the loop, so the person isn't asked about one part of a request that is
    // refused as a whole.
    if (tooManySensitive(sensitive)) {
      log.warn('réglages : plusieurs changements sensibles dans un appel, refusé sans question')
      throw this.#refusal('invalid', 'settings.oneAtATime')
    }
    // Questions come one after the other. The first refusal throws and ends the loop before
    // anything is applied.
    for (const change of sensitive) await this.#confirm(change, read.patch, owner)
    await this.apply(read.patch)
    return this.view()
  }

  async #confirm(change: SensitiveChange, patch: DesktopPatch, owner: number): Promise<void> {
    const { approvals, gestures, pages } = this.#application
    if (!pages.isInMainWindow(owner)) throw this.#refusal('refused', 'settings.refused')
    if (!pages.showsSettings(owner)) {
      log.warn('réglages : changement sensible refusé (hors de la page des réglages)')
      throw this.#refusal('refused', 'settings.notHere')
    }
    // #asking covers a request that is still waiting for calm and has no visible question yet. The
    // count covers questions that are already open for the page.
    if (this.#asking.has(owner) || approvals.count(owner) > 0) throw this.#refusal('busy', 'settings.busy')
    const { setting } = change
    const verdict = this.#policy.verdict(owner, setting, gestures.lastAt(owner), steadyNow())
    if (verdict !== 'ok') {
      log.warn('réglages : changement sensible refusé sans question', verdict)
      throw this.#refusal('refused', NOT_ASKED[verdict])
    }
    // There is no await between the check of #asking and this line, so two simultaneous requests
    // from one page can't both pass.
    this.#asking.add(owner)
    try {
      // The wait can last a while, and another question may have opened for the page in the
      // meantime, so the count is read again.
      if (!(await this.#calm(owner)) || approvals.count(owner) > 0) {
        log.warn('réglages : question non posée (la page n’a pas été calme, ou elle a changé)')
        throw this.#refusal('refused', 'settings.notCalm')
      }
      // Recorded before the answer is awaited, so the question is registered even if asking fails.
      this.#policy.asked(owner)
      const accepted = await this.#ask(change, patch, owner)
      // A no must be recorded before the throw below. The time is read anew, because the person
      // may have taken long to answer.
      this.#policy.answered(owner, setting, accepted, steadyNow())
      if (!accepted) throw this.#refusal('refused', 'settings.refused')
      log.info('réglages : changement sensible', setting, '(la page, confirmé dans l’appli)')
    } finally {
      // Runs on success, refusal and failure alike. A page left in the set would get 'busy' for
      // every later sensitive change.
      this.#asking.delete(owner)
    }
  }

  #ask({ setting, title, body, ok }: SensitiveChange, patch: DesktopPatch, owner: number): Promise<boolean> {
    const { approvals, context } = this.#application
    const { lang } = context
    const isShortcut = setting === 'clipboardShortcut' || setting === 'dictateShortcut'
    // Only the questions about these two shortcuts are given keys, and they are the requested
    // ones, not those in force. Other questions get an empty text.
    const shortcut = isShortcut ? shortcutLabel(patch[setting], lang, process.platform) : ''
    return approvals.setting({
      owner,
      setting,
      title: t(lang, title, { shortcut }),
      body: t(lang, body),
      ok: t(lang, ok),
    })
  }

  /** Waits until the person stops typing in the settings page. Resolves to false on a timeout or a page change. */
  async #calm(owner: number): Promise<boolean> {
    const { gestures, pages } = this.#application
    const end = steadyNow() + SETTING_QUESTION_WAIT_MS
    for (;;) {
      // Looked up in each round, because the person can leave the settings while the flow waits.
      if (!pages.showsSettings(owner)) return false
      const now = steadyNow()
      if (calmForSettingQuestion(gestures.lastInputAt(owner), now)) return true
      // Calm is tested before the deadline, so a page that has become calm by the last round still
      // gets its question.
      if (now >= end) return false
      await wait(CALM_STEP_MS)
    }
  }

  /** What must happen when a setting changes, besides storing it. */
  readonly #effects: { readonly [Key in SettingKey]?: (value: Settings[Key]) => void } = {
    // These functions read #application only when they are called. Field initialisers run before
    // the body of the constructor, so the application isn't set yet when this table is created.
    pinnedTitles: () => this.#application.iconMenu.apply(),
    quickAlwaysOnTop: (on) => this.#application.quickWindow.setAlwaysOnTop(on),
    notifications: () => this.#tellNotifications(),
    autoUpdate: (on) => this.#application.updater.setEnabled(on),
    badge: () => this.#application.badge.refresh(),
    keepAwake: () => this.#application.keepAwake.refresh(),
    window: () => this.#application.windows.all.find(({ isPrimary }) => isPrimary)?.goToPlace(),
    // The pages have to ask for the new ids of the folders.
    codeSalt: () => this.#application.codeBridge.deps.onFoldersChanged(),
  }

  /** Applies settings that could only be read after the start. */
  restored(keys: readonly SettingKey[]): void {
    const { context, onboarding, shortcuts } = this.#application
    const settings = context.settings.get()
    // The type parameter ties a key to the type of its own value, which a direct call over the
    // union of keys would lose. The values are already in the settings, so only the effects run.
    const bringInForce = <Key extends SettingKey>(key: Key) => this.#effects[key]?.(settings[key])
    for (const key of keys) bringInForce(key)
    // Shortcuts have no entry in #effects. They are started once here, however many of their keys
    // were restored.
    if (SHORTCUT_KEYS.some((key) => keys.includes(key))) shortcuts.start()
    onboarding.push()
  }

  #store<Key extends SettingKey>(key: Key, value: Settings[Key]): void {
    // Stored before the effect runs, because effects such as #tellNotifications read the value
    // back from the settings.
    this.#application.context.settings.set(key, value, { quiet: true })
    this.#effects[key]?.(value)
  }

  /** Stores each setting of the patch and applies it at once. */
  async apply(patch: DesktopPatch): Promise<void> {
    const { context, explorerEntries, loginItem, menus, onboarding, shortcuts } = this.#application
    const { camera, explorerMenu, kivoCliAutoUpdate, microphone, openAtLogin } = patch

    // Comes before any storing: if this throws, nothing of the patch has been kept.
    if (SHORTCUT_KEYS.some((key) => patch[key] !== undefined)) shortcuts.change(patch)
    // The order is that of STORED_KEYS, not of the patch. Only undefined means “not changed”; null
    // and false are values and are stored.
    for (const key of STORED_KEYS) {
      const value = patch[key]
      if (value !== undefined) this.#store(key, value as never)
    }
    // Stored only when the system accepts it, because the page and the menus show the stored value.
    if (openAtLogin !== undefined && loginItem.set(openAtLogin)) this.#store('launchAtLogin', openAtLogin)
    this.#storeAgentUpdates(kivoCliAutoUpdate)
    if (microphone || camera) {
      // Both permissions live in one stored value, so the one that the patch leaves out is copied
      // from the current settings. A patch with only the camera keeps the microphone as it was.
      const { sitePermissions } = context.settings.get()
      this.#store('sitePermissions', {
        microphone: microphone ? permissionValue(microphone) : sitePermissions.microphone,
        camera: camera ? permissionValue(camera) : sitePermissions.camera,
      })
    }
    // The finally block also runs after the early return, so menus and onboarding are refreshed
    // for patches without an explorer entry too. If the entry fails, the error reaches the caller,
    // but the settings stored above stay changed.
    try {
      if (explorerMenu === undefined || explorerMenu === explorerEntries.value) return
      if (!(await explorerEntries.set(explorerMenu))) throw this.#refusal('error', 'explorerMenu.failedBody')
    } finally {
      menus.refresh()
      onboarding.push()
    }
  }

  /** Stores whether the agent updates itself. Turning this on checks for an update at once. */
  #storeAgentUpdates(on: boolean | undefined, quiet = true): void {
    if (on === undefined) return
    const { agentUpdates, context } = this.#application
    // Must be read before the new value is set, or the step from off to on couldn't be recognised.
    // Storing true over true starts no check.
    const was = context.settings.get().kivoCliAutoUpdate
    context.settings.set('kivoCliAutoUpdate', on, { quiet })
    if (on && !was) void agentUpdates.check('réglage')
  }

  /** Notifies the site's pages of the setting, which also controls their own notifications. */
  #tellNotifications(): void {
    const { context, platform, quickWindow, windows } = this.#application
    const { notifications } = context.settings.get()
    // The quick window may have no site contents, which gives undefined here and is skipped below.
    for (const owner of [...windows.all.map(({ siteContentsId }) => siteContentsId), quickWindow.siteContents?.id]) {
      if (owner !== undefined) platform.send(owner, SITE.settings, { notifications })
    }
  }

  /** Applies a change from a menu. The checks for pages don't apply, because the person made it in the application. */
  async applyFromMenu(key: SettingKey, value: unknown): Promise<void> {
    const { context, menus, notifications, unrestricted } = this.#application
    const { lang } = context
    // This mode has its own questions and storage, so it never goes through apply. The menus are
    // refreshed even if the person declines, so that they show the stored state.
    if (key === 'unrestrictedUnlocked') {
      await unrestricted.toggle(value === true)
      menus.refresh()
      return
    }
    if (key === 'kivoCliAutoUpdate') {
      this.#storeAgentUpdates(value === true, false)
      return
    }
    // Only turning the titles on needs a yes. After a no, the refresh brings the menu back in line
    // with the stored value.
    if (key === 'pinnedTitles' && value === true && !(await this.#maySeeTitles())) {
      menus.refresh()
      return
    }
    try {
      // The stored setting launchAtLogin is called openAtLogin in a patch, so the key is
      // translated here. The other keys have the same name in both.
      await this.apply({ [key === 'launchAtLogin' ? 'openAtLogin' : key]: value })
    } catch (error) {
      // The message of a CodedError is already written for the person. Other errors are shown as
      // plain text.
      const body = error instanceof CodedError ? error.message : String(error)
      notifications.notice({ title: t(lang, 'notify.shortcutTaken'), body, always: true })
      menus.refresh()
    }
  }

  /** Asks the person before the titles of pinned chats appear in the icon's menu, where other people may see them. */
  async #maySeeTitles(): Promise<boolean> {
    const { context, platform, windows } = this.#application
    const { lang, settings } = context
    // No question is needed when the titles are already shown.
    if (settings.get().pinnedTitles) return true
    const question = confirmOptions(
      t(lang, 'confirm.pinnedTitlesTitle'),
      t(lang, 'confirm.pinnedTitlesBody'),
      t(lang, 'confirm.yes'),
      t(lang, 'approval.modeCancel'),
    )
    // Only button 0, the confirming one, counts as a yes.
    return (await platform.showQuestion(windows.current()?.win, question)) === 0
  }
}
