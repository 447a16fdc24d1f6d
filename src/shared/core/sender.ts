interface SenderInfo {
  readonly senderId: number
  /** The id of the page that may send, or nothing when it doesn't exist any more. */
  readonly expectedId: number | null | undefined
  /** The URL of the frame that sent the message, which may differ from its page's URL. */
  readonly frameUrl: unknown
  readonly isMainFrame: boolean
}

/**
 * Checks that a message comes from the main frame of the expected page, at one of these origins. Every message must
 * pass this check first.
 */
export function isTrustedSender(info: SenderInfo, allowedOrigins: readonly string[]): boolean {
  const { senderId, expectedId, frameUrl, isMainFrame } = info
  if (expectedId === undefined || expectedId === null || senderId !== expectedId || isMainFrame !== true) return false
  const url = typeof frameUrl === 'string' ? URL.parse(frameUrl) : null
  if (!url || url.username || url.password) return false
  // `url.origin` can't be used because it is "null" for the application's own schemes.
  return allowedOrigins.includes(`${url.protocol}//${url.host}`)
}
