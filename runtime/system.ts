import { EventEmitter } from 'node:events'

/** What the surrounding system decides. A person's desk keeps it as it is; tests change it while the application runs. */
class System extends EventEmitter {
  readonly screen = { width: 1440, height: 900 }
  online = true
  dark = process.env.ELECTRON_RUNTIME_DARK === '1'

  /** The network comes or goes, or the person chooses other colours. */
  set(change: { online?: boolean; dark?: boolean }): void {
    Object.assign(this, change)
    setImmediate(() => this.emit('changed'))
  }
}

export const system = new System()

/** Where the person's pointer last was on the desk. */
export const pointer = { x: 0, y: 0, cursor: 'default' }

/** `ELECTRON_FORCE_IS_PACKAGED` lets an application run as if it were installed. */
export function isPackaged(): boolean {
  return process.env.ELECTRON_FORCE_IS_PACKAGED === 'true'
}

/** The person's languages in their order, such as `fr-FR`. */
export function systemLanguages(): string[] {
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env
  const names = [...(LANGUAGE ?? '').split(':'), LC_ALL ?? '', LC_MESSAGES ?? '', LANG ?? '']
  const languages = names
    .map((name) => name.replace(/[.@].*$/, '').replace('_', '-'))
    .filter((name) => /^[a-z]{2}/.test(name))
  return languages.length > 0 ? [...new Set(languages)] : ['en-US']
}
