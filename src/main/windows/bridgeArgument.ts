export interface BridgeFacts {
  readonly allowedOrigins: readonly string[]
  readonly appVersion: string
  /** The setting as it is now; the page is told of later changes. */
  readonly notifications: boolean
  readonly surface: 'main' | 'quick'
}

/** The start argument that configures the bridge of a site view, in the only form that its script reads. */
export function bridgeArgument(
  { allowedOrigins, appVersion, notifications, surface }: BridgeFacts,
  os: string,
): string {
  const config = JSON.stringify({ allowed: allowedOrigins, os, appVersion, notifications, surface })
  return `--kivoai-bridge=${Buffer.from(config).toString('base64url')}`
}
