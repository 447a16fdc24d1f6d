import { visible } from '../../shared/approvals/visible.ts'
import { recordOf } from '../../shared/core/json.ts'
import type { GitChange, GitChanges, GitCommit, GitState } from '../../shared/panels/git.ts'
import type { GitAnswer } from '../../shared/panels/operations.ts'
import { handRests, whenReleased } from '../common/arming.ts'
import { panelBridge } from '../common/bridge.ts'
import { actConfirmed, armingTexts, CANCELLED, type ConfirmationTexts } from '../common/confirmed.ts'
import { confirmDialog, promptText } from '../common/dialogs.ts'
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
const MAX_SAVED_MESSAGE = 5000
/** How long the page shows that Kivo writes a message; one that comes later is taken all the same. */
const MESSAGE_WAIT_MS = 120_000
const HISTORY = 30
const MAX_LOCAL_BRANCHES = 15
const MAX_REMOTE_BRANCHES = 10
const GIT_DOWNLOAD = 'https://git-scm.com/downloads'

type Repository = Extract<GitState, { repo: object }>

const NOTHING: GitChanges = { staged: [], unstaged: [], conflicts: [] }

/** The repository of the project folder: what changed, what is committed, and where it goes. */
class GitPage {
  #state: GitAnswer | undefined
  #failure = ''
  #busy = ''
  #history: readonly GitCommit[] = []
  #historyOpen = false
  #waitsForMessage = false
  #sendsPr = false
  #loading: Promise<void> | undefined
  #isOutdated = false
  #messageWait: number | undefined
  readonly #collapsed = new Set<Section>()

  readonly #head = makeElement('header', { class: 'bar' })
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

  // Reading

  /**
   * Shows the repository as it is now. In a large one git takes longer than the next change: so there is one reading at a
   * time, and one more after it if anything asked for it meanwhile.
   */
  load(): Promise<void> {
    this.#isOutdated = true
    this.#loading ??= this.#readWhileOutdated()
    return this.#loading
  }

