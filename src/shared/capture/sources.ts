/** Returns the system's id of a window. The rest of `id` only says which part of the application listed the window. */
export function systemWindow(id: string): string {
  return id.split(':', 2).join(':')
}

/**
 * Returns true when the person chose the source in a dialog of the system, as under Wayland. The list then has a single
 * source, without a name or a display.
 */
export function isChosen(sources: readonly unknown[], platform: string): boolean {
  return platform === 'linux' && sources.length === 1
}
