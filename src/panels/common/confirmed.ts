import type { OperationArgs, OperationResult, PanelOperation } from '../../shared/panels/operations.ts'
import { panelBridge } from './bridge.ts'
import { confirmDialog } from './dialogs.ts'
import { t } from './texts.ts'

export interface ConfirmationTexts {
  readonly title: string
  readonly text: string
  readonly ok: string
  readonly danger?: boolean
  readonly cancel?: string
}

/** The result when the person declined a confirmation. No operation returns this value. */
export const CANCELLED = Symbol('cancelled')

const MAX_QUESTIONS = 3

/** Returns the question about an action whose click may have been meant for something else. */
export function armingTexts(action: string): ConfirmationTexts {
  return { title: t('arm.title'), text: t('arm.body', { action }), ok: t('arm.ok') }
}

/** Runs an operation that changes something. Asks the person whenever the application requires a confirmation. */
export async function actConfirmed<Op extends PanelOperation>(
  op: Op,
  args: OperationArgs<Op>,
  { title, text, ok, danger = false, cancel }: ConfirmationTexts,
): Promise<OperationResult<Op> | typeof CANCELLED> {
  let reply = await panelBridge.act(op, args)
  for (let asked = 0; 'confirm' in reply; asked++) {
    if (asked === MAX_QUESTIONS) throw new Error(t('arm.retry'))
    if (!(await confirmDialog(title, text, ok, danger, cancel))) return CANCELLED
    reply = await panelBridge.act(op, { ...args, confirmed: true })
  }
  return reply.value
}
