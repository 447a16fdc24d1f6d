import type { DocBlock, Rows } from './model.ts'

const INDENT_PX = 18

function make(tag: string, text: string): HTMLElement {
  const element = document.createElement(tag)
  element.textContent = text
  return element
}

/** Draws a table in a box that scrolls sideways when the page is too narrow. */
function drawTable(rows: Rows): HTMLElement {
  const table = document.createElement('table')
  for (const [index, cells] of rows.entries()) {
    const row = document.createElement('tr')
    row.append(...cells.map((text) => make(index === 0 ? 'th' : 'td', text)))
    table.append(row)
  }
  const box = document.createElement('div')
  box.className = 'wide'
  box.append(table)
  return box
}

/** Draws a text document as one page. All texts are inserted as text. */
export function drawBlocks(blocks: readonly DocBlock[]): HTMLElement {
  const page = document.createElement('article')
  let list: HTMLElement | undefined
  for (const block of blocks) {
    if (block.type === 'item') {
      if (!list) {
        list = document.createElement('ul')
        page.append(list)
      }
      const item = make('li', block.text)
      item.style.marginInlineStart = `${block.level * INDENT_PX}px`
      list.append(item)
      continue
    }
    list = undefined
    if (block.type === 'table') page.append(drawTable(block.rows))
    // The file's name is the first heading of the page, so the document's headings begin one level lower.
    else page.append(make(block.type === 'heading' ? `h${block.level + 1}` : 'p', block.text))
  }
  return page
}
