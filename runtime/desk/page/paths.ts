import type { DeskQuestion } from '../model.ts'
import type { Entry, Place } from '../paths.ts'
import { button, make } from './elements.ts'
import { words } from './words.ts'

const ROW_PX = 26
/** The number of rows drawn above and below the visible ones. */
const SPARE_ROWS = 8
/** How long a folder may load before the dialog shows a message about it. */
const READING_MS = 250
const TYPING_MS = 120
/** Letters that are typed within this time belong to one search word. */
const WORD_MS = 900

const order = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

const startsWith = (name: string, start: string) => name.toLowerCase().startsWith(start.toLowerCase())
/** Returns the part of a path after its last folder. */
const lastName = (path: string) => /[^/\\]*$/.exec(path)?.[0] ?? ''

async function ask<Answer extends Place>(path: string, from: string, method = 'GET', more = {}): Promise<Answer> {
  const answer = await fetch(`path?${new URLSearchParams({ path, from, ...more })}`, { method })
  if (!answer.ok) throw new Error(await answer.text())
  return answer.json()
}

/**
 * Lets the person choose files and folders in a list, or type a path. The answer is the path in the field, or the
 * selected rows if there are several.
 */
export class PathChooser {
  readonly field = make('input')
  readonly element = make('div', 'paths')
  readonly #question: DeskQuestion
  readonly #done: (paths: string[]) => void
  readonly #list = make('div', 'list')
  readonly #rows = make('div')
  readonly #said = make('p', 'said')
  readonly #kinds = make('select')
  /** The folder that the list shows, all its entries, and the entries that pass the filters. */
  #folder = ''
  #all: readonly Entry[] = []
  #listed: readonly Entry[] = []
  readonly #chosen = new Set<string>()
  /** The row that the keyboard has reached. */
  #at = -1
  /** The number of the last requested folder. Results for earlier requests are dropped. */
  #asked = 0
  #typing: ReturnType<typeof setTimeout> | undefined
  #word = { text: '', time: 0 }

