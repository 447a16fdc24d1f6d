import { safeFilename, uniqueName } from '../../shared/documents/files.ts'
import { isCodePath, MAX_URL_LENGTH, originOf } from '../../shared/site/urls.ts'

/** Conversations that the Code page hands over as files: the person says where each goes, but is not asked in floods. */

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
  /** The address of the page that started it. */
  readonly page: string
  readonly filename: string
}

/** The export that a download is: a file that the Code page made itself. */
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

/** Where an export belongs that the person gave that path: it keeps its extension, and replaces no other file. */
export function codeExportPath(chosen: string, type: CodeExportType, exists: (path: string) => boolean): string {
  if (chosen.toLowerCase().endsWith(`.${type}`)) return chosen
  const start = Math.max(chosen.lastIndexOf('/'), chosen.lastIndexOf('\\')) + 1
  const folder = chosen.slice(0, start)
  return folder + uniqueName(`${chosen.slice(start)}.${type}`, (name) => exists(folder + name))
}

/** When the next dialog for an export may open. */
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
