/** What it tells of devices, colours and accents exists on macOS and Windows alone. */
export const systemPreferences = {}
