import { imageType } from '../../shared/documents/kinds.ts'
import { fillText } from '../../shared/texts/language.ts'
import type { DocState } from '../../shared/windows/localPage.ts'
import { applyColors, byId, setText, shellApi } from '../common/page.ts'
import { drawBlocks } from './blocks.ts'
import type { DocModel, DocSheet } from './model.ts'
import { readDocument } from './readDocument.ts'
import { drawSheet, loadGridFont } from './sheet.ts'
import { drawText } from './text.ts'

/** Shows a document for reading. All texts are inserted as text, so nothing in it becomes part of the page. */

const shell = shellApi()
const root = document.documentElement
const name = byId('name', HTMLElement)
const kind = byId('kind', HTMLElement)
const icon = byId('icon', SVGElement)
const reveal = byId('reveal', HTMLButtonElement)
const close = byId('close', HTMLButtonElement)
const tabs = byId('tabs', HTMLElement)
const content = byId('content', HTMLElement)

function note(text: string, isError = false): HTMLElement {
  const element = document.createElement('p')
  element.className = isError ? 'note error' : 'note'
  element.textContent = text
  return element
}

function drawImage({ name, labels }: DocState, bytes: Uint8Array): void {
  const type = imageType(name)
  if (!type) {
    content.append(note(labels.unreadable, true))
    return
  }
  const image = document.createElement('img')
  image.alt = name
  // The pattern behind transparent parts appears only when the picture can be shown.
  image.addEventListener('load', () => image.classList.add('shown'))
  content.append(image)
  // A picture may have 50 million bytes, too many to be the arguments of one call.
  const reader = new FileReader()
  reader.addEventListener('load', () => {
    image.src = String(reader.result)
  })
  reader.readAsDataURL(new Blob([new Uint8Array(bytes)], { type }))
}

function drawModel(model: DocModel, { labels }: DocState): void {
  if (model.truncated) content.append(note(labels.partial))
  if (model.kind === 'blocks' && model.hasMore) content.append(note(labels.textOnly))
  if (model.kind === 'text' && model.text.trim() !== '') content.append(drawText(model.text))
  if (model.kind === 'blocks' && model.blocks.length > 0) content.append(drawBlocks(model.blocks))
  if (model.kind === 'sheets' && model.sheets.some(({ rows }) => rows.length > 0)) drawSheets(model.sheets, labels)
  // A document is not empty when a note says that something was left out.
  if (content.childElementCount === 0) content.append(note(labels.empty))
}

function drawSheets(sheets: readonly DocSheet[], labels: DocState['labels']): void {
  const place = document.createElement('div')
  content.append(place)
  const show = (chosen: number) => {
    for (const [index, tab] of [...tabs.children].entries()) {
      tab.ariaSelected = String(index === chosen)
      if (tab instanceof HTMLElement) tab.tabIndex = index === chosen ? 0 : -1
    }
    const { rows = [], truncated = false } = sheets[chosen] ?? {}
    place.replaceChildren()
    if (rows.length > 0) place.append(drawSheet(rows))
    else if (!truncated) place.append(note(labels.empty))
    content.scrollTo(0, 0)
  }
  if (sheets.length > 1) {
    tabs.replaceChildren(
      ...sheets.map((sheet, index) => {
        const tab = document.createElement('button')
        tab.type = 'button'
        tab.className = 'tab'
        tab.role = 'tab'
        tab.textContent = sheet.name || fillText(labels.sheet, { n: index + 1 })
        tab.addEventListener('click', () => show(index))
        return tab
      }),
    )
    tabs.hidden = false
  }
  show(0)
}

function drawContent(state: DocState): void {
  const { bytes, docKind, failed, labels, mode } = state
  content.replaceChildren()
  content.dataset.kind = docKind
  tabs.replaceChildren()
  tabs.hidden = true
  content.hidden = mode === 'bar' || (!bytes && !failed)
  if (content.hidden) return
  requestAnimationFrame(() => content.focus({ preventScroll: true }))
  if (bytes && docKind === 'image') {
    drawImage(state, bytes)
    return
  }
  let model: DocModel | undefined
  try {
    if (bytes) model = readDocument(docKind, bytes, [labels.boolFalse, labels.boolTrue])
  } catch {}
  if (model) drawModel(model, state)
  else content.append(note(labels.unreadable, true))
}

function draw(state: DocState): void {
  const { colors, docKind, labels, lang } = state
  applyColors(colors)
  root.lang = lang
  document.title = state.name
  setText(name, state.name)
  name.title = state.name
  setText(kind, `${labels[`kind.${docKind}`]} · ${labels.readOnly}`)
  icon.dataset.kind = docKind
  setText(reveal, labels.reveal)
  setText(close, labels.close)
  drawContent(state)
  root.dataset.ready = ''
}

// Scripts can create events too, so only trusted events count.
reveal.addEventListener('click', ({ isTrusted }) => {
  if (isTrusted) shell?.docAction('reveal')
})
close.addEventListener('click', ({ isTrusted }) => {
  if (isTrusted) shell?.docAction('close')
})
addEventListener('keydown', (event) => {
  if (event.key !== 'Escape' || !event.isTrusted) return
  event.preventDefault()
  if (!event.repeat) shell?.docAction('close')
})

/** Moves from one sheet to the next with the left and right arrow keys. */
tabs.addEventListener('keydown', ({ key, target }) => {
  if (!(target instanceof HTMLElement)) return
  const next = { ArrowRight: target.nextElementSibling, ArrowLeft: target.previousElementSibling }[key]
  if (!(next instanceof HTMLElement)) return
  next.click()
  next.focus()
})

/** Scrolls the tabs sideways with the wheel, because most mice have no other way to do it. */
tabs.addEventListener(
  'wheel',
  ({ deltaY }) => {
    tabs.scrollLeft += deltaY
  },
  { passive: true },
)

const font = loadGridFont()
shell?.onState((state) => {
  if (state.kind === 'doc') font.then(() => draw(state))
  // Only the colours change, so that the person's place in the document is kept.
  if (state.kind === 'docColors') font.then(() => applyColors(state.colors))
})
shell?.ready()
