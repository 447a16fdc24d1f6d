/*
 * Runs the Git panel: it reads the repository's state over `panelBridge`, draws it as a header, a
 * commit box and a list of rows, and sends the person's actions back. Control goes in a circle. An
 * action passes through `#act`, which lets one run at a time, and ends with `load()`, whose result
 * lands in `#state`; from there the getters derive the groups and the commit plan that drawing and
 * committing use. Two counters tell whether `#state` already includes the latest action, and
 * commits are refused until it does.
 */
import { recordOf } from '../../shared/core/json.ts'
import type { GitChange, GitChanges, GitCommit, GitState } from '../../shared/panels/git.ts'
import type { GitAnswer } from '../../shared/panels/operations.ts'
import { handRests, whenReleased } from '../common/arming.ts'
import { panelBridge } from '../common/bridge.ts'
import { actConfirmed, armingTexts, CANCELLED, type ConfirmationTexts } from '../common/confirmed.ts'
import { promptText } from '../common/dialogs.ts'
import { iconButton, makeElement, makeIcon, textButton } from '../common/elements.ts'
import type { IconName } from '../common/icons.ts'
import { isMac, primaryModifier, shortcutPrefix } from '../common/keys.ts'
import { type MenuEntry, showMenu, showMenuUnder } from '../common/menu.ts'
import { RowList } from '../common/rowList.ts'
import { emptyState, onPanelEvents, startPanelPage } from '../common/start.ts'
import { t } from '../common/texts.ts'
import { errorText, showToast, withErrorToast } from '../common/toast.ts'
import { baseName, debounce } from '../common/tools.ts'
import { trustCard } from '../common/trustCard.ts'
import { ClickSeries } from './clickSeries.ts'
import { type CommitPlan, commitPlan, isBadBranchName, isOwnRepository, onlyRemote } from './plan.ts'
import { drawRow, type GitRow, isNew, rowsOf, type Section } from './rows.ts'

const RELOAD_MS = 250
/**
 * Limits the saved copy of the message. The text in the field and the text that is committed stay
 * whole.
 */
const MAX_SAVED_MESSAGE = 5000
/** How long the page shows that Kivo writes a message. A later message is accepted, too. */
const MESSAGE_WAIT_MS = 120_000
const HISTORY = 30
const MAX_LOCAL_BRANCHES = 15
const MAX_REMOTE_BRANCHES = 10
const GIT_DOWNLOAD = 'https://git-scm.com/downloads'

type Repository = Extract<GitState, { repo: object }>

/**
 * Takes the place of the groups while no repository is known, so the plan and the rows need no
 * check for undefined.
 */
const NOTHING: GitChanges = { staged: [], unstaged: [], conflicts: [] }

/** Shows the repository of the project folder, and lets the person commit, pull, push and change branches. */
class GitPage {
  /**
   * Undefined before the first read and after a failed one. `#failure` then holds the error text.
   */
  #state: GitAnswer | undefined
  #failure = ''
  /**
   * The name of the running action, or empty when none runs. The code only tests whether it is
   * empty.
   */
  #busy = ''
  #history: readonly GitCommit[] = []
  #historyOpen = false
  #waitsForMessage = false
  #sendsPr = false
  #loading: Promise<void> | undefined
  #isOutdated = false
  /** How many actions have begun, and how many of them `#state` includes. */
  #begun = 0
  #included = 0
  #messageWait: number | undefined
  /**
   * Holds the closed sections. The history isn't among them, because `#historyOpen` also decides
   * whether the log is read at all.
   */
  readonly #collapsed = new Set<Section>()

  readonly #head = makeElement('header', { class: 'bar' })
  /**
   * Starts with `on`, so the bar shows activity until the first call of `#showButtons` sets it
   * from `#busy`.
   */
  readonly #progress = makeElement('div', { class: 'progress on' })
  readonly #message: HTMLTextAreaElement
  readonly #buttons = makeElement('div')
  readonly #prButton = makeElement('div')
  readonly #prReason = makeElement('p')
  readonly #commitBox: HTMLElement
  readonly #content = makeElement('div', { class: 'list', tabindex: -1 })
  readonly #rows: HTMLElement
  readonly #list: RowList<GitRow>
  readonly #trust = trustCard(t('trust.gitOff'), false)

  readonly #clicks = new ClickSeries()
  /**
   * The message as it was restored or last handed to `setState`. `#save` compares with it to leave
   * out needless calls.
   */
  #saved = ''

