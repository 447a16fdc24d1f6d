/**
 * The names of the channels between pages and the main process. Pages reach the main process through these
 * alone. A name does not always follow from its key, and installed sites rely on both.
 */

/** What every page of the chat site may send and receive. */
export const SITE = {
  // The page asks and awaits one answer.
  authSession: 'kivoai:auth-session',
  // The page tells.
  openExternal: 'kivoai:open-external',
  setBadge: 'kivoai:set-badge',
  notify: 'kivoai:notify',
  notifyClose: 'kivoai:notify-close',
  theme: 'kivoai:site-theme',
  ready: 'kivoai:site-ready',
  titleBar: 'kivoai:title-bar',
  siteLang: 'kivoai:site-lang',
  // The main process tells the page.
  notificationEvent: 'kivoai:notification-event',
  settings: 'kivoai:settings',
  titleAction: 'kivoai:title-action',
} as const

/** The answer to `SITE.authSession`: what became of a sign-in in the system's browser. */
export type AuthOutcome =
  /** With the return link, trimmed. */
  | { readonly outcome: 'return'; readonly url: string }
  /** No return came in time, or another sign-in or the end of the application took its place. */
  | { readonly outcome: 'closed' }
  /** The address was refused, or no browser could be opened. */
  | { readonly outcome: 'error' }

/** The application's own pages. They never await an answer. */
export const SHELL = {
  // The page tells.
  retry: 'kivoai-shell:retry',
  menu: 'kivoai-shell:menu',
  installUpdate: 'kivoai-shell:install-update',
  ready: 'kivoai-shell:ready',
  captureShown: 'kivoai-shell:capture-shown',
  captureMode: 'kivoai-shell:capture-set-mode',
  captureDone: 'kivoai-shell:capture-done',
  aboutLink: 'kivoai-shell:about-link',
  aboutClose: 'kivoai-shell:about-close',
  approvalAnswer: 'kivoai-shell:approval-answer',
  docAction: 'kivoai-shell:doc-action',
  trustedAction: 'kivoai-shell:trusted-action',
  titleClick: 'kivoai-shell:title-click',
  shareDone: 'kivoai-shell:share-done',
  captureEditDone: 'kivoai-shell:capture-edit-done',
  // The main process tells the page.
  state: 'kivoai-shell:state',
  captureModeChanged: 'kivoai-shell:capture-mode',
  captureWindows: 'kivoai-shell:capture-windows',
  captureSuggest: 'kivoai-shell:capture-suggest',
} as const

/** The site's Code page and its agent. Every request is answered with a `BridgeReply`. */
export const CODE_IPC = {
  // The page asks and awaits one answer.
  status: 'kivoai-code:status',
  signIn: 'kivoai-code:sign-in',
  signOut: 'kivoai-code:sign-out',
  pickFolder: 'kivoai-code:pick-folder',
  recentFolders: 'kivoai-code:recent-folders',
  revealFolder: 'kivoai-code:reveal-folder',
  openInEditor: 'kivoai-code:open-in-editor',
  openTerminal: 'kivoai-code:open-terminal',
  start: 'kivoai-code:start',
  stop: 'kivoai-code:stop',
  requestTrust: 'kivoai-code:request-trust',
  openDocument: 'kivoai-code:open-document',
  openInstructions: 'kivoai-code:open-instructions',
  revealTrash: 'kivoai-code:reveal-trash',
  forgetFolder: 'kivoai-code:forget-folder',
  copyFolderPath: 'kivoai-code:copy-folder-path',
  relocateFolder: 'kivoai-code:relocate-folder',
  remoteShare: 'kivoai-code:remote-share',
  remoteStop: 'kivoai-code:remote-stop',
  // The page tells.
  send: 'kivoai-code:send',
  connectorRecorded: 'kivoai-code:connector-recorded',
  // The main process tells the page.
  message: 'kivoai-code:message',
  exit: 'kivoai-code:exit',
  approval: 'kivoai-code:approval',
  trust: 'kivoai-code:trust',
  foldersChanged: 'kivoai-code:folders-changed',
  addToMessage: 'kivoai-code:add-to-message',
  remote: 'kivoai-code:remote',
} as const

/** The site's desktop features. Every request is answered with a `BridgeReply`. */
export const DESKTOP_IPC = {
  // The page asks and awaits one answer.
  capture: 'kivoai-desktop:capture',
  meetingSystemAudio: 'kivoai-desktop:meeting-system-audio',
  meetingSetRecording: 'kivoai-desktop:meeting-set-recording',
  quickOpen: 'kivoai-desktop:quick-open',
  quickHide: 'kivoai-desktop:quick-hide',
  quickContinue: 'kivoai-desktop:quick-continue',
  quickTakePending: 'kivoai-desktop:quick-take-pending',
  openWindow: 'kivoai-desktop:open-window',
  settingsGet: 'kivoai-desktop:settings-get',
  settingsSet: 'kivoai-desktop:settings-set',
  checkUpdates: 'kivoai-desktop:check-updates',
  info: 'kivoai-desktop:info',
  setActivity: 'kivoai-desktop:set-activity',
  setPinned: 'kivoai-desktop:set-pinned',
  installUpdate: 'kivoai-desktop:install-update',
  kivoBotSetState: 'kivoai-desktop:kivobot-set-state',
  kivoBotPcStatus: 'kivoai-desktop:kivobot-pc-status',
  kivoBotPcPair: 'kivoai-desktop:kivobot-pc-pair',
  kivoBotPcUnlink: 'kivoai-desktop:kivobot-pc-unlink',
  trustedOpen: 'kivoai-desktop:trusted-open',
  setQuietHours: 'kivoai-desktop:set-quiet-hours',
  openSetup: 'kivoai-desktop:open-setup',
  // The main process tells the page.
  event: 'kivoai-desktop:event',
} as const

/** The types of the pushed `event`; the site's bridge relays no other. */
export const DESKTOP_EVENTS = [
  'pending',
  'capture',
  'shown',
  'dictate',
  'dictate-release',
  'hidden',
  'meeting',
] as const
export type DesktopEvent = (typeof DESKTOP_EVENTS)[number]
