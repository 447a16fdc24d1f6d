import type { ConfirmClass } from './contract.ts'
import type { PanelViewEvent } from './events.ts'
import type { OperationArgs, OperationResult, PanelOperation } from './operations.ts'

/** The result of an operation, or the confirmation that it needs first. */
type Acted<Result> = { readonly value: Result } | { readonly confirm: ConfirmClass }

/** The arguments may be omitted when the operation requires none. */
type ArgsOf<Op extends PanelOperation> =
  object extends OperationArgs<Op> ? [args?: OperationArgs<Op>] : [args: OperationArgs<Op>]

/** The only object that a panel's page gets from the application. */
export interface KivoaiPanel {
  /** Runs an operation. Rejects with the host's refusal, whose message is shown to the person. */
  call<Op extends PanelOperation>(op: Op, ...args: ArgsOf<Op>): Promise<OperationResult<Op>>
  /** Runs an operation that may need a confirmation. After the person agreed, it is called with `confirmed`. */
  act<Op extends PanelOperation>(
    op: Op,
    args?: OperationArgs<Op> & { readonly confirmed?: true },
  ): Promise<Acted<OperationResult<Op>>>
  /** Returns a function that removes the listener. */
  onEvent(listener: (event: PanelViewEvent) => void): () => void
  /** Sends input to a terminal. */
  ptyInput(id: string, data: string): void
}
