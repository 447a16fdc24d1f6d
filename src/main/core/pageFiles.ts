import { readFile } from 'node:fs/promises'

import { type ContentTypes, resolveShellFile } from '../../shared/core/shellFiles.ts'

interface PageFiles {
  readonly scheme: string
  readonly host?: string
  readonly folder: string
  readonly types: ContentTypes
  readonly policy: string
  readonly headers?: Readonly<Record<string, string>>
}

const notFound = () => new Response('Not found', { status: 404, headers: { 'Content-Type': 'text/plain' } })

/** Answers a page's request with a file of the application. Every failure gets the same response: not found. */
export async function answerWithFile(request: Request, pages: PageFiles): Promise<Response> {
  const found = resolveShellFile(request.url, pages.folder, pages.scheme, pages.types, pages.host)
  if (!found || request.method !== 'GET') return notFound()
  try {
    return new Response(await readFile(found.file), {
      headers: {
        'Content-Type': found.type,
        'Content-Security-Policy': pages.policy,
        'X-Content-Type-Options': 'nosniff',
        'Cache-Control': 'no-store',
        ...pages.headers,
      },
    })
  } catch {
    return notFound()
  }
}
