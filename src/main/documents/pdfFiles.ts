import { randomBytes } from 'node:crypto'

import { DOC_SCHEME } from '../../shared/core/shellFiles.ts'

const ADDRESS = new RegExp(`^${DOC_SCHEME}://view/([0-9a-f]{32})/`)
/** Beside the file itself the browser's own viewer loads its page, its scripts and its icons. */
const VIEWER = new RegExp(`^(?:${DOC_SCHEME}|chrome-extension|chrome|devtools|blob|data):`, 'i')

/** Whether the view of a PDF may send this request. Without the viewer's own addresses it would stay dark. */
export function mayViewerLoad(url: string): boolean {
  return VIEWER.test(url)
}

/** The PDF files that are shown now, each at an address that nobody can guess. */
export class PdfFiles {
  readonly #files = new Map<string, Uint8Array>()

  add(name: string, bytes: Uint8Array): { readonly address: string; forget(): void } {
    const token = randomBytes(16).toString('hex')
    this.#files.set(token, bytes)
    return {
      // The viewer takes its title from the end of the address.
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