  constructor(question: DeskQuestion, done: (paths: string[]) => void) {
    this.#question = question
    this.#done = done
    const up = button('choice', '↑', () => this.#up())
    up.title = words.up
    up.setAttribute('aria-label', words.up)
    const { field } = this
    Object.assign(field, { type: 'text', spellcheck: false, autocomplete: 'off' })
    field.setAttribute('aria-label', words.path)
    field.dataset.first = ''
    const bar = make('div', 'bar')
    bar.append(up, field)
    for (const { name } of question.filters ?? []) this.#kinds.append(new Option(name))
    if (this.#kinds.length > 0) bar.append(this.#kinds)
    this.#list.tabIndex = 0
    this.#list.setAttribute('role', 'listbox')
    this.#list.append(this.#rows)
    this.#said.setAttribute('role', 'alert')
    this.element.append(bar, this.#list, this.#said)

    field.addEventListener('input', () => {
      this.#chosen.clear()
      this.#say('')
      clearTimeout(this.#typing)
      this.#typing = setTimeout(() => this.#follow(), TYPING_MS)
    })
    field.addEventListener('keydown', (event) => {
      if (event.key !== 'ArrowDown') return
      event.preventDefault()
      this.#list.focus()
      if (this.#at < 0) this.#move(0, false)
    })
    this.#kinds.addEventListener('change', () => this.#sift())
    this.#list.addEventListener('scroll', () => this.#draw())
    this.#list.addEventListener('click', (event) => this.#click(event))
    this.#list.addEventListener('keydown', (event) => this.#key(event))
    new ResizeObserver(() => this.#draw()).observe(this.#list)
    this.#begin(question.path ?? '~')
  }

  async #begin(path: string): Promise<void> {
    this.field.value = path
    const place = await ask(path, '').catch(() => undefined)
    const isFolder = place?.is === 'folder'
    const isNear = place !== undefined && place.around !== 'missing'
    const name = !isFolder && (isNear || this.#question.kind === 'save') ? lastName(path) : ''
    await this.#open(isFolder ? path : isNear ? place.folder : '~', name)
    if (!name) return
    // Selects the name without its extension, because that is the part that people usually change.
    const { value } = this.field
    const end = value.lastIndexOf('.')
    const start = value.length - lastName(value).length
    this.field.setSelectionRange(start, end > start ? end : value.length)
  }

  /** Shows a folder and writes it into the field, followed by the name of the file to save. */
  async #open(path: string, name = this.#question.kind === 'save' ? lastName(this.field.value) : ''): Promise<void> {
    const before = this.field.value
    const place = await this.#show(path)
    // Text that was typed while a slow disk answered must stay.
    if (!place || this.field.value !== before) return
    this.#chosen.clear()
    this.#word.text = ''
    this.field.value = `${this.#inside('')}${name}`
    this.field.scrollLeft = this.field.scrollWidth
  }

  async #show(path: string, quietly = false): Promise<Place | undefined> {
    this.#asked += 1
    const turn = this.#asked
    const slow = setTimeout(() => {
      this.#list.classList.add('reading')
      if (!quietly) this.#say(words.reading)
    }, READING_MS)
    const found = await ask<Place & { entries?: Entry[] }>(path, this.#folder, 'GET', { list: '' }).catch(
      () => undefined,
    )
    clearTimeout(slow)
    if (turn !== this.#asked) return undefined
    this.#list.classList.remove('reading')
    if (!found?.entries) {
      if (!quietly) this.#say(found?.is === 'missing' ? words.noFolder(path) : words.refused(path))
      return undefined
    }
    if (!quietly) this.#say('')
    this.#folder = found.path
    this.#all = found.entries.sort(([one, isFolder], [other, isOtherFolder]) => {
      return Number(isOtherFolder) - Number(isFolder) || order.compare(one, other)
    })
    this.#sift()
    return found
  }

  #up(): void {
    const from = lastName(this.#folder)
    this.#open(`${this.#inside('')}..`).then(() => this.#find(from))
  }

  /** Returns the path of an entry in the shown folder. */
  #inside(name: string): string {
    return `${this.#folder.replace(/[/\\]$/, '')}/${name}`
  }

  /** Lists the entries that pass the filters. Hidden ones need an option of the dialog, or a typed dot. */
  #sift(): void {
    const { folders, hidden, filters } = this.#question
    const extensions = folders ? undefined : filters?.[this.#kinds.selectedIndex]?.extensions
    const fits = (name: string) =>
      !extensions?.length ||
      extensions.some((end) => end === '*' || name.toLowerCase().endsWith(`.${end.toLowerCase()}`))
    const shows = hidden || lastName(this.field.value).startsWith('.')
    this.#listed = this.#all.filter(([name, isFolder]) => (shows || !name.startsWith('.')) && (isFolder || fits(name)))
    this.#at = -1
    this.#list.scrollTop = 0
    this.#draw()
  }

  /** Shows the folder of the typed path, and selects the first name that begins like it. */
  async #follow(): Promise<void> {
    const { value } = this.field
    const name = lastName(value)
    const folder = value.slice(0, value.length - name.length)
    if (folder && folder !== this.#inside('') && !(await this.#show(folder, true))) return
    if (name.startsWith('.')) this.#sift()
    if (name && this.#question.kind === 'open') this.#find(name)
  }

  #find(start: string): void {
    const exact = this.#listed.findIndex(([name]) => name === start)
    this.#at = exact < 0 ? this.#listed.findIndex(([name]) => startsWith(name, start)) : exact
    this.#reveal()
  }

  #reveal(): void {
    const { clientHeight, scrollTop } = this.#list
    const top = this.#at * ROW_PX
    if (this.#at >= 0 && (top < scrollTop || top + ROW_PX > scrollTop + clientHeight)) {
      this.#list.scrollTop = top - (clientHeight - ROW_PX) / 2
    }
    this.#draw()
  }

  /** Draws only the rows in and near the visible part, because a folder may have many thousands. */
  #draw(): void {
    const first = Math.max(0, Math.floor(this.#list.scrollTop / ROW_PX) - SPARE_ROWS)
    const last = Math.ceil((this.#list.scrollTop + this.#list.clientHeight) / ROW_PX) + SPARE_ROWS
    this.#rows.style.height = `${Math.max(1, this.#listed.length) * ROW_PX}px`
    if (this.#listed.length === 0) {
      this.#rows.replaceChildren(make('p', 'empty', this.#folder ? words.empty : ''))
      return
    }
    const rows = this.#listed.slice(first, last).map(([name, isFolder], place) => {
      const row = make('div', isFolder ? 'row folder' : 'row', name)
      row.style.top = `${(first + place) * ROW_PX}px`
      row.dataset.at = String(first + place)
      row.title = name
      row.setAttribute('role', 'option')
      row.setAttribute('aria-selected', String(this.#chosen.has(name)))
      row.setAttribute('aria-disabled', String(!this.#isChoice(isFolder)))
      row.classList.toggle('at', first + place === this.#at)
      return row
    })
    this.#rows.replaceChildren(...rows)
  }

  #isChoice(isFolder: boolean): boolean {
    return isFolder || !this.#question.folders
  }

  /** Selects a row, alone or in addition to the selected ones. */
  #move(at: number, adds: boolean): void {
    const entry = this.#listed[at]
    if (!entry) return
    const [name, isFolder] = entry
    this.#at = at
    const mayAdd = adds && this.#question.several && (this.#question.folders || !isFolder)
    if (!mayAdd) this.#chosen.clear()
    if (!this.#chosen.delete(name) && this.#isChoice(isFolder)) this.#chosen.add(name)
    const [only] = this.#chosen
    this.field.placeholder = this.#chosen.size > 1 ? words.chosen(this.#chosen.size) : ''
    const keepsName = this.#question.kind === 'save' && isFolder
    if (!keepsName) this.field.value = this.#chosen.size > 1 ? '' : this.#inside(only ?? '')
    this.#say('')
    this.#reveal()
  }

  #click(event: MouseEvent): void {
    const row = (event.target as Element).closest<HTMLElement>('[data-at]')
    if (!row) return
    const at = Number(row.dataset.at)
    if (event.detail === 2) this.#enter(at)
    else if (event.detail === 1) this.#move(at, event.ctrlKey || event.metaKey)
  }

  #enter(at: number): void {
    const [name, isFolder] = this.#listed[at] ?? []
    if (name === undefined) return
    if (isFolder) this.#open(this.#inside(name))
    else if (!this.#question.folders) this.accept()
  }

  #key(event: KeyboardEvent): void {
    const page = Math.max(1, Math.floor(this.#list.clientHeight / ROW_PX) - 1)
    const last = this.#listed.length - 1
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }
    const step = steps[event.key]
    if (event.key === 'Backspace' || (event.altKey && event.key === 'ArrowUp')) this.#up()
    else if (step) this.#move(Math.max(0, Math.min(last, this.#at + step)), false)
    else if (event.key === 'Home') this.#move(0, false)
    else if (event.key === 'End') this.#move(last, false)
    else if (event.key === 'Enter' && this.#at >= 0) this.#enter(this.#at)
    else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) {
      const now = Date.now()
      this.#word = { text: now - this.#word.time < WORD_MS ? this.#word.text + event.key : event.key, time: now }
      const found = this.#listed.findIndex(([name]) => startsWith(name, this.#word.text))
      if (found >= 0) this.#move(found, false)
    } else return
    event.preventDefault()
    event.stopPropagation()
  }

  /** Shows why the path can't be accepted, with a button for a solution if there is one. */
  #say(text: string, offer?: string, take?: () => void): void {
    this.#said.replaceChildren(text)
    if (offer && take) this.#said.append(' ', button('choice', offer, take))
  }

  /** When a file is saved, adds the extension of the selected kind to a name that has none of its extensions. */
  #complete(path: string): string {
    const { kind, filters } = this.#question
    const extensions = kind === 'save' ? filters?.[this.#kinds.selectedIndex]?.extensions : undefined
    const has = (end: string) => end === '*' || path.toLowerCase().endsWith(`.${end.toLowerCase()}`)
    return lastName(path) && extensions?.length && !extensions.some(has) ? `${path}.${extensions[0]}` : path
  }

  /** Answers with the selected or typed path, or shows why that is not possible. */
  async accept(): Promise<void> {
    const { kind, folders } = this.#question
    clearTimeout(this.#typing)
    if (this.#chosen.size > 1) {
      this.#done([...this.#chosen].map((name) => this.#inside(name)))
      return
    }
    const typed = this.field.value.trim()
    const place = typed ? await ask(typed, this.#folder).catch(() => undefined) : undefined
    if (!place) {
      this.#say(words.nothing)
      return
    }
    const take = () => this.#done([place.path])
    if (place.is === 'refused') this.#say(words.refused(place.path))
    else if (folders) {
      if (place.is === 'folder') take()
      else if (place.is === 'file') this.#say(words.isFile(place.path))
      else
        this.#say(words.noFolder(place.path), words.create, () =>
          this.#create(place.path).then((made) => made && take()),
        )
    } else if (place.is === 'folder') await this.#open(typed, '')
    else if (kind === 'save') await this.#save(this.#complete(place.path))
    else if (place.is === 'file') take()
    else this.#say(words.noFile(place.path))
  }

  async #create(path: string): Promise<boolean> {
    const made = await ask(path, '', 'POST').catch(() => undefined)
    if (!made) this.#say(words.readOnly(path))
    return made !== undefined
  }

  async #save(path: string): Promise<void> {
    const { is, folder, around } = await ask(path, '')
    const take = () => this.#done([path])
    if (around === 'missing') {
      this.#say(words.noFolder(folder), words.create, () => this.#create(folder).then((made) => made && take()))
    } else if (around === 'refused') this.#say(words.readOnly(folder))
    else if (around === 'file') this.#say(words.isFile(folder))
    else if (is === 'folder') this.#say(words.exists(path))
    else if (is === 'missing') take()
    else this.#say(words.exists(path), words.replace, take)
  }
}
