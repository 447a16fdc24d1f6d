/** The channels between the site's Code page and the panel host. A response has `ok` and a value or a message. */
export const CODE_PANELS_IPC = {
  // Requests of the page, each with one response.
  mount: 'kivoai-code-panels:mount',
  openFile: 'kivoai-code-panels:open-file',
  reveal: 'kivoai-code-panels:reveal',
  newTerminal: 'kivoai-code-panels:new-terminal',
  // Messages of the page that get no response.
  setBounds: 'kivoai-code-panels:set-bounds',
  focus: 'kivoai-code-panels:focus',
  unmount: 'kivoai-code-panels:unmount',
  setCommitMessage: 'kivoai-code-panels:set-commit-message',
  // Events for the page.
  event: 'kivoai-code-panels:event',
} as const

/** The version of the Code page's panel interface. */
export const PANELS_VERSION = 1

/** The channels between one panel view and the host. Every call is answered with a `PanelReply`. */
export const PANEL_IPC = {
  call: 'kivoai-panel:call',
  ptyInput: 'kivoai-panel:pty-input',
  event: 'kivoai-panel:event',
} as const
