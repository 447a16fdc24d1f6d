import type { ConfirmClass } from './contract.ts'
import type { PanelViewEvent } from './events.ts'
import type { OperationArgs, OperationResult, PanelOperation } from './operations.ts'

/** What an operation that may need a confirmation came to: its result, or that the person has to be asked. */
type Acted<Result> = { readonly value: Result } | { readonly confirm: ConfirmClass }

/** Left out only where the operation needs none. */
type ArgsOf<Op extends PanelOperation> =
  object extends OperationArgs<Op> ? [args?: OperationArgs<Op>] : [args: OperationArgs<Op>]

/** The one object that a panel's page has of the application. */
export interface KivoaiPanel {
  /** Rejects with the host's refusal, a text for the person. */
  call<Op extends PanelOperation>(op: Op, ...args: ArgsOf<Op>): Promise<OperationResult<Op>>
  /** The same for what the person may have to confirm: then it is asked again with `confirmed`. */
  act<Op extends PanelOperation>(
    op: Op,
    args?: OperationArgs<Op> & { readonly confirmed?: true },
  ): Promise<Acted<OperationResult<Op>>>
  /** The answer ends it. */
  onEvent(listener: (event: PanelViewEvent) => void): () => void
  /** What the person types into a terminal. */
  ptyInput(id: string, data: string): void
}
