import { readMembers } from '../../shared/core/payload.ts'
import { DOC_LABELS, type DocLabel } from '../../shared/documents/labels.ts'
import type { Rect } from '../../shared/site/desktop.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { DocState } from '../../shared/windows/localPage.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import type { Gestures } from '../core/gestures.ts'
import { log } from '../core/log.ts'
import { type DocFile, type DocRefusal, type FolderDisk, readDocFile } from './docFile.ts'
import type { PdfFiles } from './pdfFiles.ts'

const MAX_OPEN = 8
const WITHOUT_PARENT = { width: 1100, height: 900 }

export interface DocWindowContent {
  /** The id of the site's page that opened the document. */
  readonly owner: number
  readonly title: string
  readonly bounds: DocBounds
  readonly state: DocState
  /** The address of a PDF. Chromium's PDF viewer shows it below the bar. */
  readonly pdf: string | undefined
  onClosed(): void
}

interface DocWindow {
  /** Whether this is the id of the page with the bar. */
  isPage(id: number): boolean
  paint(colors: Palette): void
  close(): void
}

export interface DocPreviewsDeps {
  readonly lang: Lang
  colors(): Palette
  /** Returns the bounds of the main window with that page, or undefined if it is closed. */
  boundsOf(owner: number): Rect | undefined
  openWindow(content: DocWindowContent): DocWindow
  readonly pdfs: PdfFiles
  readonly disk: FolderDisk
  /** `take` returns true once after the person clicked in the bar of a preview. */
  readonly gestures: Pick<Gestures, 'take'>
  showItemInFolder(path: string): void
}

type DocBounds = { readonly width: number; readonly height: number; readonly x?: number; readonly y?: number }

/** Returns bounds that are a little smaller than the parent window, and centred in it. */
export function previewBounds(parent: Rect | undefined): DocBounds {
  const around = parent ?? WITHOUT_PARENT
  const width = Math.min(1040, Math.max(560, Math.round(around.width * 0.8)))
  const height = Math.min(860, Math.max(420, Math.round(around.height * 0.86)))
  if (!parent) return { width, height }
  const x = Math.round(parent.x + (parent.width - width) / 2)
  const y = Math.round(parent.y + (parent.height - height) / 2)
  return { width, height, x, y }
}

interface Preview {
  readonly abs: string
  readonly window: DocWindow
}

/** Shows documents of the person's projects in windows of their own. They can't run scripts, load or open anything. */
export class DocPreviews {
  readonly #deps: DocPreviewsDeps
  /** The open previews, oldest first. */
  readonly #open = new Set<Preview>()

  constructor(deps: DocPreviewsDeps) {
    this.#deps = deps
  }

  /** Reads a file of a project's folder, or returns why it can't be shown. */
  read(folder: string, path: unknown): Promise<{ readonly ok: true; readonly file: DocFile } | DocRefusal> {
    return readDocFile(folder, path, this.#deps.disk)
  }

  open(owner: number, { abs, name, kind, bytes }: DocFile): void {
    const { lang, colors, boundsOf, openWindow, pdfs } = this.#deps
    for (const preview of this.#open) if (preview.abs === abs) this.#close(preview)
    for (const oldest of [...this.#open].slice(0, 1 - MAX_OPEN)) this.#close(oldest)

    const isPdf = kind === 'pdf'
    const pdf = isPdf ? pdfs.add(name, bytes) : undefined
    const content: DocWindowContent = {
      owner,
      title: t(lang, 'doc.windowTitle', { name }),
      bounds: previewBounds(boundsOf(owner)),
      pdf: pdf?.address,
      state: {
        kind: 'doc',
        lang,
        colors: colors(),
        name,
        docKind: kind,
        mode: isPdf ? 'bar' : 'full',
        ...(!isPdf && { bytes }),
        labels: this.#labels(),
      },
      onClosed: () => {
        this.#open.delete(preview)
        pdf?.forget()
      },
    }
    const preview: Preview = { abs, window: openWindow(content) }
    this.#open.add(preview)
    log.info('aperçu d’un document', kind, Math.round(bytes.length / 1024), 'Kio')
  }

  applyTheme(): void {
    for (const { window } of this.#open) window.paint(this.#deps.colors())
  }

  /** Closes a preview. It is removed from the list at once, because its window takes a moment to close. */
  #close(preview: Preview): void {
    this.#open.delete(preview)
    preview.window.close()
  }

  #labels(): DocState['labels'] {
    const texts = DOC_LABELS.map((label) => [label, t(this.#deps.lang, `doc.${label}`)])
    return Object.fromEntries(texts) as Record<DocLabel, string>
  }

  /** Handles a button in the bar of a preview. */
  action(sender: number, payload: unknown): void {
    const { gestures, showItemInFolder } = this.#deps
    const preview = [...this.#open].find(({ window }) => window.isPage(sender))
    const action = readMembers(payload)?.action
    if (!preview) return
    if (action === 'close') this.#close(preview)
    if (action !== 'reveal') return
    if (gestures.take(sender, 'doc-reveal')) showItemInFolder(preview.abs)
    else log.warn('aperçu : « Afficher dans le dossier » sans geste, refusé')
  }
}
