/** What a test looks for in a page: visible words, or a role and a name. */
export type Target = string | { role: string; name?: string }

/** A visible element. All places are in the page's own pixels. */
export interface Seen {
  /** The element's text, or its name if it has no text. */
  text: string
  role: string
  /** The value of a field, and whether a checkbox is checked. */
  value: string
  checked: boolean
  enabled: boolean
  focused: boolean
  /** The middle of the element. */
  x: number
  y: number
  /** True when the middle is inside the page's window and no other element covers it. */
  free: boolean
  /** Where to turn the wheel, and how far, to scroll the element into view. */
  wheel: { x: number; y: number; distance: number }
  pageWidth: number
}

/**
 * Finds the visible elements that match `target`. While an element matches `notYet`, the page accepts no presses and
 * all results are disabled. It runs as text in the page, so it can use nothing from outside.
 */
export function look(target: Target, notYet = ''): Seen[] {
  const ROLES: Record<string, string> = {
    A: 'link',
    BUTTON: 'button',
    DIALOG: 'dialog',
    IMG: 'img',
    LI: 'listitem',
    NAV: 'navigation',
    OPTION: 'option',
    SELECT: 'combobox',
    SUMMARY: 'button',
    TEXTAREA: 'textbox',
  }
  const INPUTS: Record<string, string> = { checkbox: 'checkbox', radio: 'radio', range: 'slider', search: 'searchbox' }
  // French texts contain several kinds of spaces.
  const plain = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()

  function roleOf(element: Element): string {
    const given = element.getAttribute('role')
    if (given) return given
    if (/^H[1-6]$/.test(element.tagName)) return 'heading'
    if (!(element instanceof HTMLInputElement)) return ROLES[element.tagName] ?? ''
    return /^(button|submit|reset)$/.test(element.type) ? 'button' : (INPUTS[element.type] ?? 'textbox')
  }

  function nameOf(element: Element): string {
    const labelled = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
    const labels = labelled.map((id) => element.ownerDocument.getElementById(id)?.textContent)
    const field = element as Partial<HTMLInputElement>
    const own = [...(field.labels ?? [])].map((label) => label.textContent)
    const candidates = [labels.join(' '), element.getAttribute('aria-label'), own.join(' '), field.alt]
    const texts = [...candidates, element.textContent, field.placeholder, element.getAttribute('title')]
    return texts.map(plain).find((text) => text !== '') ?? ''
  }

  function* elements(root: Document | ShadowRoot | Element): Generator<Element> {
    for (const element of root.querySelectorAll('*')) {
      yield element
      if (element.shadowRoot) yield* elements(element.shadowRoot)
      const inner = element instanceof HTMLIFrameElement && element.contentDocument
      if (inner) yield* elements(inner)
    }
  }

  function matches(element: Element): boolean {
    if (typeof target !== 'string') {
      return roleOf(element) === target.role && nameOf(element).includes(plain(target.name))
    }
    const wanted = plain(target)
    if (roleOf(element) && nameOf(element).includes(wanted)) {
      return ![...element.querySelectorAll('*')].some((inner) => roleOf(inner) && nameOf(inner).includes(wanted))
    }
    const holds = (one: Element) => !/^(SCRIPT|STYLE)$/.test(one.tagName) && plain(one.textContent).includes(wanted)
    return holds(element) && ![...element.children].some(holds) && !element.closest('script, style')
  }

  /** Returns the element's box in the whole page, also for an element inside frames. */
  function boxOf(element: Element): DOMRect {
    const box = element.getBoundingClientRect()
    const frame = element.ownerDocument.defaultView?.frameElement
    if (!frame) return box
    const outer = boxOf(frame)
    return new DOMRect(box.x + outer.x + frame.clientLeft, box.y + outer.y + frame.clientTop, box.width, box.height)
  }

  function isFree(element: Element): boolean {
    const box = element.getBoundingClientRect()
    const root = element.getRootNode() as Document | ShadowRoot
    const hit = root.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2)
    if (!hit || !(element.contains(hit) || hit.contains(element) || hit.closest('label')?.contains(element)))
      return false
    const frame = element.ownerDocument.defaultView?.frameElement
    return !frame || isFree(frame)
  }

  /** Finds the scrollable area around the element, and a visible place in it for the wheel. */
  function wheelFor(element: Element): Seen['wheel'] {
    const row = element.parentElement
    if (row && row.scrollWidth > row.clientWidth && /auto|scroll/.test(getComputedStyle(row).overflowX)) {
      const [inner, outer] = [boxOf(element), boxOf(row)]
      const [x, y] = [outer.x + outer.width / 2, outer.y + outer.height / 2]
      const distance = Math.round(inner.x + inner.width / 2 - x)
      if (Math.abs(distance) > outer.width / 2 && y > 0 && y < innerHeight) return { x, y, distance }
    }
    const view = element.ownerDocument.documentElement
    let around = element.parentElement
    while (
      around &&
      !(around.scrollHeight > around.clientHeight && /auto|scroll/.test(getComputedStyle(around).overflowY))
    ) {
      around = around.parentElement
    }
    const outer = around ? boxOf(around) : new DOMRect(0, 0, view.clientWidth, view.clientHeight)
    const top = Math.max(0, outer.top)
    const bottom = Math.min(innerHeight, outer.bottom)
    const box = boxOf(element)
    const distance = Math.round(box.top + box.height / 2 - (top + bottom) / 2)
    return { x: outer.x + outer.width / 2, y: (top + bottom) / 2, distance }
  }

  const takesPresses = !notYet || !document.querySelector(notYet)
  const seen: Seen[] = []
  for (const element of elements(document)) {
    if (!matches(element)) continue
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
    const box = boxOf(element)
    if (box.width === 0 || box.height === 0) continue
    const field = element as Partial<HTMLInputElement>
    seen.push({
      text: plain(element.textContent) || nameOf(element),
      role: roleOf(element),
      value: field.value ?? '',
      checked: field.checked ?? element.getAttribute('aria-checked') === 'true',
      enabled: takesPresses && !element.matches(':disabled, [aria-disabled=true]'),
      focused: element.matches(':focus'),
      x: box.x + box.width / 2,
      y: box.y + box.height / 2,
      free: isFree(element),
      wheel: wheelFor(element),
      pageWidth: innerWidth,
    })
  }
  // An exact match comes first, because a test that looks for "Code" does not mean "Code of conduct".
  const wanted = plain(typeof target === 'string' ? target : target.name)
  return seen.sort((one, other) => Number(other.text === wanted) - Number(one.text === wanted))
}