  constructor(state: unknown) {
    const { message } = recordOf(state)
    const placeholder = t('git.messagePlaceholder', { kbd: `${shortcutPrefix()}${isMac() ? '↩' : t('key.enter')}` })
    this.#message = makeElement('textarea', {
      class: 'field',
      rows: 3,
      spellcheck: 'true',
      placeholder,
      'aria-label': placeholder,
    })
    if (typeof message === 'string') this.#message.value = message
    this.#saved = this.#message.value
    this.#message.addEventListener('input', () => {
      this.#save()
      this.#showButtons()
    })
    this.#message.addEventListener('keydown', (event) => {
      // Enter also confirms a word in an input method. `isComposing` keeps that key press from
      // committing.
      if (event.key !== 'Enter' || !primaryModifier(event) || event.isComposing) return
      event.preventDefault()
      this.#commit()
    })
    this.#commitBox = makeElement(
      'div',
      { class: 'commit', hidden: true },
      this.#message,
      this.#buttons,
      this.#prButton,
      this.#prReason,
    )
    this.#rows = makeElement('div', { class: 'list', tabindex: -1, hidden: true })
    this.#list = new RowList(this.#rows, (row) =>
      drawRow(row, {
        changes: (section) => this.#groups[section],
        discard: (changes) => this.#discard(changes),
        stage: (paths) => {
          if (paths.length > 0) this.#act('stage', () => this.#stage(paths))
          else showToast(t('git.submodule'))
        },
        unstage: (paths) => this.#act('unstage', () => panelBridge.call('gitUnstage', { paths })),
        open: (path) => void withErrorToast(() => panelBridge.call('open', { path })),
      }),
    )
    this.#listen()
    this.#drawHead(undefined)
    document.body.append(this.#head, this.#progress, this.#commitBox, this.#content, this.#rows)
  }

  get #repository(): Repository | undefined {
    const state = this.#state
    return state?.available && state.repo ? state : undefined
  }

  get #hasRemote(): boolean {
    return (this.#repository?.remotes.length ?? 0) > 0
  }

  get #groups(): GitChanges {
    return this.#repository?.groups ?? NOTHING
  }

  get #plan(): CommitPlan {
    return commitPlan(this.#groups, this.#repository?.merging)
  }

  /** True from the start of an action until its result is read. A commit would take files that the person left out. */
  get #hidesResult(): boolean {
    return this.#included < this.#begun
  }

  // Reading

  /**
   * Shows the current state of the repository. Only one read runs at a time, because git may be slow in a large
   * repository. Calls during a read cause one more read afterwards.
   */
  load(): Promise<void> {
    this.#isOutdated = true
    // All callers share one promise, which settles after the extra read. So `#run` can wait here
    // and be sure that a read has begun after its action ended.
    this.#loading ??= this.#readWhileOutdated()
    return this.#loading
  }

  async #readWhileOutdated(): Promise<void> {
    try {
      while (this.#isOutdated) {
        // Reset before the read, not after it. Otherwise a call of `load()` during the read would
        // be forgotten.
        this.#isOutdated = false
        await this.#read()
      }
    } finally {
      // No `await` lies between the last check of the flag and this line, so no call can join a
      // loop that has already ended. After an error this also lets the next `load()` start afresh.
      this.#loading = undefined
    }
  }

  async #read(): Promise<void> {
    // Taken before the first `await`, because an action may begin during the read. While an action
    // runs, the answer may show the repository from before it, so the old count stays. Example:
    // the first action makes `#begun` 1 while `#included` is 0. A read during it keeps 0. The read
    // after it finds `#busy` empty and takes 1, which ends `#hidesResult`.
    const included = this.#busy === '' ? this.#begun : this.#included
    let state: GitAnswer | undefined
    let failure = ''
    let history: readonly GitCommit[] = []
    try {
      state = await panelBridge.call('gitState')
      const isRepo = state.available && state.repo !== null
      if (isRepo && this.#historyOpen) history = await this.#readHistory()
    } catch (error) {
      failure = errorText(error)
    }
    this.#state = state
    this.#included = included
    this.#history = history
    this.#failure = failure
    // An empty list has no rows that could move away under the pointer, so drawing doesn't wait
    // for `handRests` here.
    if (this.#list.rows.length === 0) {
      whenReleased(() => this.#show())
      return
    }
    // The commit buttons change at once. The rows wait until the person doesn't aim at one.
    this.#showButtons()
    void handRests().then(() => this.#show())
  }

  #show(): void {
    if (this.#state) this.#draw()
    else {
      this.#showInstead(makeElement('p', { text: this.#failure }))
      this.#showButtons()
    }
  }

  /**
   * Joins a burst of events into one read. Actions call `load()` directly, because the commit
   * button stays disabled until their result is read.
   */
  readonly loadSoon = debounce(() => void this.load(), RELOAD_MS)

  #readHistory(): Promise<readonly GitCommit[]> {
    // A failed log counts as an empty one. If it threw, `#read` would report a failure although
    // the state itself had arrived.
    return panelBridge.call('gitLog', { n: HISTORY }).catch(() => [])
  }

  // Drawing

  #showInstead(...content: readonly Node[]): void {
    this.#rows.hidden = true
    this.#content.hidden = false
    this.#content.replaceChildren(...content)
  }

  #draw(): void {
    const state = this.#state
    const repository = this.#repository
    this.#commitBox.hidden = !repository
    this.#drawHead(repository)
    // The cases are tested in this order: a repository, an answer marked `untrusted`, git without
    // a repository, and no git. The `untrusted` mark is tested before `available`, so it leads to
    // the card whatever `available` says.
    if (repository) {
      this.#content.hidden = true
      this.#rows.hidden = false
      // `undefined` stands for a closed history, an empty array for an open one without commits.
      this.#showRows(rowsOf(this.#groups, this.#collapsed, this.#historyOpen ? this.#history : undefined))
    } else if (state && 'untrusted' in state) this.#showInstead(this.#trust)
    else if (state?.available) {
      const init = () =>
        this.#act('init', () => actConfirmed('gitInit', {}, armingTexts(t('git.init'))), t('git.initDone'))
      this.#showInstead(
        this.#nothing('git.noRepoTitle', 'git.noRepo', textButton(t('git.init'), init, 'btn primary', 'plus')),
      )
    } else {
      const download = () => void withErrorToast(() => panelBridge.call('openExternal', { url: GIT_DOWNLOAD }))
      const button = textButton(t('git.download'), download, 'btn small', 'external')
      this.#showInstead(this.#nothing('git.missingTitle', 'git.missing', button))
    }
    this.#showButtons()
  }

  /** Shows the rows. If the focused row disappears, the next one gets the focus: files can be staged one by one. */
  #showRows(rows: readonly GitRow[]): void {
    const before = this.#list.rows
    const at = before.findIndex(({ key }) => this.#list.elementOf(key)?.contains(document.activeElement))
    this.#list.show(rows)
    // Only a change of the keys or their order counts as a move. If a new look of the same rows
    // counted too, a redraw could turn a proper click into a late one.
    if (rows.length !== before.length || rows.some(({ key }, n) => key !== before[n]?.key)) this.#clicks.onMoved()
    const isLeft = ({ key }: GitRow) => this.#list.indexOf(key) >= 0
    // Looks from the focused row downwards, then upwards. With rows a, b, c and the focus on b,
    // the focus goes to c when b disappears, and to a when c is gone as well. If b stays, it finds
    // b itself and the focus isn't touched. Without a focused row `at` is -1, and the test below
    // ignores the result.
    const next = before.slice(at).find(isLeft) ?? before.slice(0, at).findLast(isLeft)
    // This must not scroll, because the person may be reading another part of the list.
    if (at >= 0 && next && next.key !== before[at]?.key) this.#list.elementOf(next.key)?.focus({ preventScroll: true })
  }

  #nothing(title: 'git.noRepoTitle' | 'git.missingTitle', text: 'git.noRepo' | 'git.missing', button: HTMLElement) {
    return emptyState(makeIcon('branch'), makeElement('b', { text: t(title) }), t(text), button)
  }

  /** Redraws the header only if it has changed, so that a menu can return the focus to the button that opened it. */
  #drawHead(repository: Repository | undefined): void {
    const parts = [makeElement('h1', { text: 'Git' }), ...(repository ? this.#headButtons(repository) : [])]
    const old = [...this.#head.children]
    // Equal markup keeps the old buttons together with their old listeners. So whatever a listener
    // captures must either show in the markup or be read when it is called.
    if (old.length === parts.length && parts.every((part, at) => part.outerHTML === old[at]?.outerHTML)) return
    // The new button in the same position gets the focus. If the focus was elsewhere, the index is
    // -1 and nothing is focused.
    const focused = old.indexOf(document.activeElement as Element)
    this.#head.replaceChildren(...parts)
    parts[focused]?.focus()
  }

  #headButtons(repository: Repository): HTMLElement[] {
    const { branch } = repository
    const disabled = !this.#hasRemote || this.#busy !== ''
    const branches = iconButton('branch', t('git.branches'), () => void this.#showBranches(branches), {
      class: 'icon-btn branch',
      'aria-haspopup': 'menu',
    })
    const head = branch.head ?? t('git.detached')
    branches.setAttribute('aria-label', t('git.branchesOf', { branch: head }))
    branches.append(makeElement('span', { class: 'cut', text: head }))
    const pull = iconButton('down', t('git.pull'), () => this.#pull(), { disabled })
    addNumber(pull, branch.behind)
    // A branch without an upstream has to be published first, so the same button gets another
    // label and another confirmation.
    const publishes = branch.upstream === null
    const push = iconButton('up', t(publishes ? 'git.publish' : 'git.push'), () => this.#push(publishes), { disabled })
    addNumber(push, branch.ahead)
    const refresh = iconButton('refresh', t('git.refresh'), () => {
      // A fetch ends with `load()` in `#run`, so both ways read the state again. Without a remote
      // there is nothing to fetch.
      if (this.#hasRemote) this.#fetch()
      else void this.load()
    })
    const more = iconButton('more', t('git.more'), () => showMenuUnder(more, this.#moreMenu()), {
      'aria-haspopup': 'menu',
    })
    return [branches, pull, push, refresh, more]
  }

  #moreMenu(): readonly (MenuEntry | 'sep')[] {
    const disabled = !this.#hasRemote
    return [
      ...this.#newEntries().reverse(),
      'sep',
      { label: t('git.pull'), icon: 'down', disabled, run: () => this.#pull() },
      { label: t('git.push'), icon: 'up', disabled, run: () => this.#push(false) },
      { label: t('git.fetch'), icon: 'sync', disabled, run: () => this.#fetch(t('git.fetched')) },
    ]
  }

  #newEntries(): MenuEntry[] {
    return [
      { label: t('git.newBranch'), icon: 'plus', run: () => void this.#newBranch() },
      { label: t('git.worktree'), icon: 'worktree', run: () => void this.#newWorktree() },
    ]
  }

  async #showBranches(button: HTMLElement): Promise<void> {
    const found = await withErrorToast(() => panelBridge.call('gitBranches'))
    // After an error the menu still opens, but lists no branches.
    const { local, remote } = found ?? { local: [], remote: [] }
    const others = onlyRemote(remote, local).slice(0, MAX_REMOTE_BRANCHES)
    const entry = (label: string, icon: IconName, name: string, disabled = false): MenuEntry => {
      return { label, icon, disabled, run: () => this.#switchTo(name) }
    }
    // The header may have been redrawn while the branches were loading. The button is then no
    // longer in the page and has no position, so the menu opens under the header.
    showMenuUnder(button.isConnected ? button : this.#head, [
      ...this.#newEntries(),
      'sep',
      ...local
        .slice(0, MAX_LOCAL_BRANCHES)
        .map(({ name, current }) => entry(name, current ? 'check' : 'branch', name, current)),
      others.length > 0 && 'sep',
      ...others.map(({ whole, name }) => entry(whole, 'down', name)),
    ])
  }

  /** Updates the buttons of the commit box to what is possible and what is running. */
  #showButtons(): void {
    const { kind, n } = this.#plan
    const pr = this.#state?.pr
    const isFree = this.#busy === '' && this.#repository !== undefined
    this.#progress.classList.toggle('on', this.#busy !== '')
    // The buttons are built anew on every call, and `replaceButtons` puts in only those that look
    // different from the ones in place.
    const commit = textButton(this.#commitLabel(), () => this.#commit(), 'btn primary', 'check')
    commit.disabled = !isFree || this.#hidesResult || kind === 'none' || this.#message.value.trim() === ''
    const ask = workingButton('git.kivoMessage', 'sparkle', this.#waitsForMessage, () => void this.#askForMessage())
    ask.title = t('git.kivoMessageHint')
    ask.disabled = !isFree || this.#waitsForMessage || n === 0
    const request = workingButton('git.pr', 'pr', this.#sendsPr, () => void this.#requestPr())
    request.disabled = this.#busy !== '' || this.#sendsPr || pr?.ok !== true
    if (pr?.ok) request.title = t('git.prHint')
    replaceButtons(this.#buttons, commit, ask)
    replaceButtons(this.#prButton, request)
    // The reason appears only for an explicit no. While `pr` is undefined, the button is disabled
    // without a reason.
    this.#prReason.hidden = !pr || pr.ok
    this.#prReason.textContent = !pr || pr.ok ? '' : t(`git.prNo.${pr.reason}`)
  }

  #commitLabel(): string {
    const { kind, n } = this.#plan
    // With three staged files the label comes from `git.commitN` with `n` as 3. A staged plan with
    // `n` as 0 falls through to the plain label.
    if (kind === 'staged' && n > 0) return t('git.commitN', { n })
    return t(kind === 'all' ? 'git.commitAll' : 'git.commit')
  }

  // Pointer and keyboard in the list

  #listen(): void {
    const list = this.#rows
    // Finds the row around any element inside it. A key that the list no longer has gives index -1
    // and so undefined.
    const rowAt = (target: EventTarget | null) => {
      const key = target instanceof Element ? target.closest<HTMLElement>('[data-key]')?.dataset.key : undefined
      return key === undefined ? undefined : this.#list.rows[this.#list.indexOf(key)]
    }
    const keyAt = (target: EventTarget | null) => rowAt(target)?.key
    // The capture phase on `window` comes before the listeners of the rows and their buttons, so a
    // late click can be stopped before it acts. Clicks outside the rows are passed to the series
    // as well, with an undefined key: they are never late themselves, but a quick click on a row
    // in the same place after them is.
    window.addEventListener(
      'click',
      (event) => {
        if (!this.#clicks.isLate(event, keyAt(event.target))) return
        event.preventDefault()
        event.stopImmediatePropagation()
      },
      { capture: true },
    )
    list.addEventListener('click', ({ target }) => {
      const row = rowAt(target)
      if (row) this.#activate(row)
    })
    list.addEventListener('contextmenu', (event) => {
      event.preventDefault()
      const row = rowAt(event.target)
      if (row?.kind === 'change') showMenu(event.clientX, event.clientY, this.#rowMenu(row))
    })
    list.addEventListener('keydown', (event) => {
      const { target, key, altKey, ctrlKey, metaKey, shiftKey } = event
      // Only keys on a row or on the list itself count, because the buttons in a row have their own keys.
      const isOwn = target instanceof HTMLElement && (target === list || target.dataset.key !== undefined)
      if (!isOwn || altKey || ctrlKey || metaKey) return
      const row = rowAt(target)
      const at = row ? this.#list.indexOf(row.key) : -1
      // When the list itself has the focus, `at` is -1. ArrowDown then goes to row 0, and ArrowUp
      // to -2, where `#focusRow` does nothing.
      const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: this.#list.rows.length - 1 }[key]
      if (to !== undefined) this.#focusRow(to, key === 'ArrowUp' || key === 'End' ? -1 : 1)
      else if (!row) return
      else if ((key === 'Enter' || key === ' ') && !shiftKey) this.#activate(row)
      else if ((key === 'ContextMenu' || (key === 'F10' && shiftKey)) && row.kind === 'change') {
        const { left, bottom } = target.getBoundingClientRect()
        showMenu(left + 16, bottom, this.#rowMenu(row))
      } else return
      // Reached only by keys that were handled here. The others keep their usual effect in the
      // browser and in outer listeners.
      event.preventDefault()
      event.stopPropagation()
    })
  }

  /** Moves the focus to a row, and skips notes. */
  #focusRow(at: number, step: 1 | -1): void {
    const row = this.#list.rows[at]
    // Ends the search when the steps over notes leave the list, and the focus stays where it was.
    // `End` on a list whose last row is a note steps back to the row before it, which is why it
    // passes -1.
    if (!row) return
    if (row.kind === 'note') {
      this.#focusRow(at + step, step)
      return
    }
    this.#list.reveal(row.key)
    this.#list.elementOf(row.key)?.focus({ preventScroll: true })
  }

  #activate(row: GitRow): void {
    if (row.kind === 'change') this.#openChanges(row.section, row.change)
    if (row.kind === 'commit') void this.#copySha(row.commit)
    if (row.kind !== 'section') return
    if (row.section === 'history') {
      void this.#toggleHistory()
      return
    }
    // `delete` returns false for a section that wasn't collapsed, and only then is it added. So
    // this line toggles in both directions.
    if (!this.#collapsed.delete(row.section)) this.#collapsed.add(row.section)
    this.#redrawKeeping(row.key)
  }

  /** Redraws the list. The row with this key keeps the focus if it had it. */
  #redrawKeeping(key: string): void {
    const hadKeyboard = this.#list.elementOf(key) === document.activeElement
    this.#draw()
    if (hadKeyboard) setTimeout(() => this.#list.elementOf(key)?.focus({ preventScroll: true }))
  }

  async #toggleHistory(): Promise<void> {
    // Changes before the log is read, so a `#read` that asks for the flag in the meantime already
    // follows the new choice.
    this.#historyOpen = !this.#historyOpen
    if (this.#historyOpen) this.#history = await this.#readHistory()
    this.#redrawKeeping('history')
  }

  async #copySha({ sha, short }: GitCommit): Promise<void> {
    const copied = await withErrorToast(() => panelBridge.call('clipboardWrite', { text: sha }))
    if (copied !== undefined) showToast(t('git.shaCopied', { sha: short }))
  }

  #openChanges(section: Section, change: GitChange): void {
    const { path, status } = change
    const staged = section === 'staged'
    // The order of these tests matters. A deleted file gets a diff when the deletion is staged,
    // but just a note when it isn't. A new file that isn't staged is opened itself, and the
    // remaining changes go to the diff.
    if (isOwnRepository(change)) showToast(t('git.submodule'))
    else if (status === 'D' && !staged) showToast(t('git.deleted'))
    // The index has no single version of a file in conflict. The file itself shows both sides.
    else if (section === 'conflicts' || (!staged && (status === '?' || status === 'A')))
      void withErrorToast(() => panelBridge.call('open', { path }))
    else void withErrorToast(() => panelBridge.call('gitDiff', { path, staged }))
  }

  #rowMenu({ section, change }: Extract<GitRow, { kind: 'change' }>): readonly (MenuEntry | 'sep' | false)[] {
    const { path } = change
    const staged = section === 'staged'
    const toggle = () => {
      if (staged) this.#act('unstage', () => panelBridge.call('gitUnstage', { paths: [path] }))
      else this.#act('stage', () => this.#stage([path]))
    }
    return [
      { label: t('git.openChanges'), icon: 'diff', run: () => this.#openChanges(section, change) },
      !isOwnRepository(change) && {
        label: t('git.openFile'),
        icon: 'file',
        run: () => void withErrorToast(() => panelBridge.call('open', { path })),
      },
      'sep',
      { label: t(staged ? 'git.unstage' : 'git.stage'), icon: staged ? 'minus' : 'plus', run: toggle },
      section === 'unstaged' &&
        !change.submodule && {
          label: t('git.discard'),
          icon: 'undo',
          danger: true,
          run: () => this.#discard([change]),
        },
      'sep',
      {
        label: t('explorer.copyRelative'),
        icon: 'copy',
        run: () => void withErrorToast(() => panelBridge.call('copyPath', { path })),
      },
      {
        label: t('editor.revealInTree'),
        icon: 'folder',
        run: () => void panelBridge.call('revealInTree', { path }).catch(() => {}),
      },
    ]
  }

  /** Focuses the list when the Code page sends the focus to this panel. */
  focus(): void {
    ;(this.#rows.hidden ? this.#content : this.#rows).focus({ preventScroll: true })
  }

  // Changes to the repository, one at a time

  #act(name: string, work: () => Promise<unknown>, done?: string): void {
    // A call during another action is dropped, not queued. `#run` sets `#busy` before its first
    // `await`, so two calls in a row can't both get through.
    if (this.#busy === '') void this.#run(name, work, done)
  }

  async #run(name: string, work: () => Promise<unknown>, done?: string): Promise<void> {
    this.#busy = name
    // Counted before the work starts, so that from this moment `#hidesResult` blocks commits. A
    // cancelled or failed action counts, too, and is settled by the read at the end.
    this.#begun += 1
    this.#showButtons()
    const outcome = await withErrorToast(work)
    // An undefined outcome is taken as a failure whose error has already been shown. So work that
    // comes with a `done` text must resolve to something else when it succeeds.
    if (outcome !== undefined && outcome !== CANCELLED && done) showToast(done)
    // Must come before `load()`, because `#read` counts this action as included only if `#busy` is
    // empty when the read begins. If an earlier read is still running, `load()` adds another one
    // after it.
    this.#busy = ''
    this.#showButtons()
    await this.load()
  }

  #pull(): void {
    this.#act('pull', () => actConfirmed('gitPull', {}, armingTexts(t('git.pull'))), t('git.pulled'))
  }

  #push(publishes: boolean): void {
    const branch = this.#repository?.branch.head ?? t('git.detached')
    const texts: ConfirmationTexts = publishes
      ? { title: t('git.publishTitle'), text: t('git.publishBody', { branch }), ok: t('git.publishOk') }
      : { title: t('git.pushTitle'), text: t('git.pushBody', { branch }), ok: t('git.pushOk') }
    this.#act('push', () => actConfirmed('gitPush', {}, texts), t(publishes ? 'git.published' : 'git.pushed'))
  }

  /**
   * The refresh button passes no `done` and so ends without a toast. The entry in the menu passes
   * one.
   */
  #fetch(done?: string): void {
    this.#act('fetch', () => actConfirmed('gitFetch', {}, armingTexts(t('git.fetch'))), done)
  }

  #switchTo(name: string): void {
    this.#act('switch', () => actConfirmed('gitSwitch', { name }, armingTexts(name)), t('git.switched', { name }))
  }

  /** Stages files. Conflict markers only cause a warning, because a text about Git has them on purpose. */
  async #stage(paths: readonly string[]): Promise<void> {
    const staged = await panelBridge.call('gitStage', { paths })
    if (!staged) return
    const name = staged.openConflicts.map(baseName).join(', ')
    showToast(t('git.openConflict', { name }), 'error')
  }

  #discard(chosen: readonly GitChange[]): void {
    // Git can't restore the files of another repository inside this one.
    const changes = chosen.filter(({ submodule }) => !submodule)
    const [first] = changes
    if (!first) {
      showToast(t('git.submodule'))
      return
    }
    // Git lists an untracked folder with a slash at its end, such as `build/`. The slash is
    // removed first, so that the name is `build`.
    const name = baseName(first.path.replace(/\/$/, ''))
    const one = () => t(isNew(first) ? 'git.discardNew' : 'git.discardOne', { name })
    const texts: ConfirmationTexts = {
      title: t('git.discardTitle'),
      text: changes.length === 1 ? one() : t('git.discardMany', { n: changes.length }),
      ok: t('git.discardButton'),
      danger: true,
      cancel: t('common.keep'),
    }
    const paths = changes.map(({ path }) => path)
    // A part of `paths`, not an addition to it. For a changed `a.ts` and a new `b.ts`, `paths`
    // holds both and `untracked` holds `b.ts`.
    const untracked = changes.filter(isNew).map(({ path }) => path)
    this.#act('discard', () => actConfirmed('gitDiscard', { paths, untracked }, texts))
  }

  #commit(): void {
    const { kind, stagePaths } = this.#plan
    const message = this.#message.value.trim()
    // The shortcut in the message field calls this without the button, so the conditions that
    // disable the button are tested again. `#act` covers the remaining one, a running action.
    if (message === '' || kind === 'none' || this.#hidesResult) return
    // Fixed before the confirmation, so later changes to the field or the rows don't alter this
    // commit. Spreading `false` adds nothing, which leaves `stagePaths` out when the plan has
    // none.
    const args = { message, all: false, ...(stagePaths.length > 0 && { stagePaths }) }
    const texts = armingTexts(this.#commitLabel())
    const work = async () => {
      // If this throws, the rest is skipped and the message stays in the field for another try.
      const outcome = await actConfirmed('gitCommit', args, texts)
      // If the person has changed the message during the commit, it is for the next one.
      if (outcome !== CANCELLED && this.#message.value.trim() === message)
        this.#setMessage('', '.dialog, .menu, .row-list')
      return outcome
    }
    this.#act('commit', work, t('git.committed'))
  }

  /** Saves the message without a delay, because the next key may quit the application. */
  #save(): void {
    // An edit beyond the limit leaves this part equal to `#saved`, so it causes no call.
    const message = this.#message.value.slice(0, MAX_SAVED_MESSAGE)
    if (message === this.#saved) return
    this.#saved = message
    panelBridge.call('setState', { state: { message } }).catch(() => {})
  }

  /** Replaces the commit message. Keeps the focus if it is inside `stays`, otherwise moves it to the message. */
  #setMessage(text: string, stays = '.dialog, .menu'): void {
    const before = document.activeElement
    // `execCommand` writes into the focused field and replaces its selection. So the field needs
    // the focus and a full selection first, even if the focus goes back afterwards.
    this.#message.focus()
    this.#message.select()
    // This inserts the text as if it were typed, so that the person can undo it.
    if (!document.execCommand('insertText', false, text)) this.#message.value = text
    if (before instanceof HTMLElement && before.closest(stays)) before.focus({ preventScroll: true })
    // Typed text fires `input`, whose listener does the same two steps. Setting `value` directly
    // fires no event, so they are repeated here.
    this.#save()
    this.#showButtons()
  }

  async #newBranch(): Promise<void> {
    const validate = (text: string) => (isBadBranchName(text) ? t('git.badBranch') : undefined)
    const name = await promptText(t('git.newBranch'), t('git.newBranchLabel'), { validate })
    if (name === null) return
    this.#act('branch', () => panelBridge.call('gitCreateBranch', { name }), t('git.branchCreated', { name }))
  }

  async #newWorktree(): Promise<void> {
    const validate = (text: string) => (isBadBranchName(text) ? t('git.badBranch') : undefined)
    const branch = await promptText(t('git.worktree'), t('git.worktreeLabel'), { validate, acceptsEmpty: true })
    // Only null means that the person cancelled. An empty name is allowed here and is passed on as
    // it is.
    if (branch === null) return
    this.#act('worktree', async () => {
      const made = await actConfirmed('gitWorktree', { branch }, armingTexts(t('git.worktree')))
      // Shown here and not through `done`, because the text needs values from the result.
      if (made !== CANCELLED) showToast(t('git.worktreeDone', made))
      return made
    })
  }

  // Requests to Kivo

  async #askForMessage(): Promise<void> {
    this.#waitFor(true)
    const asked = await withErrorToast(() => panelBridge.call('requestCommitMessage'))
    // Success only means that the request was accepted. The wait goes on until `takeMessage` gets
    // a text or the timer ends it.
    if (asked === undefined) this.#waitFor(false)
    else this.#messageWait = window.setTimeout(() => this.#waitFor(false), MESSAGE_WAIT_MS)
  }

  #waitFor(on: boolean): void {
    // Without this, the timer of an earlier request could end the wait for a newer one.
    clearTimeout(this.#messageWait)
    this.#waitsForMessage = on
    this.#showButtons()
  }

  takeMessage(text: string): void {
    this.#waitFor(false)
    this.#setMessage(text)
    showToast(t('git.kivoMessageReady'))
  }

  async #requestPr(): Promise<void> {
    if (this.#sendsPr || this.#busy !== '') return
    // This request doesn't go through `#act`, so it has its own flag against a second press and
    // doesn't block the actions of git.
    this.#sendsPr = true
    this.#showButtons()
    const sent = await withErrorToast(() => panelBridge.call('requestPr'))
    if (sent) showToast(t('git.prSent'))
    this.#sendsPr = false
    this.#showButtons()
    await this.load()
  }
}

