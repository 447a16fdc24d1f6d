import type { Environment } from './findPrograms.ts'

/** The variables that are meant for this application alone, or are a secret between it and one agent. */
const OWN =
  /^(?:ELECTRON_.*|KIVOAI_.*|NODE_OPTIONS|NODE_DEBUG|OPENCODE_SERVER_PASSWORD|KIVO_APP_CONFIRM_KEY|KIVO_UNRESTRICTED)$/is

/** The search paths in which the start script of an AppImage puts its own folders first. */
const SEARCHED = ['PATH', 'LD_LIBRARY_PATH', 'XDG_DATA_DIRS', 'GSETTINGS_SCHEMA_DIR']
const OF_APP_IMAGE = ['APPDIR', 'APPIMAGE', 'ARGV0', 'OWD']

/** Returns the environment without the changes of an AppImage, whose libraries can break other programs. */
export function withoutAppImage(source: Environment): Environment {
  const { APPDIR } = source
  if (!APPDIR) return source
  const env = Object.fromEntries(Object.entries(source).filter(([name]) => !OF_APP_IMAGE.includes(name)))
  for (const name of SEARCHED) {
    const isInside = (folder: string) => folder === APPDIR || folder.startsWith(`${APPDIR}/`)
    const left = env[name]?.split(':').filter((folder) => !isInside(folder))
    if (left && left.length > 0) env[name] = left.join(':')
    else delete env[name]
  }
  return env
}

/** Returns the environment for a program that the application starts. Variable names match in any letter case. */
export function childEnv(source: Environment = process.env): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(withoutAppImage(source)).filter(([name]) => !OWN.test(name)))
}
