/*
 * Builds a start button and a status line for remote control, and updates the line from the events
 * that the agent connection reports. A click on either button sends a request without touching the
 * line; its text and visibility change when an event for the same connection arrives. The caller
 * places both elements and calls `off` to stop listening.
 */
import type { CodeApi } from '../../src/shared/site/kivoAI.ts'
import { button, h, type Site } from './elements.ts'
import type { Text } from './texts.ts'

const STATES: Readonly<Record<string, Text>> = {
  confirming: 'remote.confirming',
  attached: 'remote.attached',
  reconnecting: 'remote.reconnecting',
}

/** Makes the controls for remote control from another device: a button to start it, and a line with its state. */
export function piloting(site: Site, agents: CodeApi, connId: string, session: () => string) {
  const said = h('span', { role: 'status' })
  const stop = button(site.t('remote.stop'), () => agents.stopRemote(connId))
  const line = h('p', { className: 'piloting', hidden: true }, said, stop)
  const share = button(site.t('remote.share'), () => agents.shareRemote(connId, session()))
  const off = agents.onRemote((from, { state, client, reason, message, remoteAnswers }) => {
    if (from !== connId) return
    const answers = Number(remoteAnswers) > 0 && site.t('remote.answers').replace('{n}', String(remoteAnswers))
    // An ending with a reason other than 'stopped' stays readable: the line remains without its
    // stop button. A plain stop hides the line.
    const ended = state === 'stopped' && reason !== 'stopped'
    const now = ended ? (message ?? site.t('remote.ended')) : site.t(STATES[String(state)] ?? 'remote.waiting')
    said.textContent = [now, client, answers].filter(Boolean).join(' · ')
    stop.hidden = state === 'stopped'
    line.hidden = state === 'stopped' && !ended
  })
  return { line, share, off }
}
