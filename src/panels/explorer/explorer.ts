import { recordOf } from '../../shared/core/json.ts'
import type { DirEntry } from '../../shared/panels/contract.ts'
import { handRests } from '../common/arming.ts'
import { panelBridge } from '../common/bridge.ts'
import { actConfirmed, CANCELLED } from '../common/confirmed.ts'
import { promptText } from '../common/dialogs.ts'
import { iconButton, makeElement, makeIcon } from '../common/elements.ts'
import { isMac, primaryModifier, revealLabelKey } from '../common/keys.ts'
import { type MenuEntry, showMenu } from '../common/menu.ts'
import { RowList } from '../common/rowList.ts'
import { emptyState, onPanelEvents, startPanelPage } from '../common/start.ts'
import { t } from '../common/texts.ts'
import { errorText, showToast, withErrorToast } from '../common/toast.ts'
import { baseName, type Changes, debounce, dirName, gatherChanges, oneAtATime } from '../common/tools.ts'
import { drawRow } from './row.ts'
import { type RowLook, Tree, type TreeRow } from './tree.ts'

const SAVE_MS = 500
const MAX_SAVED_FOLDERS = 500
const CHANGES_MS = 120
/** If more paths than this have changed, the whole tree is read again. */
const MAX_NAMED_CHANGES = 200

/** The keys that act only once while they are held down. */
const ACTING_KEYS = ['Enter', ' ', 'F2', 'Delete', 'Backspace']

/** The files of the project folder, as a tree. */
class Explorer {
  readonly #tree = new Tree()
  readonly #folderName: string
  #showIgnored: boolean
  readonly #element: HTMLElement
  readonly #empty: HTMLElement
  readonly #emptyTitle = makeElement('b', { text: t('explorer.emptyTitle') })
  readonly #emptyHint = makeElement('p', { text: t('explorer.empty') })
  readonly #list: RowList<TreeRow>
  #field: HTMLInputElement | undefined
  #endRename = () => {}
  /** The number of the latest request for each folder. Responses to earlier requests are dropped. */
  readonly #loads = new Map<string, number>()
  #isTrashing = false
  /** The path that is selected as soon as it is read, unless the person selects a row before. */
  #revealing: string | undefined

