import type { PanelKind } from '../../shared/panels/contract.ts'
import type { PanelInit, PanelViewEvent } from '../../shared/panels/events.ts'
import { arm, isArmed, isSettled } from './arming.ts'
import { panelBridge } from './bridge.ts'
import { makeElement } from './elements.ts'
import { setPlatform } from './keys.ts'
import { setScreenReader } from './screenReader.ts'
import { setTexts } from './texts.ts'
import { applyPageTheme, setCardFrame } from './theme.ts'
import { errorText } from './toast.ts'

/** Loads what every panel page needs from the application, and applies its later changes. */
async function initPanelPage(kind: PanelKind): Promise<PanelInit> {
  document.body.classList.add(`kind-${kind}`)
  document.documentElement.classList.toggle('dark', matchMedia('(prefers-color-scheme: dark)').matches)
  const init = await panelBridge.call('init')
  setTexts(init.strings ?? {}, init.lang)
  setPlatform(init.platform)
  setCardFrame(init.card === true)
  applyPageTheme(init.theme)
  setScreenReader(init.screenReader)
  panelBridge.onEvent((event) => {
    if (event.type === 'arm') arm(event.ms)
    if (event.type === 'theme') applyPageTheme(event)
    if (event.type === 'frame') setCardFrame(event.card === true)
    if (event.type === 'screen-reader') setScreenReader(event.on)
  })
  window.addEventListener('focus', () => panelBridge.call('focusEditor').catch(() => {}))
  return init
}

/**
 * Starts a panel page: loads its data and calls `build` to draw it. The host holds back all events until then, and
 * sends them afterwards in their order. If the start fails, the page shows the error.
 */
export async function startPanelPage(kind: PanelKind, build: (init: PanelInit) => void | Promise<void>): Promise<void> {
  if (new URLSearchParams(location.search).get('test') === '1') {
    Object.assign(globalThis, { __kivoPanel: { armed: isArmed, settled: isSettled } })
  }
  try {
    await build(await initPanelPage(kind))
    document.body.dataset.ready = '1'
    panelBridge.call('ready').catch(() => {})
  } catch (error) {
    document.body.append(emptyState(errorText(error)))
  }
}

export function emptyState(...content: readonly (Node | string)[]): HTMLElement {
  const parts = content.map((part) => (typeof part === 'string' ? makeElement('p', { text: part }) : part))
  return makeElement('div', { class: 'empty' }, ...parts)
}

type EventOf<Type> = Extract<PanelViewEvent, { readonly type: Type }>

/** Adds a listener for each of the given event types. */
export function onPanelEvents(listeners: { [Type in PanelViewEvent['type']]?: (event: EventOf<Type>) => void }): void {
  panelBridge.onEvent((event) => {
    const listener = listeners[event.type] as ((event: PanelViewEvent) => void) | undefined
    listener?.(event)
  })
}
