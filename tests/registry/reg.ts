/**
 * Replaces `reg.exe` of Windows for `add`, `delete` and `export` on computers without a registry. The format of its
 * exports was recorded from a real one. The file named by `REG_STORE` has the data.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'

/**
 * The index is the name in lower case, so `PATH` and `Path` are one value, while `name` keeps the
 * spelling last written.
 */
type Values = Record<string, { name: string; type: string; data: string }>

const store = process.env.REG_STORE ?? ''
const keys: Record<string, Values> = existsSync(store) ? JSON.parse(readFileSync(store, 'utf8')) : {}
const [command, key = '', ...rest] = process.argv.slice(2)
const option = (name: string) => rest[rest.indexOf(name) + 1] ?? ''
/**
 * The added backslash makes whole names match: `A\B` finds itself and `A\B\C`, but not `A\Bc`.
 */
const below = Object.keys(keys).filter((name) => `${name}\\`.toLowerCase().startsWith(`${key}\\`.toLowerCase()))

const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&').replaceAll('\n', '\\n')}"`

function bytesOf(kind: number, data: string): string {
  // The bytes are UTF-16, low byte first, with a null character at the end: `é` gives
  // `e9,00,00,00`.
  const bytes = [...Buffer.from(`${data}\0`, 'utf16le')].map((byte) => byte.toString(16).padStart(2, '0'))
  // A line is broken after every 20 bytes, but not after the last byte, where nothing would follow
  // the continuation.
  return `hex(${kind}):${bytes.join(',').replace(/((?:..,){20})(?=.)/g, '$1\\\r\n  ')}`
}

function dataOf(type: string, data: string): string {
  if (type === 'REG_SZ') return quoted(data)
  if (type === 'REG_DWORD') return `dword:${Number(data).toString(16).padStart(8, '0')}`
  return bytesOf(type === 'REG_EXPAND_SZ' ? 2 : 7, data)
}

function exported(): string {
  const sections = below.sort().map((name) => {
    const values = Object.values(keys[name] ?? {})
    // The default value of a key has no name and is written as `@`.
    const lines = values.map(({ name, type, data }) => `${name ? quoted(name) : '@'}=${dataOf(type, data)}\r\n`)
    return `[${name.replace(/^HKCU/, 'HKEY_CURRENT_USER')}]\r\n${lines.join('')}\r\n`
  })
  // Written as UTF-16, the first character becomes the byte order mark.
  return `\ufeffWindows Registry Editor Version 5.00\r\n\r\n${sections.join('')}`
}

if (command === 'add') {
  const name = rest.includes('/ve') ? '' : option('/v')
  keys[key] = { ...keys[key], [name.toLowerCase()]: { name, type: option('/t'), data: option('/d') } }
} else if (below.length === 0) {
  // Deleting or exporting a key that does not exist fails, and the store stays untouched.
  process.exit(1)
} else if (command === 'delete') {
  for (const name of below) delete keys[name]
} else {
  writeFileSync(rest[0] ?? '', exported(), 'utf16le')
}
if (command !== 'export') writeFileSync(store, JSON.stringify(keys))
