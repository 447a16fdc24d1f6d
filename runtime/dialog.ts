/*
 * Shows message, file and error dialogs as questions on the desk and turns the person's answers
 * into Electron's return values. The public functions sort out their arguments, build a question
 * and pass it to `ask`, which keeps it on show until it is answered or withdrawn. The file dialogs
 * go through `askPaths`, which also remembers the last folder for the next dialog. Error boxes
 * return at once and are collected in `unread`, so that `errorsRead` can wait for them.
 */
import { homedir } from 'node:os'
import { dirname, resolve } from 'node:path'
import type {
  BaseWindow,
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron'
import type { DeskAct, DeskQuestion } from './desk/model.ts'
import { newId, show } from './desk/surroundings.ts'
import { systemLanguages } from './system.ts'

type Answer = Extract<DeskAct, { act: 'answer' }>
type Question = Omit<DeskQuestion, 'id'>

/** Shows a dialog and resolves with the answer, or with undefined if its window closes or the signal aborts first. */
function ask(parent: BaseWindow | undefined, question: Question, signal?: AbortSignal): Promise<Answer | undefined> {
  return new Promise((resolve) => {
    // The single way out for an answer, a closed window and an abort. It takes the question off
    // the desk and removes both listeners, so a long-lived window or signal doesn't collect them.
    const settle = (answer?: Answer) => {
      remove()
      parent?.removeListener('closed', cancel)
      signal?.removeEventListener('abort', cancel)
      resolve(answer)
    }
    // Drops the arguments of the listener. If `settle` were the listener itself, an abort event
    // would be taken for the answer.
    const cancel = () => settle()
    // Without a parent, the question carries no window and so blocks none.
    const window = parent && { window: parent.id }
    const remove = show('questions', { ...question, id: newId(), ...window }, (act) => {
      if (act.act === 'answer') settle(act)
    })
    parent?.once('closed', cancel)
    signal?.addEventListener('abort', cancel)
    // A signal that was aborted earlier sends no event, so it is checked here. This must follow
    // `show`, because `settle` needs `remove`.
    if (signal?.aborted) cancel()
  })
}

/** Separates the arguments of a dialog: its options alone, or its window and its options. */
function split<Options extends object>(
  first: BaseWindow | Options | undefined,
  second: Options | undefined,
): [BaseWindow | undefined, Options] {
  // The second argument decides, so `(undefined, options)` also works and gives a dialog without a
  // window.
  if (second) return [first as BaseWindow | undefined, second]
  return [undefined, (first ?? {}) as Options]
}

function showMessageBox(options: MessageBoxOptions): Promise<MessageBoxReturnValue>
function showMessageBox(window: BaseWindow | undefined, options: MessageBoxOptions): Promise<MessageBoxReturnValue>
async function showMessageBox(first: BaseWindow | MessageBoxOptions | undefined, second?: MessageBoxOptions) {
  const [parent, options] = split(first, second)
  const buttons = options.buttons?.length ? options.buttons : ['OK']
  // Looks for a refusing label when no `cancelId` is given: `['Yes', 'No']` gives 1. With no
  // match, -1 becomes 0, the first button.
  const refusal = buttons.findIndex((label) => /^(cancel|no)$/i.test(label))
  const cancelButton = options.cancelId ?? Math.max(0, refusal)
  const question: Question = {
    kind: 'message',
    type: options.type ?? 'none',
    title: options.title ?? '',
    message: options.message,
    detail: options.detail ?? '',
    buttons,
    defaultButton: options.defaultId ?? 0,
    cancelButton,
  }
  if (options.checkboxLabel) {
    question.checkbox = { label: options.checkboxLabel, checked: options.checkboxChecked ?? false }
  }
  const answer = await ask(parent, question, options.signal)
  // Without an answer, the caller gets the cancel button and the checkbox as it was at the start.
  return {
    response: answer?.button ?? cancelButton,
    checkboxChecked: answer?.checked ?? options.checkboxChecked ?? false,
  }
}

/** Returns the system's text in the person's language. */
export function word(french: string, english: string): string {
  // Only the first language counts. If there is none, the text is English.
  return systemLanguages()[0]?.startsWith('fr') ? french : english
}

function pathQuestion(kind: 'open' | 'save', options: OpenDialogOptions | SaveDialogOptions, accept: string): Question {
  // The button order is fixed: `askPaths` compares the answer with `cancelButton`, which is 0
  // here. An empty `buttonLabel` also falls back to `accept`.
  return {
    kind,
    title: options.title ?? '',
    message: options.message ?? '',
    detail: '',
    buttons: [word('Annuler', 'Cancel'), options.buttonLabel || accept],
    defaultButton: 1,
    cancelButton: 0,
    // A relative path starts at the folder that the person used last.
    path: resolve(lastFolder, options.defaultPath ?? ''),
    hidden: (options.properties ?? []).some((property) => property === 'showHiddenFiles'),
    ...(options.filters && { filters: options.filters }),
  }
}

/**
 * Shared by the open and save dialogs and kept while the process runs. After `/home/me/shop` is
 * chosen, it is `/home/me`.
 */
let lastFolder = homedir()

/** Returns the chosen paths, or none if the person cancelled. */
async function askPaths(parent: BaseWindow | undefined, question: Question): Promise<string[]> {
  const answer = await ask(parent, question)
  if (!answer || answer.button === question.cancelButton) return []
  // An accepted dialog with an empty path field ends up with no paths, which the callers report as
  // cancelled.
  const paths = (answer.paths ?? []).filter((path) => path !== '')
  if (paths[0]) lastFolder = dirname(paths[0])
  return paths
}

function showOpenDialog(options: OpenDialogOptions): Promise<OpenDialogReturnValue>
function showOpenDialog(window: BaseWindow | undefined, options: OpenDialogOptions): Promise<OpenDialogReturnValue>
async function showOpenDialog(first: BaseWindow | OpenDialogOptions | undefined, second?: OpenDialogOptions) {
  const [parent, options] = split(first, second)
  const properties = options.properties ?? []
  const filePaths = await askPaths(parent, {
    ...pathQuestion('open', options, word('Ouvrir', 'Open')),
    folders: properties.includes('openDirectory'),
    several: properties.includes('multiSelections'),
  })
  return { canceled: filePaths.length === 0, filePaths }
}

function showSaveDialog(options: SaveDialogOptions): Promise<SaveDialogReturnValue>
function showSaveDialog(window: BaseWindow | undefined, options: SaveDialogOptions): Promise<SaveDialogReturnValue>
async function showSaveDialog(first: BaseWindow | SaveDialogOptions | undefined, second?: SaveDialogOptions) {
  const [parent, options] = split(first, second)
  // An empty list gives an empty `filePath`, which is how a cancelled save is told from a chosen
  // path.
  const [filePath = ''] = await askPaths(parent, pathQuestion('save', options, word('Enregistrer', 'Save')))
  return { canceled: filePath === '', filePath }
}

const unread = new Set<Promise<unknown>>()

/**
 * Shows an error. In Electron, this call blocks until the person has closed the box. Here that would also block the
 * drawing of the box, so the end of the process waits for `errorsRead` instead.
 */
function showErrorBox(title: string, content: string): void {
  console.error(`${title}\n${content}`)
  const read = ask(undefined, {
    kind: 'error',
    type: 'error',
    title,
    message: content,
    detail: '',
    buttons: ['OK'],
    defaultButton: 0,
    cancelButton: 0,
  })
  // With no window and no signal, only the person's answer settles this promise, so it stays in
  // the set until the box is read.
  unread.add(read)
  read.then(() => unread.delete(read))
}

export async function errorsRead(): Promise<void> {
  // Waits for the boxes that are open at the time of the call, and resolves without waiting for
  // the person if there are none.
  await Promise.all(unread)
}

export const dialog = { showErrorBox, showMessageBox, showOpenDialog, showSaveDialog } satisfies Partial<Dialog>
