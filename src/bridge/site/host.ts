import { isRecord } from '../../shared/core/json.ts'
import type { Family, Member, Request } from './members.ts'
import type { CallBridge, Fault, PushToPage, Settle } from './world.ts'

const REFUSED = 'Demande refusée.'

/** The connection to the main process. */
export interface Line {
  invoke(channel: string, payload?: unknown): Promise<unknown>
  send(channel: string, payload?: unknown): void
  on(channel: string, listener: (event: unknown, payload: unknown) => void): unknown
}

interface Host {
  /** The globals as JSON text for `openPage`: constants and numbered members. */
  readonly plan: string
  readonly callBridge: CallBridge
  /** Starts to pass messages of the main process on to the page. */
  listen(push: PushToPage): void
}

const isMember = (value: unknown): value is Member => isRecord(value) && 'way' in value && 'takes' in value

/**
 * Creates the bridge's own half of the globals. It brings what the page sends into shape, and passes only valid
 * messages on to the page.
 */
export function makeHost(globals: Family, line: Line): Host {
  const members: Member[] = []
  const plan = JSON.stringify(globals, (_key, value) =>
    isMember(value) ? { member: members.push(value) - 1, way: value.way, takes: value.takes } : value,
  )

  async function request({ channel, gives }: Request, payload: unknown, settle: Settle): Promise<void> {
    let reply: unknown
    try {
      reply = await line.invoke(channel, payload)
    } catch {
      // No handler responded. The page must not see the platform's error message.
    }
    if (gives === 'reply') settle(true, JSON.stringify(reply ?? { outcome: 'error' }))
    else if (!isRecord(reply) || reply.ok !== true) {
      settle(false, isRecord(reply) && typeof reply.message === 'string' ? reply.message : REFUSED)
    } else settle(true, (gives === 'value' && JSON.stringify(reply.value)) || '')
  }

  return {
    plan,
    callBridge(number, first, second, third, settle) {
      const member = members[number]
      if (!member || 'read' in member) return undefined
      const args = [first, second, third].map(arrived)
      try {
        if ('run' in member) return member.run(...args)
        const payload = member.payload(...args)
        if (member.way === 'tell') line.send(member.channel, payload)
        else if (settle) request(member, payload, settle)
        return undefined
      } catch (error) {
        return faultOf(error)
      }
    },
    listen(push) {
      members.forEach((member, number) => {
        if (!('read' in member)) return
        line.on(member.channel, (_event, message) => {
          const args = member.read(message)
          if (args) push(number, JSON.stringify(args))
        })
      })
    },
  }
}

/** Restores an argument that came from the page's world. */
function arrived(value: unknown): unknown {
  if (!isRecord(value)) return value
  return typeof value.json === 'string' ? JSON.parse(value.json) : undefined
}

function faultOf(error: unknown): Fault {
  const { message } = error as Error
  return { name: error instanceof RangeError ? 'RangeError' : 'TypeError', message }
}
