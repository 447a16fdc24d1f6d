import type { Session } from 'electron'

/** Sends JSON to the site with its cookies. `json` is null if the response isn't JSON. Rejects if the network fails. */
export async function sitePost(
  session: Pick<Session, 'fetch'>,
  url: string,
  body: unknown = {},
): Promise<{ status: number; json: unknown }> {
  const response = await session.fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
    body: JSON.stringify(body),
    credentials: 'include',
  })
  return { status: response.status, json: await response.json().catch(() => null) }
}
