import { randomBytes } from 'node:crypto'

import { DOC_SCHEME } from '../../shared/core/shellFiles.ts'

const ADDRESS = new RegExp(`^${DOC_SCHEME}://view/([0-9a-f]{32})/`)
/** Besides the file itself, Chromium's PDF viewer loads its own page, scripts and icons. */
const VIEWER = new RegExp(`^(?:${DOC_SCHEME}|chrome-extension|chrome|devtools|blob|data):`, 'i')

/** Whether the view of a PDF may send this request. Without the viewer's own files, the view would stay empty. */
export function mayViewerLoad(url: string): boolean {
  return VIEWER.test(url)
}

/** The PDF files that are currently shown, each at an address that can't be guessed. */
export class PdfFiles {
  readonly #files = new Map<string, Uint8Array>()

  add(name: string, bytes: Uint8Array): { readonly address: string; forget(): void } {
    const token = randomBytes(16).toString('hex')
    this.#files.set(token, bytes)
    return {
      // The viewer shows the end of the address as its title.
      address: `${DOC_SCHEME}://view/${token}/${encodeURIComponent(name.toWellFormed())}`,
      forget: () => {
        this.#files.delete(token)
      },
    }
  }

  answer({ url, method }: Pick<Request, 'url' | 'method'>): Response {
    const bytes = this.#files.get(ADDRESS.exec(url)?.[1] ?? '')
    if (!bytes || method !== 'GET') return new Response('Not found', { status: 404 })
    return new Response(new Uint8Array(bytes), {
      headers: {
        'Content-Type': 'application/pdf',
        'X-Content-Type-Options': 'nosniff',
        'Cache-Control': 'no-store',
      },
    })
  }
}
