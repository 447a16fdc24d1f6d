import { safeFilename, uniqueName } from '../../shared/documents/files.ts'
import { isCodePath, MAX_URL_LENGTH, originOf } from '../../shared/site/urls.ts'

/**
 * Rules for conversations that the Code page exports as files. The person chooses where each file is saved, and a limit
 * on the number of dialogs protects them from a flood.
 */

export type CodeExportType = 'md' | 'json'

interface CodeExport {
  readonly type: CodeExportType
  readonly name: string
}

export const CODE_EXPORT_FILTERS: Readonly<Record<CodeExportType, { name: string; extensions: string[] }>> = {
  md: { name: 'Markdown', extensions: ['md'] },
  json: { name: 'JSON', extensions: ['json'] },
}

const CODE_EXPORT_DIALOG_GAP_MS = 2000
const CODE_EXPORT_DIALOGS_PER_MINUTE = 3
const MINUTE_MS = 60_000

interface Download {
  readonly url: string
  /** The address of the page that started the download. */
  readonly page: string
  readonly filename: string
}

/** Returns the export that a download contains, or undefined if the Code page did not create the file itself. */
export function codeExportDownload(
  { url, page, filename }: Download,
  allowedOrigins: readonly string[],
): CodeExport | undefined {
  if (url.length > MAX_URL_LENGTH || !url.startsWith('blob:')) return undefined
  const origin = originOf(url.slice('blob:'.length))
  if (origin === undefined || origin !== originOf(page) || !isCodePath(page, allowedOrigins)) return undefined
  const name = safeFilename(filename, '')
  const type = /\.(md|json)$/i.exec(name)?.[1]?.toLowerCase() as CodeExportType | undefined
  return type && { type, name }
}

/** Returns the path for an export: the chosen path with its extension added, without overwriting another file. */
export function codeExportPath(chosen: string, type: CodeExportType, exists: (path: string) => boolean): string {
  if (chosen.toLowerCase().endsWith(`.${type}`)) return chosen
  const start = Math.max(chosen.lastIndexOf('/'), chosen.lastIndexOf('\\')) + 1
  const folder = chosen.slice(0, start)
  return folder + uniqueName(`${chosen.slice(start)}.${type}`, (name) => exists(folder + name))
}

/** Limits how often a save dialog for an export may open. */
export class CodeExportDialogs {
  #isOpen = false
  #closedAt = Number.NEGATIVE_INFINITY
  #openedAt: number[] = []

  allow(now: number): boolean {
    if (this.#isOpen || now - this.#closedAt < CODE_EXPORT_DIALOG_GAP_MS) return false
    this.#openedAt = this.#openedAt.filter((at) => now - at < MINUTE_MS)
    return this.#openedAt.length < CODE_EXPORT_DIALOGS_PER_MINUTE
  }

  opening(now: number): void {
    this.#isOpen = true
    this.#openedAt.push(now)
  }

  closed(now: number): void {
    if (!this.#isOpen) return
    this.#isOpen = false
    this.#closedAt = now
  }
}
