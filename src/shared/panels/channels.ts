/** The site's Code page and the host of its panels. Every request is answered with `ok` and a value or a message. */
export const CODE_PANELS_IPC = {
  // The page asks and awaits one answer.
  mount: 'kivoai-code-panels:mount',
  openFile: 'kivoai-code-panels:open-file',
  reveal: 'kivoai-code-panels:reveal',
  newTerminal: 'kivoai-code-panels:new-terminal',
  // The page tells.
  setBounds: 'kivoai-code-panels:set-bounds',
  focus: 'kivoai-code-panels:focus',
  unmount: 'kivoai-code-panels:unmount',
  setCommitMessage: 'kivoai-code-panels:set-commit-message',
  // The main process tells the page.
  event: 'kivoai-code-panels:event',
} as const

/** The version of the Code page's panel interface. */
export const PANELS_VERSION = 1

/** One panel view and the host. Every call is answered with a `PanelReply`. */
export const PANEL_IPC = {
  call: 'kivoai-panel:call',
  ptyInput: 'kivoai-panel:pty-input',
  event: 'kivoai-panel:event',
} as const
