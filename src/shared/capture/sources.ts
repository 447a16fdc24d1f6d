/** The system's own name of a window in the platform's lists. What follows it tells which part of the application lists it. */
export function systemWindow(id: string): string {
  return id.split(':', 2).join(':')
}
