/** The system's own name of a window in the platform's lists. What follows it tells which part of the application lists it. */
export function systemWindow(id: string): string {
  return id.split(':', 2).join(':')
}

/**
 * Whether that list is what the person chose in one of the system's own, as under Wayland: a single source then, which has
 * no name and belongs to no display.
 */
export function isChosen(sources: readonly unknown[], platform: string): boolean {
  return platform === 'linux' && sources.length === 1
}
