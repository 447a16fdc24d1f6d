/**
 * Turns off the passkey suggestions in the page's fields, which the application's windows can't show. A sign-in with a
 * passkey that the person starts still works. The function is sent to the page's world as source text, so it can't
 * refer to anything outside itself.
 */
export function guardPasskeys(): void {
  const MARK = '__kivoaiPasskeyGuard'
  const { DOMException: PageException, PublicKeyCredential: PublicKey, Promise: PagePromise } = globalThis
  if (typeof PublicKey !== 'function' || MARK in globalThis) return
  const { defineProperty } = Object
  const { apply } = Reflect
  defineProperty(globalThis, MARK, { value: true })

  function replace(owner: object, name: string, value: unknown): void {
    try {
      defineProperty(owner, name, { value, writable: true, configurable: true })
    } catch {
      // The page keeps its own property when it can't be replaced.
    }
  }

  replace(PublicKey, 'isConditionalMediationAvailable', () => new PagePromise((resolve) => resolve(false)))

  const { credentials } = navigator
  const get: unknown = credentials?.get
  if (typeof get !== 'function') return
  replace(credentials, 'get', (...args: [CredentialRequestOptions?]) => {
    const request = args[0]
    if (request?.mediation !== 'conditional' || !('publicKey' in request)) return apply(get, credentials, args)
    const { signal } = request
    return new PagePromise((_resolve, reject) => {
      const abort = () => reject(new PageException('Aborted', 'AbortError'))
      if (signal?.aborted) abort()
      else signal?.addEventListener('abort', abort, { once: true })
    })
  })
}