/** Adds the number of waiting commits to the button and to its accessible name. */
function addNumber(button: HTMLButtonElement, n: number): void {
  if (n === 0) return
  button.append(makeElement('span', { text: n }))
  // An `aria-label` replaces the content of the button for a screen reader, so the number must be
  // part of it. A title of "Pull" with 3 commits gives "Pull, 3".
  button.setAttribute('aria-label', `${button.title}, ${n}`)
}

function workingButton(label: 'git.kivoMessage' | 'git.pr', icon: IconName, works: boolean, run: () => void) {
  const button = textButton(t(label), run, 'btn', icon)
  if (works) button.firstElementChild?.replaceWith(makeElement('span', { class: 'spinner' }))
  return button
}

/**
 * Replaces the buttons that look different. A button that looks the same stays, so that it doesn't lose a press, and
 * with it stays its old listener. So a listener must read its values when it is called.
 */
function replaceButtons(place: HTMLElement, ...buttons: readonly HTMLButtonElement[]): void {
  // Compares by position and removes no surplus buttons, so a place must get the same number of
  // buttons in the same order each time.
  for (const [at, button] of buttons.entries()) {
    const old = place.children[at]
    if (!old) place.append(button)
    else if (old.outerHTML !== button.outerHTML) {
      // Read before the replacement, because an element that leaves the page loses the focus.
      const hadKeyboard = old === document.activeElement
      old.replaceWith(button)
      if (hadKeyboard) button.focus()
    }
  }
}

void startPanelPage('git', async ({ state }) => {
  const page = new GitPage(state)
  // Registered before the first read, so a change reported during that read leads to another one.
  onPanelEvents({
    'git-changed': page.loadSoon,
    trust: page.loadSoon,
    'page-focus': () => page.focus(),
    'commit-message': ({ text }) => page.takeMessage(text),
  })
  window.addEventListener('focus', page.loadSoon)
  await page.load()
})
