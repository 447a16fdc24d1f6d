import { program as any } from 'worker:monaco-editor/editor/editor.worker'
import { program as css } from 'worker:monaco-editor/languages/features/css/css.worker'
import { program as html } from 'worker:monaco-editor/languages/features/html/html.worker'
import { program as json } from 'worker:monaco-editor/languages/features/json/json.worker'

const PROGRAMS: Readonly<Record<string, string>> = {
  json,
  css,
  scss: css,
  less: css,
  html,
  handlebars: html,
  razor: html,
}

const addresses = new Map<string, string>()

/** Starts a worker of the editor component from memory, because the page can't load one from a URL. */
export function workerFor(label: string): Worker {
  const program = PROGRAMS[label] ?? any
  let address = addresses.get(program)
  if (!address) {
    address = URL.createObjectURL(new Blob([program], { type: 'text/javascript' }))
    addresses.set(program, address)
  }
  return new Worker(address, { name: label })
}
