/** Empty, because its members for devices, colours and accents exist only on macOS and Windows. */
export const systemPreferences = {}
