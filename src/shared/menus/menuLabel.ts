/** A name from outside as a menu shows it: but on a Mac, a single "&" would underline the letter behind it. */
export function menuLabel(name: string, platform: NodeJS.Platform): string {
  return platform === 'darwin' ? name : name.replaceAll('&', '&&')
}
