interface SenderInfo {
  readonly senderId: number
  /** The page that may send; none when it no longer exists. */
  readonly expectedId: number | null | undefined
  /** The address of the frame that sent, not of its page. */
  readonly frameUrl: unknown
  readonly isMainFrame: boolean
}

/** The first test of every message: the expected page sent it, from its main frame, at one of these origins. */
export function isTrustedSender(info: SenderInfo, allowedOrigins: readonly string[]): boolean {
  const { senderId, expectedId, frameUrl, isMainFrame } = info
  if (expectedId === undefined || expectedId === null || senderId !== expectedId || isMainFrame !== true) return false
  const url = typeof frameUrl === 'string' ? URL.parse(frameUrl) : null
  if (!url || url.username || url.password) return false
  // `url.origin` is "null" for the application's own schemes.
  return allowedOrigins.includes(`${url.protocol}//${url.host}`)
}
