/** A chat that the site pins to the menus of the application's icon. */
export interface PinnedChat {
  readonly id: string
  readonly title: string
}
