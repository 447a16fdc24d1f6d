/** The channels between the site's Code page and its previews. Every request is answered with a `BridgeReply`. */
export const PREVIEW_IPC = {
  // Requests of the page, each with one response.
  show: 'kivoai-code:preview-show',
  navigate: 'kivoai-code:preview-navigate',
  reload: 'kivoai-code:preview-reload',
  back: 'kivoai-code:preview-back',
  setDevice: 'kivoai-code:preview-device',
  capture: 'kivoai-code:preview-capture',
  openExternal: 'kivoai-code:preview-open-external',
  hide: 'kivoai-code:preview-hide',
  pick: 'kivoai-code:preview-pick',
  pickCancel: 'kivoai-code:preview-pick-cancel',
  // Messages of the page that get no response.
  setBounds: 'kivoai-code:preview-bounds',
  // Events for the page.
  event: 'kivoai-code:preview-event',
} as const