  readonly #save = debounce(() => {
    const expanded = [...this.#tree.expanded].slice(0, MAX_SAVED_FOLDERS)
    panelBridge.call('setState', { state: { expanded, showIgnored: this.#showIgnored } }).catch(() => {})
  }, SAVE_MS)

  constructor(folderName: string, state: unknown, agentPaths: readonly string[]) {
    const { expanded, showIgnored } = recordOf(state)
    this.#folderName = folderName
    this.#showIgnored = showIgnored === true
    for (const path of Array.isArray(expanded) ? expanded : []) {
      if (typeof path === 'string') this.#tree.expanded.add(path)
    }
    this.#tree.agentPaths = agentPaths

    this.#element = makeElement('div', { class: 'list', role: 'tree', tabindex: 0, 'aria-label': folderName })
    this.#list = new RowList(this.#element, ({ look }) => drawRow(look, look.renaming ? this.#field : undefined))
    this.#empty = emptyState(makeIcon('folder'), this.#emptyTitle, this.#emptyHint)
    this.#empty.hidden = true
    this.#element.append(this.#empty)
    document.body.append(this.#head(), this.#element)
    this.#listen()
  }

  #head(): HTMLElement {
    const ignored = iconButton('eye', '', () => {
      this.#showIgnored = !this.#showIgnored
      showState()
      this.#save()
      void this.reload()
    })
    const showState = () => {
      const title = t(this.#showIgnored ? 'explorer.hideIgnored' : 'explorer.showIgnored')
      ignored.title = title
      ignored.setAttribute('aria-label', title)
      ignored.setAttribute('aria-pressed', String(this.#showIgnored))
      ignored.replaceChildren(makeIcon(this.#showIgnored ? 'eye' : 'eyeOff'))
    }
    showState()
    return makeElement(
      'header',
      { class: 'bar' },
      makeElement('h1', { text: this.#folderName, title: this.#folderName }),
      iconButton('filePlus', t('explorer.newFile'), () => this.#create('file', this.#targetFolder())),
      iconButton('folderPlus', t('explorer.newFolder'), () => this.#create('folder', this.#targetFolder())),
      iconButton('refresh', t('explorer.refresh'), async () => {
        await this.reload()
        await this.decorate()
      }),
      ignored,
      iconButton('collapse', t('explorer.collapse'), () => {
        this.#tree.expanded.clear()
        this.#save()
        this.draw()
      }),
    )
  }

  #listen(): void {
    const element = this.#element
    const rowOf = ({ target }: Event) => {
      const row = target instanceof Element && !target.closest('input') ? target.closest<HTMLElement>('.row') : null
      return row ? this.#tree.entryAt(row.dataset.path ?? '') : undefined
    }
    element.addEventListener('click', (event) => {
      const entry = rowOf(event)
      if (entry) void this.#act(entry)
    })
    element.addEventListener('dblclick', (event) => {
      const entry = rowOf(event)
      if (entry?.type === 'file') panelBridge.call('open', { path: entry.path }).catch(() => {})
    })
    element.addEventListener('contextmenu', (event) => {
      if (event.target instanceof HTMLInputElement) return
      event.preventDefault()
      const entry = rowOf(event)
      if (entry) this.#select(entry.path)
      showMenu(event.clientX, event.clientY, entry ? this.#rowMenu(entry) : this.#folderMenu())
    })
    element.addEventListener('keydown', (event) => {
      if (this.#tree.renaming !== '') return
      const isHeld = event.repeat && ACTING_KEYS.includes(event.key)
      if (!isHeld && !this.#onKey(event)) return
      event.preventDefault()
      event.stopPropagation()
    })
  }

  // Reading the folder

  async #load(folder: string): Promise<void> {
    const turn = (this.#loads.get(folder) ?? 0) + 1
    this.#loads.set(folder, turn)
    try {
      const { entries } = await panelBridge.call('list', { dir: folder, showIgnored: this.#showIgnored })
      if (this.#loads.get(folder) !== turn) return
      this.#tree.children.set(folder, entries)
      if (folder === '') this.#sayWhyEmpty()
    } catch (error) {
      if (this.#loads.get(folder) !== turn) return
      this.#tree.children.set(folder, [])
      if (folder === '') {
        this.#sayWhyEmpty(errorText(error))
        return
      }
      this.#tree.expanded.delete(folder)
      await withErrorToast(() => Promise.reject(error))
    }
  }

  /** Shows why the tree is empty: a project that can't be read must not look like one without files. */
  #sayWhyEmpty(failure?: string): void {
    this.#emptyTitle.textContent = failure ?? t('explorer.emptyTitle')
    this.#emptyHint.hidden = failure !== undefined
  }

  /** Reads the open folders below a folder again, because they may have changed since they were opened. */
  async #loadBelow(folder: string): Promise<void> {
    for (const { path } of this.#tree.children.get(folder) ?? []) {
      if (!this.#tree.isOpen(path)) continue
      await this.#load(path)
      await this.#loadBelow(path)
    }
  }

  async reload(): Promise<void> {
    await this.#load('')
    this.draw()
    await this.#loadBelow('')
    this.draw()
  }

  async onChanges({ paths, all }: Changes): Promise<void> {
    // Waits even before it reads: a click draws all known rows, so the second click of a pair could hit another row.
    await handRests()
    // A changed `.gitignore` may hide or show files in every folder.
    const hasRules = [...paths].some((path) => baseName(path) === '.gitignore')
    if (all || hasRules || paths.size > MAX_NAMED_CHANGES) {
      await this.#load('')
      await this.#loadBelow('')
    } else {
      const named = [...paths].flatMap((path) => [dirName(path), path])
      const folders = new Set([...named, ...this.#tree.openThroughLinks()])
      for (const folder of folders) if (this.#tree.isOpen(folder)) await this.#load(folder)
    }
    await this.#drawAtRest()
    void this.decorate()
  }

  /** Updates the marks of git and of the agent. Runs one at a time, because git may be slower than the next change. */
  readonly decorate = oneAtATime(async () => {
    const found = await panelBridge.call('decorations').catch(() => undefined)
    if (!found) return
    this.#tree.decorate(found)
    await this.#drawAtRest()
  })

  focus(): void {
    if (this.#tree.renaming === '') this.#element.focus()
  }

  /** Ends a rename with the typed name, because the person went to another part of the window. */
  leave(): void {
    this.#endRename()
  }

  setAgentPaths(paths: readonly string[]): void {
    this.#tree.agentPaths = paths
    void this.#drawAtRest()
  }

  // Drawing

  draw(): void {
    // A redraw would remove the row with the half-typed name.
    if (this.#tree.renaming !== '') return
    this.#drawNow()
  }

  /** Draws a change that the person didn't cause. Waits until they don't aim at a row, because rows may move. */
  async #drawAtRest(): Promise<void> {
    await handRests()
    this.draw()
  }

  #drawNow(): void {
    const rows = this.#tree.rows()
    this.#empty.hidden = rows.length > 0
    this.#list.show(rows, this.#tree.selected)
    this.#nameCurrent()
  }

  /** Tells screen readers which row is selected. */
  #nameCurrent(): void {
    const current = this.#list.elementOf(this.#tree.selected)
    if (current) this.#element.setAttribute('aria-activedescendant', current.id)
    else this.#element.removeAttribute('aria-activedescendant')
  }

  #select(path: string): void {
    this.#revealing = undefined
    this.#tree.selected = path
    this.draw()
    this.#list.reveal(path)
    this.#nameCurrent()
  }

  /** Handles a click on a row, or a key with the same effect. */
  async #act(entry: DirEntry, fromKeyboard = false): Promise<void> {
    const { path, type } = entry
    if (type === 'dir') {
      this.#revealing = undefined
      this.#tree.selected = path
      await this.#toggle(path, !this.#tree.expanded.has(path))
      return
    }
    this.#select(path)
    await withErrorToast(() => panelBridge.call('open', { path }))
    if (fromKeyboard) this.#element.focus()
  }

  async #toggle(folder: string, open: boolean): Promise<void> {
    if (open) this.#tree.expanded.add(folder)
    else this.#tree.expanded.delete(folder)
    this.#save()
    this.draw()
    if (!open) return
    await this.#load(folder)
    this.draw()
    await this.#loadBelow(folder)
    this.draw()
  }

  async reveal(path: string): Promise<void> {
    this.#revealing = path
    const above: string[] = []
    for (let folder = dirName(path); folder !== ''; folder = dirName(folder)) above.unshift(folder)
    const closed = above.find((folder) => !this.#tree.isOpen(folder))
    for (const folder of above) {
      if (this.#tree.isOpen(folder) && this.#tree.children.has(folder)) continue
      await this.#findNew(folder)
      this.#tree.expanded.add(folder)
      await this.#load(folder)
    }
    if (closed !== undefined) await this.#loadBelow(closed)
    await this.#findNew(path)
    this.#save()
    if (this.#revealing === path) this.#select(path)
    else void this.#drawAtRest()
  }

  /** Reads the parent folder of a path that the tree doesn't contain yet. */
  async #findNew(path: string): Promise<void> {
    if (path !== '' && !this.#tree.entryAt(path)) await this.#load(dirName(path))
  }

  // Keyboard

  /** Returns true when the key had an effect. */
  #onKey(event: KeyboardEvent): boolean {
    const { rows } = this.#list
    const at = this.#list.indexOf(this.#tree.selected)
    const row = rows[at]
    const goTo = (to: number) => {
      const next = rows[Math.max(0, Math.min(to, rows.length - 1))]
      if (next) this.#select(next.key)
      return true
    }
    const { key } = event
    if (key === 'ArrowDown') return goTo(at + 1)
    if (key === 'ArrowUp') return goTo(at < 0 ? 0 : at - 1)
    if (key === 'Home') return goTo(0)
    if (key === 'End') return goTo(rows.length - 1)
    if (key === 'PageDown') return goTo(at + this.#list.pageSize)
    if (key === 'PageUp') return goTo(at - this.#list.pageSize)
    return row !== undefined && this.#onRowKey(event, row.look, () => goTo(at + 1))
  }

  #onRowKey(event: KeyboardEvent, { entry, expanded }: RowLook, goDown: () => void): boolean {
    const { key } = event
    const { path, type } = entry
    if (key === 'ArrowRight') {
      if (expanded) goDown()
      else if (type === 'dir') void this.#toggle(path, true)
    } else if (key === 'ArrowLeft') {
      if (expanded) void this.#toggle(path, false)
      else if (dirName(path) !== '') this.#select(dirName(path))
    } else if (key === 'F2' || (key === 'Enter' && isMac() && !event.metaKey)) this.#rename(entry)
    else if (key === 'Enter' || key === ' ') void this.#act(entry, true)
    else if (key === 'Delete' || (key === 'Backspace' && isMac() && event.metaKey)) void this.#trash(entry)
    else if (key.toLowerCase() === 'c' && primaryModifier(event)) this.#copyPath(path)
    else if (key === 'ContextMenu' || (key === 'F10' && event.shiftKey)) {
      const place = this.#list.elementOf(path)?.getBoundingClientRect()
      if (place) showMenu(place.left + 24, place.bottom, this.#rowMenu(entry))
    } else return false
    return true
  }

  // Actions on files

  #rowMenu(entry: DirEntry): readonly (MenuEntry | 'sep' | false)[] {
    const { path, type } = entry
    const isFile = type === 'file'
    const letter = this.#tree.gitLetter(path)
    const folder = isFile ? dirName(path) : path
    const ask = (run: () => Promise<unknown>) => () => void withErrorToast(run)
    return [
      isFile && { label: t('explorer.open'), icon: 'file', run: ask(() => panelBridge.call('open', { path })) },
      isFile &&
        !['', 'U', '!'].includes(letter) && {
          label: t('explorer.gitDiff'),
          icon: 'diff',
          run: ask(() => panelBridge.call('gitDiff', { path })),
        },
      isFile &&
        this.#tree.isByAgent(path) && {
          label: t('explorer.agentDiff'),
          icon: 'kivo',
          run: ask(() => panelBridge.call('open', { path, diff: 'agent' })),
        },
      isFile && { label: t('explorer.ask'), icon: 'kivo', run: () => void this.#ask(path) },
      !isFile && {
        label: t('explorer.searchIn'),
        icon: 'search',
        run: ask(() => panelBridge.call('searchIn', { path })),
      },
      'sep',
      ...this.#newEntries(folder),
      'sep',
      { label: t('explorer.rename'), icon: 'pencil', kbd: isMac() ? '↩' : 'F2', run: () => this.#rename(entry) },
      {
        label: t('explorer.trash'),
        icon: 'trash',
        danger: true,
        kbd: isMac() ? '⌘⌫' : t('key.delete'),
        run: () => void this.#trash(entry),
      },
      'sep',
      { label: t('explorer.copyRelative'), icon: 'copy', run: () => this.#copyPath(path) },
      { label: t('explorer.copyAbsolute'), icon: 'copy', run: () => this.#copyPath(path, true) },
      this.#revealEntry(path),
    ]
  }

  #folderMenu(): readonly (MenuEntry | 'sep')[] {
    return [...this.#newEntries(''), 'sep', this.#revealEntry('')]
  }

  #newEntries(folder: string): readonly MenuEntry[] {
    return [
      { label: t('explorer.newFile'), icon: 'filePlus', run: () => this.#create('file', folder) },
      { label: t('explorer.newFolder'), icon: 'folderPlus', run: () => this.#create('folder', folder) },
    ]
  }

  #revealEntry(path: string): MenuEntry {
    const run = () => void withErrorToast(() => panelBridge.call('reveal', { path }))
    return { label: t(revealLabelKey()), icon: 'external', run }
  }

  #copyPath(path: string, absolute = false): void {
    void withErrorToast(() => panelBridge.call('copyPath', { path, absolute }))
  }

  async #ask(path: string): Promise<void> {
    const sent = await withErrorToast(() => panelBridge.call('emit', { type: 'ask', path }))
    if (sent !== undefined) showToast(t('explorer.asked'))
  }

  /** Returns where the header's buttons create a file: in the selected folder, or beside the selected file. */
  #targetFolder(): string {
    const entry = this.#tree.entryAt(this.#tree.selected)
    if (!entry) return ''
    return entry.type === 'dir' ? entry.path : dirName(entry.path)
  }

  async #create(kind: 'file' | 'folder', folder: string): Promise<void> {
    const title = t(kind === 'file' ? 'explorer.newFile' : 'explorer.newFolder')
    const where =
      folder === '' ? t('explorer.newInRoot', { dir: this.#folderName }) : t('explorer.newIn', { dir: folder })
    const name = await promptText(title, where, { validate: nameProblem })
    if (name === null) return
    const path = folder === '' ? name : `${folder}/${name}`
    const made = await withErrorToast(() => panelBridge.call(kind === 'file' ? 'createFile' : 'createDir', { path }))
    if (made === undefined) return
    await this.reveal(made)
    // If the focus returned to the button, the next press of the space bar would create another file.
    this.focus()
  }

  async #trash({ path, name, type, link }: DirEntry): Promise<void> {
    // The person may press the key again before the question appears.
    if (this.#isTrashing) return
    this.#isTrashing = true
    const next = this.#tree.neighbourOf(path)
    const outcome = await withErrorToast(() =>
      actConfirmed(
        'trash',
        { path },
        {
          title: t('explorer.trashTitle'),
          // Only the link goes to the trash, not the folder that it leads to.
          text: t(type === 'dir' && !link ? 'explorer.trashDir' : 'explorer.trashFile', { name }),
          ok: t('explorer.trashButton'),
          danger: true,
        },
      ),
    )
    this.#isTrashing = false
    if (outcome === undefined || outcome === CANCELLED) return
    if (this.#tree.selected === path) this.#tree.selected = next
    await this.#load(dirName(path))
    this.draw()
    showToast(t('explorer.trashed', { name }))
  }

  /** Lets the person edit the name in its row. */
  #rename({ path, name, type }: DirEntry): void {
    const field = makeElement('input', {
      class: 'field',
      spellcheck: 'false',
      'aria-label': t('explorer.rename'),
      value: name,
    })
    // Compares with the exact name on the disk, which may have spaces around it.
    const isChanged = () => field.value !== name
    let isOver = false
    const end = async (commits: boolean) => {
      if (isOver) return
      isOver = true
      const wanted = field.value.trim()
      field.readOnly = true
      const renamed =
        commits && isChanged() && wanted !== '' && wanted !== name
          ? await withErrorToast(() => panelBridge.call('rename', { path, name: wanted }))
          : undefined
      this.#tree.renaming = ''
      this.#field = undefined
      if (renamed !== undefined) {
        // The person may have ended the rename by a click on another row.
        if (this.#tree.selected === path) this.#tree.selected = renamed
        await this.#load(dirName(path))
      }
      const hadKeyboard = document.activeElement === field || document.activeElement === document.body
      this.draw()
      if (hadKeyboard) this.#element.focus()
    }
    field.addEventListener('keydown', (event) => {
      event.stopPropagation()
      if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
      event.preventDefault()
      void end(event.key === 'Enter')
    })
    // The window may lose the focus for a moment, and the person comes back to continue. The tree isn't redrawn until
    // then, so the rename stays open only for a changed name. When the person goes to another part of the window, the
    // application reports it and `leave` ends the rename.
    field.addEventListener('blur', () => {
      if (document.hasFocus() || !isChanged()) void end(true)
    })
    this.#field = field
    this.#endRename = () => void end(true)
    this.#revealing = undefined
    this.#tree.selected = path
    this.#tree.renaming = path
    this.#drawNow()
    this.#list.reveal(path)
    field.focus()
    const dot = name.lastIndexOf('.')
    field.setSelectionRange(0, type === 'file' && dot > 0 ? dot : name.length)
  }
}

/** Returns why a new file or folder can't have this name, or undefined when it can. */
function nameProblem(text: string): string | undefined {
  const name = text.trim()
  const isBad = /[<>:"|?*\0-\x1f]/.test(name) || /(?:^|[\\/])\.\.(?:[\\/]|$)/.test(name) || /^[\\/]/.test(name)
  return isBad ? t('explorer.badName') : undefined
}

void startPanelPage('explorer', async ({ folderName, state, agentPaths }) => {
  const explorer = new Explorer(folderName, state, agentPaths)
  onPanelEvents({
    'fs-change': gatherChanges((changes) => void explorer.onChanges(changes), CHANGES_MS),
    'git-changed': () => void explorer.decorate(),
    trust: () => void explorer.decorate(),
    'agent-changed': ({ paths }) => explorer.setAgentPaths(paths),
    reveal: ({ path }) => void explorer.reveal(path),
    'page-focus': () => explorer.focus(),
    left: () => explorer.leave(),
  })
  await explorer.reload()
  void explorer.decorate()
})
