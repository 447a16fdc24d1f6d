/** Escapes "&" in an external name for a menu. Except on macOS, a single "&" underlines the next letter. */
export function menuLabel(name: string, platform: NodeJS.Platform): string {
  return platform === 'darwin' ? name : name.replaceAll('&', '&&')
}
