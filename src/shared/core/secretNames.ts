/** The names of files and folders that contain secrets. `*` matches any characters. */
export const SECRET_GLOBS = [
  '*.env',
  '*.env.*',
  '*.pem',
  '*.key',
  '*.p12',
  '*.pfx',
  'id_rsa*',
  'id_ed25519*',
  'id_ecdsa*',
  '*.keystore',
  '.npmrc',
  '.netrc',
  'credentials*',
  'secrets*',
]
export const SECRET_EXCEPTIONS = ['*.env.example']

function matcherOf(globs: readonly string[]): RegExp {
  // Escaping comes first and leaves `*` alone, so `*.env` becomes `.*\.env`.
  const whole = globs.map((glob) => glob.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*'))
  // The group makes `^` and `$` apply to each alternative, not just to the outer two.
  return new RegExp(`^(?:${whole.join('|')})$`, 'is')
}

const SECRET = matcherOf(SECRET_GLOBS)
const NO_SECRET = matcherOf(SECRET_EXCEPTIONS)

/**
 * `.env.example` also matches `*.env.*`, so the exception has to win.
 */
export function isSecretName(name: string): boolean {
  return SECRET.test(name) && !NO_SECRET.test(name)
}