  async #readWhileOutdated(): Promise<void> {
    try {
      while (this.#isOutdated) {
        this.#isOutdated = false
        await this.#read()
      }
    } finally {
      this.#loading = undefined
    }
  }

  async #read(): Promise<void> {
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
    this.#history = history
    this.#failure = failure
    if (this.#list.rows.length === 0) {
      whenReleased(() => this.#show())
      return
    }
    // What a commit takes is told at once; the rows stay where they are until nobody aims at one.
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

  readonly loadSoon = debounce(() => void this.load(), RELOAD_MS)

  #readHistory(): Promise<readonly GitCommit[]> {
    return panelBridge.call('gitLog', { n: HISTORY }).catch(() => [])
  }

  // Showing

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
    if (repository) {
      this.#content.hidden = true
      this.#rows.hidden = false
      this.#showRows(rowsOf(this.#groups, this.#collapsed, this.#historyOpen ? this.#history : undefined))
    } else if (state && 'untrusted' in state) this.#showInstead(this.#trust)
    else if (state?.available) {
      const init = () =>
        this.#act('init', () => this.#confirmed('gitInit', {}, armingTexts(t('git.init'))), t('git.initDone'))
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

  /** Whoever stages one file after another finds the keyboard on the next one: a row takes it along when it goes. */
  #showRows(rows: readonly GitRow[]): void {
    const before = this.#list.rows
    const at = before.findIndex(({ key }) => this.#list.elementOf(key)?.contains(document.activeElement))
    this.#list.show(rows)
    if (rows.length !== before.length || rows.some(({ key }, n) => key !== before[n]?.key)) this.#clicks.onMoved()
    const isLeft = ({ key }: GitRow) => this.#list.indexOf(key) >= 0
    const next = before.slice(at).find(isLeft) ?? before.slice(0, at).findLast(isLeft)
    // Without scrolling: the row may have gone while the person reads elsewhere in the list.
    if (at >= 0 && next && next.key !== before[at]?.key) this.#list.elementOf(next.key)?.focus({ preventScroll: true })
  }

  #nothing(title: 'git.noRepoTitle' | 'git.missingTitle', text: 'git.noRepo' | 'git.missing', button: HTMLElement) {
    return emptyState(makeIcon('branch'), makeElement('b', { text: t(title) }), t(text), button)
  }

  /** The same buttons stay as they are: a menu or a question may have to give the keyboard back to one of them. */
  #drawHead(repository: Repository | undefined): void {
    const parts = [makeElement('h1', { text: 'Git' }), ...(repository ? this.#headButtons(repository) : [])]
    const old = [...this.#head.children]
    if (old.length === parts.length && parts.every((part, at) => part.outerHTML === old[at]?.outerHTML)) return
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
    const publishes = branch.upstream === null
    const push = iconButton('up', t(publishes ? 'git.publish' : 'git.push'), () => this.#push(publishes), { disabled })
    addNumber(push, branch.ahead)
    const refresh = iconButton('refresh', t('git.refresh'), () => {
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
    const { local, remote } = found ?? { local: [], remote: [] }
    const others = onlyRemote(remote, local).slice(0, MAX_REMOTE_BRANCHES)
    const entry = (label: string, icon: IconName, name: string, disabled = false): MenuEntry => {
      return { label, icon, disabled, run: () => this.#switchTo(name) }
    }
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

  /** The buttons of the commit box: what can be done now, and what is under way. */
  #showButtons(): void {
    const { kind, n } = this.#plan
    const pr = this.#state?.pr
    const isFree = this.#busy === '' && this.#repository !== undefined
    this.#progress.classList.toggle('on', this.#busy !== '')
    const commit = textButton(this.#commitLabel(), () => this.#commit(), 'btn primary', 'check')
    commit.disabled = !isFree || kind === 'none' || this.#message.value.trim() === ''
    const ask = workingButton('git.kivoMessage', 'sparkle', this.#waitsForMessage, () => void this.#askForMessage())
    ask.title = t('git.kivoMessageHint')
    ask.disabled = !isFree || this.#waitsForMessage || n === 0
    const request = workingButton('git.pr', 'pr', this.#sendsPr, () => void this.#requestPr())
    request.disabled = this.#busy !== '' || this.#sendsPr || pr?.ok !== true
    if (pr?.ok) request.title = t('git.prHint')
    replaceButtons(this.#buttons, commit, ask)
    replaceButtons(this.#prButton, request)
    this.#prReason.hidden = !pr || pr.ok
    this.#prReason.textContent = !pr || pr.ok ? '' : t(`git.prNo.${pr.reason}`)
  }

  #commitLabel(): string {
    const { kind, n } = this.#plan
    if (kind === 'staged' && n > 0) return t('git.commitN', { n })
    return t(kind === 'all' ? 'git.commitAll' : 'git.commit')
  }

  // The list, by pointer and keyboard

  #listen(): void {
    const list = this.#rows
    const rowAt = (target: EventTarget | null) => {
      const key = target instanceof Element ? target.closest<HTMLElement>('[data-key]')?.dataset.key : undefined
      return key === undefined ? undefined : this.#list.rows[this.#list.indexOf(key)]
    }
    const keyAt = (target: EventTarget | null) => rowAt(target)?.key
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
      // On a row itself, or on the list before the first: the buttons in a row have keys of their own.
      const isOwn = target instanceof HTMLElement && (target === list || target.dataset.key !== undefined)
      if (!isOwn || altKey || ctrlKey || metaKey) return
      const row = rowAt(target)
      const at = row ? this.#list.indexOf(row.key) : -1
      const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: this.#list.rows.length - 1 }[key]
      if (to !== undefined) this.#focusRow(to, key === 'ArrowUp' || key === 'End' ? -1 : 1)
      else if (!row) return
      else if ((key === 'Enter' || key === ' ') && !shiftKey) this.#activate(row)
      else if ((key === 'ContextMenu' || (key === 'F10' && shiftKey)) && row.kind === 'change') {
        const { left, bottom } = target.getBoundingClientRect()
        showMenu(left + 16, bottom, this.#rowMenu(row))
      } else return
      event.preventDefault()
      event.stopPropagation()
    })
  }

  /** Moves the keyboard to a row, over those that are no more than a note. */
  #focusRow(at: number, step: 1 | -1): void {
    const row = this.#list.rows[at]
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
    if (!this.#collapsed.delete(row.section)) this.#collapsed.add(row.section)
    this.#redrawKeeping(row.key)
  }

  /** The row is drawn anew, and keeps the keyboard if it had it. */
  #redrawKeeping(key: string): void {
    const hadKeyboard = this.#list.elementOf(key) === document.activeElement
    this.#draw()
    if (hadKeyboard) setTimeout(() => this.#list.elementOf(key)?.focus({ preventScroll: true }))
  }

  async #toggleHistory(): Promise<void> {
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
    if (isOwnRepository(change)) showToast(t('git.submodule'))
    else if (status === 'D' && !staged) showToast(t('git.deleted'))
    // The index has no plain version of a file in conflict; its own text shows both sides.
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

  /** Gives the list the keyboard that the Code page sends here. */
  focus(): void {
    ;(this.#rows.hidden ? this.#content : this.#rows).focus({ preventScroll: true })
  }

  // What changes the repository: one thing at a time

  #act(name: string, work: () => Promise<unknown>, done?: string): void {
    if (this.#busy === '') void this.#run(name, work, done)
  }

  async #run(name: string, work: () => Promise<unknown>, done?: string): Promise<void> {
    this.#busy = name
    this.#showButtons()
    const outcome = await withErrorToast(work)
    if (outcome !== undefined && outcome !== CANCELLED && done) showToast(done)
    this.#busy = ''
    this.#showButtons()
    await this.load()
  }

  readonly #confirmed = actConfirmed

  #pull(): void {
    this.#act('pull', () => this.#confirmed('gitPull', {}, armingTexts(t('git.pull'))), t('git.pulled'))
  }

  #push(publishes: boolean): void {
    const branch = this.#repository?.branch.head ?? t('git.detached')
    const texts: ConfirmationTexts = publishes
      ? { title: t('git.publishTitle'), text: t('git.publishBody', { branch }), ok: t('git.publishOk') }
      : { title: t('git.pushTitle'), text: t('git.pushBody', { branch }), ok: t('git.pushOk') }
    this.#act('push', () => this.#confirmed('gitPush', {}, texts), t(publishes ? 'git.published' : 'git.pushed'))
  }

  #fetch(done?: string): void {
    this.#act('fetch', () => this.#confirmed('gitFetch', {}, armingTexts(t('git.fetch'))), done)
  }

  #switchTo(name: string): void {
    this.#act('switch', () => this.#confirmed('gitSwitch', { name }, armingTexts(name)), t('git.switched', { name }))
  }

  /** The person may keep the marks of a conflict in a file: a text about Git has them on purpose. */
  async #stage(paths: readonly string[]): Promise<unknown> {
    const { openConflicts } = await panelBridge.call('gitStage', { paths })
    if (openConflicts.length === 0) return true
    const name = openConflicts.map((path) => visible(baseName(path)).text).join(', ')
    const text = t('git.openConflict', { name })
    if (!(await confirmDialog(t('git.openConflictTitle'), text, t('git.markResolved')))) return CANCELLED
    return panelBridge.call('gitStage', { paths, asTheyAre: openConflicts })
  }

  #discard(chosen: readonly GitChange[]): void {
    // Git puts back the files of this repository only.
    const changes = chosen.filter(({ submodule }) => !submodule)
    const [first] = changes
    if (!first) {
      showToast(t('git.submodule'))
      return
    }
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
    const untracked = changes.filter(isNew).map(({ path }) => path)
    this.#act('discard', () => this.#confirmed('gitDiscard', { paths, untracked }, texts))
  }

  #commit(): void {
    const { kind, stagePaths } = this.#plan
    const message = this.#message.value.trim()
    if (message === '' || kind === 'none') return
    const args = { message, all: false, ...(stagePaths.length > 0 && { stagePaths }) }
    const texts = armingTexts(this.#commitLabel())
    const work = async () => {
      const outcome = await this.#confirmed('gitCommit', args, texts)
      // What the person wrote meanwhile is for the next commit.
      if (outcome !== CANCELLED && this.#message.value.trim() === message)
        this.#setMessage('', '.dialog, .menu, .row-list')
      return outcome
    }
    this.#act('commit', work, t('git.committed'))
  }

  /** At once: the next key may end the application. */
  #save(): void {
    const message = this.#message.value.slice(0, MAX_SAVED_MESSAGE)
    if (message === this.#saved) return
    this.#saved = message
    panelBridge.call('setState', { state: { message } }).catch(() => {})
  }

  /** Whoever is busy in one of the places where the keyboard stays goes on there. */
  #setMessage(text: string, stays = '.dialog, .menu'): void {
    const before = document.activeElement
    this.#message.focus()
    this.#message.select()
    // As typed, so that the person can take it back.
    if (!document.execCommand('insertText', false, text)) this.#message.value = text
    if (before instanceof HTMLElement && before.closest(stays)) before.focus({ preventScroll: true })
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
    if (branch === null) return
    this.#act('worktree', async () => {
      const made = await this.#confirmed('gitWorktree', { branch }, armingTexts(t('git.worktree')))
      if (made !== CANCELLED) showToast(t('git.worktreeDone', made))
      return made
    })
  }

  // What Kivo is asked for

  async #askForMessage(): Promise<void> {
    this.#waitFor(true)
    const asked = await withErrorToast(() => panelBridge.call('requestCommitMessage'))
    if (asked === undefined) this.#waitFor(false)
    else this.#messageWait = window.setTimeout(() => this.#waitFor(false), MESSAGE_WAIT_MS)
  }

  #waitFor(on: boolean): void {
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
    this.#sendsPr = true
    this.#showButtons()
    const sent = await withErrorToast(() => panelBridge.call('requestPr'))
    if (sent) showToast(t('git.prSent'))
    this.#sendsPr = false
    this.#showButtons()
    await this.load()
  }
}

