import { randomBytes } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { resolveSite } from '../../src/shared/site/site.ts'
import { store } from './store.ts'

const DONE_PAGE = `<!doctype html><html lang="fr"><meta charset="utf-8"><title>Kivo CLI</title>
<p>Kivo CLI est relié à votre compte. Vous pouvez fermer cette fenêtre.</p></html>`

/**
 * Prints the address of the site's sign-in page, and waits until that page redirects to this computer. The redirect has
 * the `state` from the address, and an `error` if the person refused. With `inPieces`, the address is printed in
 * several parts.
 */
export async function login(inPieces: boolean): Promise<void> {
  const state = randomBytes(12).toString('hex')
  const server = createServer((request, response) => {
    const url = new URL(request.url ?? '/', 'http://127.0.0.1')
    if (url.pathname !== '/callback' || url.searchParams.get('state') !== state) {
      response.writeHead(404).end()
      return
    }
    const refused = url.searchParams.has('error')
    if (!refused) store.signIn(url.searchParams.get('email') ?? undefined)
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' })
    response.end(refused ? '' : DONE_PAGE, () => {
      if (refused) console.error('✗ Connexion refusée.')
      process.exit(refused ? 1 : 0)
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))

  const { port } = server.address() as AddressInfo
  const address = new URL('/cli-login', resolveSite(process.env, false).origin)
  address.searchParams.set('redirect_uri', `http://127.0.0.1:${port}/callback`)
  address.searchParams.set('state', state)
  const line = `KIVO_LOGIN_URL ${address}\n`
  console.log('Ouvrez la page de connexion de Kivo AI.')
  if (!inPieces) {
    process.stdout.write(line)
    return
  }
  for (const piece of line.match(/.{1,40}\n?/g) ?? []) {
    process.stdout.write(piece)
    await wait(30)
  }
}
