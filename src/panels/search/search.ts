/*
 * Runs the search page: it keeps the form's state, asks the host for matches, lists them as they
 * arrive and replaces the chosen ones. A change in the form updates `#state` at once and calls the
 * debounced `search`, which empties the list and sends a request. The matches come later as
 * events, which are accepted only if they carry the id of the current search. The handlers change
 * fields and then call `#draw`, which derives the list, the status line and the replace button
 * from them. A replacement and a search don't overlap: a search that is due during a replacement
 * waits for its end.
 */
import { recordOf } from '../../shared/core/json.ts'
import type { FileMatches, SearchQuery, SearchStats } from '../../shared/panels/search.ts'
import type { PanelTextKey } from '../../shared/panels/strings.ts'
import { panelBridge } from '../common/bridge.ts'
import { actConfirmed, CANCELLED } from '../common/confirmed.ts'
import { iconButton, makeElement, makeIcon, textButton } from '../common/elements.ts'
import { RowList } from '../common/rowList.ts'
import { onPanelEvents, startPanelPage } from '../common/start.ts'
import { t } from '../common/texts.ts'
import { errorText, showToast, withErrorToast } from '../common/toast.ts'
import { debounce } from '../common/tools.ts'
import { drawRow, keyOfMatch, rowsOf, type SearchRow, targetsOf } from './rows.ts'

const SEARCH_MS = 250
const SAVE_MS = 600
const MAX_SCOPE = 1000

/**
 * Besides the defaults, this is the list of what is saved and restored: `State` takes its type
 * from it and `restore` its names and type checks. A new option has to be added here first.
 */
const DEFAULTS = {
  query: '',
  replace: '',
  regex: false,
  caseSensitive: false,
  wholeWord: false,
  include: '',
  exclude: '',
  includeIgnored: false,
  replaceOpen: false,
  filtersOpen: false,
}
type State = typeof DEFAULTS
/**
 * The names of the members with the given type. `Named<string>` is `query`, `replace`, `include`
 * or `exclude`, so `#field` can't be called for a switch such as `regex`.
 */
type Named<Kind> = { [Name in keyof State]: State[Name] extends Kind ? Name : never }[keyof State]

/** Restores the saved state. A member of the wrong type gets its default. */
function restore(kept: unknown): State {
  const given = recordOf(kept)
  const state: Record<string, unknown> = { ...DEFAULTS }
  // The loop goes over the defaults, so unknown names in the saved state are dropped. From `{
  // query: 'a', regex: 'yes', extra: 1 }` only the query is taken, and `regex` stays false.
  for (const [name, value] of Object.entries(DEFAULTS))
    if (typeof given[name] === typeof value) state[name] = given[name]
  return state as State
}

/** Searches the project's files for a text, and replaces the matches that the person chose. */
class SearchPage {
  readonly #state: State
  #files: FileMatches[] = []
  /**
   * Blank from the start of a search until the response brings its id. `#whenKnown` keeps early
   * events during that time.
   */
  #searchId = ''
  /** The number of the current search. Responses to earlier searches are ignored. */
  #turn = 0
  #searches = false
  /**
   * True from before the confirmation question until the outcome is known, not just while files
   * are written.
   */
  #replaces = false
  /** True when the person typed during a replacement. The search waits, because it would stop the replacement. */
  #isPostponed = false
  #summary = ''
  #error = ''
  /**
   * Holds paths, and is kept from one search to the next. `#excluded` holds keys from
   * `keyOfMatch`, and is cleared with `#dismissed` by a search that doesn't keep the choice.
   */
  readonly #collapsed = new Set<string>()
  readonly #excluded = new Set<string>()
  /** The paths of the files that the person removed from the list. */
  readonly #dismissed = new Set<string>()

  readonly #query: HTMLInputElement
  readonly #include: HTMLInputElement
  readonly #replaceRow = makeElement('div', { class: 'both' })
  readonly #filters = makeElement('div', { class: 'filters' })
  readonly #progress = makeElement('div', { class: 'progress' })
  readonly #line = makeElement('p', { class: 'summary', role: 'status' })
  readonly #list: RowList<SearchRow>
  /**
   * The functions that bring each foldable part in line with the state. `onScope` runs them after
   * it has opened the filters without a click.
   */
  readonly #folds: (() => void)[] = []