/** Shows beside the icon how many commits wait, and says it too. */
function addNumber(button: HTMLButtonElement, n: number): void {
  if (n === 0) return
  button.append(makeElement('span', { text: n }))
  button.setAttribute('aria-label', `${button.title}, ${n}`)
}

function workingButton(label: 'git.kivoMessage' | 'git.pr', icon: IconName, works: boolean, run: () => void) {
  const button = textButton(t(label), run, 'btn', icon)
  if (works) button.firstElementChild?.replaceWith(makeElement('span', { class: 'spinner' }))
  return button
}

/** Puts new buttons in the place of the old, unless they are the same: a press on one must not lose it. */
function replaceButtons(place: HTMLElement, ...buttons: readonly HTMLButtonElement[]): void {
  for (const [at, button] of buttons.entries()) {
    const old = place.children[at]
    if (!old) place.append(button)
    else if (old.outerHTML !== button.outerHTML) {
      const hadKeyboard = old === document.activeElement
      old.replaceWith(button)
      if (hadKeyboard) button.focus()
    }
  }
}

void startPanelPage('git', async ({ state }) => {
  const page = new GitPage(state)
  onPanelEvents({
    'git-changed': page.loadSoon,
    trust: page.loadSoon,
    'page-focus': () => page.focus(),
    'commit-message': ({ text }) => page.takeMessage(text),
  })
  window.addEventListener('focus', page.loadSoon)
  await page.load()
})
