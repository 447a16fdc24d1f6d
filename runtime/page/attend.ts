import type { FromPage } from './bridge.ts'

/** The details of the place where the person opened a context menu. */
export interface MenuPlace {
  x: number
  y: number
  linkURL: string
  linkText: string
  srcURL: string
  mediaType: 'none' | 'image' | 'audio' | 'video' | 'canvas'
  isEditable: boolean
  selectionText: string
  titleText: string
  altText: string
  formControlType: string
  editFlags: Record<string, boolean>
}

/**
 * Runs in the isolated world of every frame. Reports the title, the pointer's shape and the place of a context menu.
 * Returns a function that shows or hides the caret. It runs as text, so it can use nothing from outside.
 */
export function attendFrame(tell: (message: FromPage) => void): (focused: boolean) => void {
  const isMainFrame = window.top === window

  // Native lists are missing in the page's pictures, so the page draws them. In a layer, the page's own rules override
  // this.
  const lists = new CSSStyleSheet()
  lists.replaceSync('@layer { select:not([multiple], [size]), ::picker(select) { appearance: base-select } }')
  // Each blink of a caret would send a new picture of the whole page. So only the focused page shows one, without
  // blinking.
  const caret = new CSSStyleSheet()
  const setFocused = (focused: boolean) => {
    const shows = focused ? 'caret-animation: manual' : 'caret-color: transparent !important'
    caret.replaceSync(`@layer { :root, input, textarea, [contenteditable] { ${shows} } }`)
  }
  setFocused(false)
  document.adoptedStyleSheets.push(lists, caret)

  function deepest(root: Document | ShadowRoot, x: number, y: number): Element | null {
    const element = root.elementFromPoint(x, y)
    return element?.shadowRoot && element.shadowRoot !== root ? deepest(element.shadowRoot, x, y) : element
  }

  const editable = (element: Element): boolean =>
    (element instanceof HTMLElement && element.isContentEditable) ||
    (element.matches('textarea, input:not([type=button],[type=submit],[type=checkbox],[type=radio],[type=range])') &&
      !element.matches(':disabled, :read-only'))

  /** Returns the pointer's shape over an element. The computed style keeps `auto`, so it is resolved here. */
  function cursorAt(element: Element): string {
    const { cursor } = getComputedStyle(element)
    if (cursor !== 'auto') return cursor
    if (element.closest('a[href]')) return 'pointer'
    return editable(element) || element.childNodes.length !== element.children.length ? 'text' : 'default'
  }

  let cursor = ''
  addEventListener(
    'mousemove',
    ({ target }) => {
      if (!(target instanceof Element) || target instanceof HTMLIFrameElement) return
      const now = cursorAt(target)
      if (now === cursor) return
      cursor = now
      tell({ kind: 'cursor', cursor })
    },
    { capture: true, passive: true },
  )
  // Another frame or page may set its own pointer in the meantime, so the next one is always reported.
  document.addEventListener('mouseleave', () => {
    cursor = ''
  })

  function place(element: Element, x: number, y: number): MenuPlace {
    const link = element.closest('a[href]')
    const selectionText = getSelection()?.toString() ?? ''
    const isEditable = editable(element)
    const field = element as Partial<HTMLInputElement>
    const media =
      element instanceof HTMLImageElement
        ? 'image'
        : element instanceof HTMLVideoElement
          ? 'video'
          : element instanceof HTMLAudioElement
            ? 'audio'
            : element instanceof HTMLCanvasElement
              ? 'canvas'
              : 'none'
    const selects = selectionText !== '' || field.selectionStart !== field.selectionEnd
    return {
      x,
      y,
      linkURL: link instanceof HTMLAnchorElement ? link.href : '',
      linkText: link?.textContent?.trim() ?? '',
      srcURL: media === 'none' || media === 'canvas' ? '' : ((element as HTMLImageElement).currentSrc ?? ''),
      mediaType: media,
      isEditable,
      selectionText,
      titleText: element.closest('[title]')?.getAttribute('title') ?? '',
      altText: element.getAttribute('alt') ?? '',
      formControlType:
        element instanceof HTMLInputElement
          ? `input-${element.type}`
          : element instanceof HTMLTextAreaElement
            ? 'text-area'
            : 'none',
      editFlags: {
        canUndo: isEditable,
        canRedo: isEditable,
        canCut: isEditable && selects,
        canCopy: selects,
        canPaste: isEditable,
        canDelete: isEditable && selects,
        canSelectAll: true,
        canEditRichly: element instanceof HTMLElement && element.isContentEditable,
      },
    }
  }

  // This listener must run last, because a page that shows its own menu prevents the event.
  addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented) return
    event.preventDefault()
    const element = deepest(document, event.clientX, event.clientY) ?? document.documentElement
    tell({ kind: 'menu', place: place(element, event.clientX, event.clientY) })
  })

  /** Prevents the browser from opening a dropped file that no listener has accepted. Must run as the last listener. */
  function keepFiles(event: DragEvent): void {
    const { dataTransfer, defaultPrevented } = event
    if (defaultPrevented || !dataTransfer?.types.includes('Files')) return
    event.preventDefault()
    dataTransfer.dropEffect = 'none'
  }
  addEventListener('dragover', () => addEventListener('dragover', keepFiles, { once: true }), { capture: true })

  if (!isMainFrame) return setFocused
  let title = ''
  function watchTitle(): void {
    if (document.title === title) return
    title = document.title
    tell({ kind: 'title', title })
  }
  document.addEventListener('DOMContentLoaded', () => {
    watchTitle()
    const parts = { childList: true, subtree: true, characterData: true }
    if (document.head) new MutationObserver(watchTitle).observe(document.head, parts)
  })
  return setFocused
}
