/**
 * The names of the channels between pages and the main process. Pages can't reach the main process in any other way. A
 * channel's name may differ from its key.
 */

/** The channels for every page of the chat site. */
export const SITE = {
  // Requests from the page, with one reply.
  authSession: 'kivoai:auth-session',
  // Messages from the page, without a reply.
  openExternal: 'kivoai:open-external',
  setBadge: 'kivoai:set-badge',
  notify: 'kivoai:notify',
  notifyClose: 'kivoai:notify-close',
  theme: 'kivoai:site-theme',
  ready: 'kivoai:site-ready',
  titleBar: 'kivoai:title-bar',
  siteLang: 'kivoai:site-lang',
  // Messages from the main process to the page.
  notificationEvent: 'kivoai:notification-event',
  settings: 'kivoai:settings',
  titleAction: 'kivoai:title-action',
} as const

/** The reply to `SITE.authSession`: the result of a sign-in in the system's browser. */
export type AuthOutcome =
  /** The sign-in is complete. `url` is the trimmed return link. */
  | { readonly outcome: 'return'; readonly url: string }
  /** No return came in time, another sign-in replaced this one, or the application quit. */
  | { readonly outcome: 'closed' }
  /** The address was refused, or no browser could be opened. */
  | { readonly outcome: 'error' }

/** The channels for the application's own pages. These pages never await a reply. */
export const SHELL = {
  // Messages from the page.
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
  // Messages from the main process to the page.
  state: 'kivoai-shell:state',
  captureModeChanged: 'kivoai-shell:capture-mode',
  captureWindows: 'kivoai-shell:capture-windows',
  captureSuggest: 'kivoai-shell:capture-suggest',
} as const

/** The channels for the site's Code page and its agents. The reply to every request is a `BridgeReply`. */
export const CODE_IPC = {
  // Requests from the page, with one reply.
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
  // Messages from the page, without a reply.
  send: 'kivoai-code:send',
  connectorRecorded: 'kivoai-code:connector-recorded',
  // Messages from the main process to the page.
  message: 'kivoai-code:message',
  exit: 'kivoai-code:exit',
  approval: 'kivoai-code:approval',
  trust: 'kivoai-code:trust',
  foldersChanged: 'kivoai-code:folders-changed',
  addToMessage: 'kivoai-code:add-to-message',
  remote: 'kivoai-code:remote',
} as const

/** The channels for the site's desktop features. The reply to every request is a `BridgeReply`. */
export const DESKTOP_IPC = {
  // Requests from the page, with one reply.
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
  // Messages from the main process to the page.
  event: 'kivoai-desktop:event',
} as const

/** The types of the pushed `event`. The site's bridge ignores any other type. */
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