  /**
   * A failed save is ignored, because it costs only the restored form and must not disturb the
   * search.
   */
  readonly #save = debounce(() => {
    panelBridge.call('setState', { state: this.#state }).catch(() => {})
  }, SAVE_MS)
  readonly search = debounce((keepsChoice?: boolean) => void this.#search(keepsChoice), SEARCH_MS)

  constructor(kept: unknown, scope: string | undefined) {
    this.#state = restore(kept)
    // The scope has to be in the state before the fields are created, since `#field` reads its
    // first value from there.
    if (scope !== undefined) this.#takeScope(scope)
    this.#query = this.#field('query', 'search.placeholder')
    this.#include = this.#field('include', 'search.includeLabel', 'search.includePlaceholder')
    this.#query.addEventListener('keydown', (event) => {
      // During text composition with an input method, Enter and Escape belong to that method.
      if (event.isComposing) return
      if (event.key === 'Enter') this.search()
      if (event.key === 'Escape' && this.#query.value !== '') {
        event.preventDefault()
        this.#clear()
      }
    })
    const results = makeElement('div', { class: 'list' })
    this.#list = new RowList(results, (row) =>
      drawRow(row, {
        replaces: this.#state.replaceOpen,
        replaceIn: (file) => void this.#replace([file]),
        dismiss: (file) => {
          // The position is read before the removal, since the path is no longer in the list
          // afterwards. The file's match rows go with it, so the next file moves to the same
          // position: if rows 4 to 7 disappear, the old row 8 becomes row 4.
          const at = this.#list.indexOf(file.path)
          // Later batches of a running search are checked against this set, so the file doesn't
          // come back.
          this.#dismissed.add(file.path)
          this.#files = this.#files.filter((one) => one !== file)
          this.#draw()
          // The focus was on a button of the removed file, so the next file gets it.
          const next = this.#list.rows[at]
          if (next) this.#list.elementOf(next.key)?.focus({ preventScroll: true })
        },
      }),
    )
    this.#listen(results)
    document.body.append(this.#head(), this.#form(), this.#progress, this.#line, results)
  }

  #head(): HTMLElement {
    return makeElement(
      'header',
      { class: 'bar' },
      makeElement('h1', { text: t('search.title') }),
      iconButton('refresh', t('search.refresh'), () => this.search()),
      iconButton('collapse', t('search.collapse'), () => {
        for (const { path } of this.#files) this.#collapsed.add(path)
        this.#draw()
      }),
      iconButton('x', t('search.clear'), () => {
        this.#clear()
        this.#query.focus()
      }),
    )
  }

  #clear(): void {
    this.#query.value = ''
    // Setting `value` from code fires no `input` event, so the state must be changed here as well.
    this.#state.query = ''
    this.search()
  }

  /** Creates a field that starts a search whenever its text changes. */
  #field(name: Named<string>, label: PanelTextKey, placeholder = label): HTMLInputElement {
    const field = makeElement('input', {
      // A filter field has its own frame. The other fields share one with their buttons.
      class: name === 'include' || name === 'exclude' ? 'field' : undefined,
      spellcheck: 'false',
      'aria-label': t(label),
      placeholder: t(placeholder),
      value: this.#state[name],
    })
    // This covers the replacement text too: the replacement shown in a match comes with the
    // results, so a new text needs a new search.
    field.addEventListener('input', () => {
      this.#state[name] = field.value
      this.search()
    })
    return field
  }

  #toggle(name: Named<boolean>, label: PanelTextKey, ...content: readonly (Node | string)[]): HTMLButtonElement {
    // A button with an icon and a text explains itself. One with a single item, such as `Aa`,
    // needs the label as its tooltip and accessible name.
    const isWide = content.length > 1
    const button = makeElement('button', { type: 'button', class: isWide ? 'text-btn' : 'icon-btn' }, ...content)
    if (!isWide) button.title = t(label)
    if (!isWide) button.setAttribute('aria-label', t(label))
    const show = () => button.setAttribute('aria-pressed', String(this.#state[name]))
    button.addEventListener('click', () => {
      this.#state[name] = !this.#state[name]
      show()
      this.search()
    })
    show()
    return button
  }

  /** Makes a button open and close a part of the form. */
  #fold(button: HTMLButtonElement, name: 'replaceOpen' | 'filtersOpen', part: HTMLElement, then: () => void) {
    const show = () => {
      button.setAttribute('aria-expanded', String(this.#state[name]))
      part.hidden = !this.#state[name]
    }
    button.addEventListener('click', () => {
      this.#state[name] = !this.#state[name]
      show()
      then()
    })
    this.#folds.push(show)
    show()
    return button
  }

  #form(): HTMLElement {
    // A function, because an element can have only one place in the document and two buttons need
    // a chevron.
    const chevron = () => makeIcon('chevron', 'chevron')
    const title = t('search.toggleReplace')
    const fold = makeElement(
      'button',
      { type: 'button', class: 'icon-btn fold', title, 'aria-label': title },
      chevron(),
    )
    const filters = makeElement('button', { type: 'button', class: 'text-btn' }, chevron(), t('search.filters'))
    const field = (...content: readonly Node[]) => makeElement('div', { class: 'field' }, ...content)
    const labelled = (label: PanelTextKey, input: HTMLElement) =>
      makeElement('label', { class: 'label' }, t(label), input)
    this.#filters.append(
      labelled('search.includeLabel', this.#include),
      labelled('search.excludeLabel', this.#field('exclude', 'search.excludeLabel', 'search.excludePlaceholder')),
      this.#toggle('includeIgnored', 'search.ignored', makeIcon('eye'), t('search.ignored')),
    )
    // The button must stay the last child of this row, where `#updateReplace` looks for it.
    this.#replaceRow.append(field(this.#field('replace', 'search.replacePlaceholder')), this.#replaceButton())
    // Opening the replacement row changes the query, so it starts a search. Opening the filters
    // changes only the layout, so the state is just saved.
    return makeElement(
      'div',
      { class: 'search-head' },
      this.#fold(fold, 'replaceOpen', this.#replaceRow, () => this.search()),
      field(
        this.#query,
        this.#toggle('caseSensitive', 'search.case', 'Aa'),
        this.#toggle('wholeWord', 'search.word', 'ab'),
        this.#toggle('regex', 'search.regex', '.*'),
      ),
      this.#replaceRow,
      this.#fold(filters, 'filtersOpen', this.#filters, () => this.#save()),
      this.#filters,
    )
  }

  get #runs(): boolean {
    return this.#searches || this.#replaces
  }

  #replaceButton(): HTMLButtonElement {
    const n = targetsOf(this.#files, this.#excluded).reduce((sum, { targets }) => sum + targets.length, 0)
    const label = n > 0 ? t('search.replaceN', { n }) : t('search.replaceAll')
    // `#files` is read at the click. That matters because `#updateReplace` keeps an old button in
    // place while its markup is the same.
    const button = textButton(label, () => void this.#replace(this.#files), 'btn primary')
    button.disabled = n === 0 || this.#runs
    return button
  }

  // Searching

  /** With `keepsChoice`, the matches and files that the person left out of the replacement stay left out. */
  async #search(keepsChoice = false): Promise<void> {
    this.#save()
    // During a replacement the search is only noted. `#replace` starts it when the outcome is
    // known.
    this.#isPostponed = this.#replaces
    if (this.#isPostponed) return
    this.#files = []
    this.#summary = ''
    this.#error = ''
    if (!keepsChoice) {
      this.#excluded.clear()
      this.#dismissed.clear()
    }
    // From here on, events of the previous search don't match. At most they are put into `#early`,
    // and `#hearEarly` throws them away.
    this.#searchId = ''
    // Raised before the empty query is handled, so that clearing the field also makes a pending
    // response outdated.
    const turn = ++this.#turn
    this.#searches = this.#state.query !== ''
    this.#draw()
    if (!this.#searches) {
      // Without a query no new request is sent, so the running search has to be cancelled
      // explicitly.
      panelBridge.call('cancelSearch').catch(() => {})
      return
    }
    try {
      const { searchId } = await panelBridge.call('search', { query: this.#asked() })
      // A newer search may have started during the wait. It owns the fields now, so neither this
      // id nor, below, an error of this search may touch them.
      if (turn !== this.#turn) return
      this.#searchId = searchId
      this.#hearEarly(searchId)
    } catch (error) {
      if (turn !== this.#turn) return
      this.#searches = false
      this.#error = errorText(error)
      this.#draw()
    }
  }

  #asked(): SearchQuery {
    const { query, regex, caseSensitive, wholeWord, include, exclude, includeIgnored, replace, replaceOpen } =
      this.#state
    const options = { regex, caseSensitive, wholeWord, include, exclude, includeIgnored }
    // Null stands for a closed replacement row. An open row with an empty field sends the empty
    // text, which is a real replacement that deletes the matches.
    return { query, ...options, replace: replaceOpen ? replace : null }
  }

  /** The events of a search that came before the response with its id, because their order isn't guaranteed. */
  readonly #early = new Map<string, (() => void)[]>()

  /**
   * Runs the handler at once for the current search. While the id of a started search is still
   * unknown, it stores the handler under the event's id. Otherwise the event is dropped, as it
   * belongs to an earlier search.
   */
  #whenKnown(searchId: string, run: () => void): void {
    if (searchId === this.#searchId) run()
    else if (this.#searches && this.#searchId === '') {
      this.#early.set(searchId, [...(this.#early.get(searchId) ?? []), run])
    }
  }

  #hearEarly(searchId: string): void {
    // Runs the stored events in the order of their arrival. Those stored under other ids are
    // discarded with the map.
    const early = this.#early.get(searchId) ?? []
    this.#early.clear()
    for (const run of early) run()
  }

  onResults(searchId: string, batch: readonly FileMatches[]): void {
    this.#whenKnown(searchId, () => {
      this.#files = [...this.#files, ...batch.filter(({ path }) => !this.#dismissed.has(path))]
      this.#draw()
    })
  }

  onDone(searchId: string, how: { stats?: SearchStats; timedOut?: true; error?: string }): void {
    this.#whenKnown(searchId, () => {
      this.#searches = false
      // An error wins over a timeout, and a timeout over the statistics. Matches that have already
      // arrived stay in the list in each case.
      if (how.error !== undefined) this.#error = how.error
      else if (how.timedOut) this.#summary = t('search.timedOut')
      else if (how.stats) this.#summary = summaryOf(how.stats)
      this.#draw()
    })
  }

  /**
   * Changes only the state, because the constructor calls it before the fields exist. `onScope`
   * updates the visible form itself.
   */
  #takeScope(include: string): void {
    this.#state.include = include.slice(0, MAX_SCOPE)
    this.#state.filtersOpen = true
  }

  onScope(include: string): void {
    this.#takeScope(include)
    this.#include.value = this.#state.include
    for (const show of this.#folds) show()
    this.search()
    this.focus()
  }

  focus(): void {
    this.#query.focus()
  }

  start(): void {
    // Set before the first drawing, because `search` is delayed. Otherwise a restored query would
    // show "no results" until the search starts.
    this.#searches = this.#state.query !== ''
    this.#draw()
    if (this.#searches) this.search()
    this.focus()
  }

  // Drawing

  #draw(): void {
    const { query, replaceOpen } = this.#state
    const isEmpty = this.#files.length === 0
    // "No results" may appear only after a search has ended without files, error or summary. While
    // something runs, the line stays blank unless there is an error or a summary.
    const none = isEmpty && query !== '' && !this.#runs && this.#error === '' && this.#summary === ''
    const line = this.#error || this.#summary || (query === '' ? t('search.hint') : none ? t('search.none') : '')
    // The line is a live region, so it is written only when its text differs. A screen reader
    // might otherwise announce the same text again with every batch.
    if (this.#line.textContent !== line) this.#line.textContent = line
    this.#line.classList.toggle('error', this.#error !== '')
    this.#progress.classList.toggle('on', this.#runs)
    this.#list.show(rowsOf(this.#files, this.#collapsed, this.#excluded, replaceOpen))
    this.#updateReplace()
  }

  #updateReplace(): void {
    const button = this.#replaceButton()
    const old = this.#replaceRow.lastElementChild
    // Replacing the button would take the focus from it, so it is replaced only when its label or
    // its disabled state has changed.
    if (old && old.outerHTML !== button.outerHTML) old.replaceWith(button)
  }

  #listen(results: HTMLElement): void {
    const rowAt = (target: EventTarget | null) => {
      const key = target instanceof Element ? target.closest<HTMLElement>('[data-key]')?.dataset.key : undefined
      // An unknown key gives the index -1, and so undefined instead of a row.
      return key === undefined ? undefined : this.#list.rows[this.#list.indexOf(key)]
    }
    results.addEventListener('click', ({ target }) => {
      const row = rowAt(target)
      if (row) this.#activate(row, target instanceof Element && target.closest('.tick') !== null)
    })
    results.addEventListener('keydown', (event) => {
      const { target, key, altKey, ctrlKey, metaKey } = event
      // Only a focused row handles keys. When the focus is on a button inside it, the target has
      // no `data-key`, and Enter or Space keeps its normal effect on that button.
      if (!(target instanceof HTMLElement) || target.dataset.key === undefined || altKey || ctrlKey || metaKey) return
      const row = rowAt(target)
      const at = row ? this.#list.indexOf(row.key) : -1
      // Any other key gives undefined. Up on the first row gives -1, for which there is no row:
      // the focus stays, but the key still counts as handled.
      const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: this.#list.rows.length - 1 }[key]
      const next = to === undefined ? undefined : this.#list.rows[to]
      if (next) {
        this.#list.reveal(next.key)
        this.#list.elementOf(next.key)?.focus({ preventScroll: true })
      } else if (row && (key === 'Enter' || key === ' ')) this.#activate(row, false)
      else if (to === undefined) return
      // Reached by the four navigation keys, and by Enter and Space on a row. Without it, most of
      // them would also scroll the page.
      event.preventDefault()
    })
  }

  #activate(row: SearchRow, onTick: boolean): void {
    if (row.kind === 'match' && !onTick) {
      const { path, match } = row
      void withErrorToast(() => panelBridge.call('open', { path, line: match.line }))
      return
    }
    // Checked before the drawing, which may replace the element because toggling changes the row's
    // `shows`.
    const hadKeyboard = this.#list.elementOf(row.key)?.contains(document.activeElement) === true
    const set = row.kind === 'match' ? this.#excluded : this.#collapsed
    const key = row.kind === 'match' ? keyOfMatch(row.path, row.match) : row.file.path
    // `delete` returns true when the key was in the set, so this line toggles it.
    if (!set.delete(key)) set.add(key)
    this.#draw()
    if (!hadKeyboard) return
    // The element is looked up again, since the old one may be gone. The focus returns to the tick
    // box if that was used, otherwise to the row.
    setTimeout(() => {
      const element = this.#list.elementOf(row.key)
      ;(onTick ? element?.querySelector<HTMLElement>('.tick') : element)?.focus({ preventScroll: true })
    })
  }

  // Replacing

  async #replace(chosen: readonly FileMatches[]): Promise<void> {
    // The targets, the text and the query are all fixed before the question, so the replacement
    // does what the question says even if the form changes meanwhile.
    const files = targetsOf(chosen, this.#excluded)
    if (files.length === 0 || this.#replaces) return
    const { replace } = this.#state
    const n = files.reduce((sum, { targets }) => sum + targets.length, 0)
    const texts = {
      title: t('search.confirmTitle'),
      text: t('search.confirm', {
        replacements: t('count.replacements', { n }),
        text: replace,
        files: t('count.files', { n: files.length }),
      }),
      ok: t('search.replaceButton'),
    }
    const query = { ...this.#asked(), replace }
    // Set before the question opens, so a second replacement can't start and typing only postpones
    // a search.
    this.#replaces = true
    this.#draw()
    const outcome = await withErrorToast(() => actConfirmed('replace', { query, files }, texts))
    this.#replaces = false
    this.#draw()
    // After a failure the list is searched again, and the choice is kept unless the person has
    // typed in the meantime. A cancelled replacement has changed nothing, so it needs a search
    // only if one was postponed.
    if (outcome === undefined || outcome === CANCELLED) {
      // A failed replacement may have changed some of the files.
      if (outcome === undefined) this.search(!this.#isPostponed)
      else if (this.#isPostponed) this.search()
      return
    }
    const { replaced, files: written, skipped } = outcome
    const done = t('search.done', {
      replacements: t('count.replacements', { n: replaced }),
      files: t('count.files', { n: written }),
    })
    showToast(skipped.length > 0 ? `${done} ${t('search.skipped', { n: skipped.length })}` : done)
    // The listed positions are outdated after the replacement. This search also makes up for a
    // postponed one.
    this.search()
  }
}

function summaryOf({ matches, files, limitHit }: SearchStats): string {
  // Without a summary, `#draw` shows its "no results" text instead.
  if (matches === 0) return ''
  const found = { results: t('count.results', { n: matches }), files: t('count.files', { n: files }) }
  return t(limitHit ? 'search.summaryLimit' : 'search.summary', found)
}

void startPanelPage('search', ({ state, scope }) => {
  const page = new SearchPage(state, scope)
  onPanelEvents({
    scope: ({ include }) => page.onScope(include),
    'search-results': ({ searchId, batch }) => page.onResults(searchId, batch),
    'search-done': ({ searchId, ...how }) => page.onDone(searchId, how),
  })
  window.addEventListener('focus', () => {
    // An open question keeps the focus.
    if (!document.querySelector('.dialog')) page.focus()
  })
  // Comes last, so that the event handlers are registered before the first search is requested.
  page.start()
})
