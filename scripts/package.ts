/**
 * Makes the package that people install, for the current system, and the list of releases for updates: `npm run
 * package`. The results are in `packages/`. `KIVOAI_UPDATE_KEY` is the private key that signs the list, or the path of
 * its file outside the project. Without it, no application updates itself to this release.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { downloadArtifact } from '@electron/get'
import { type Configuration, build as pack } from 'electron-builder'
import { release } from '../release.config.ts'
import { LINK_HANDLER_NAME } from '../src/main/system/desktopEntry.ts'
import { build } from './build.ts'
import { releaseKeys } from './releaseKeys.ts'
import { feedSigner, signFeed } from './updateFeed.ts'

const root = join(import.meta.dirname, '..')
const packages = join(root, 'packages')
const entitlements = join(root, 'assets/installer/entitlements.plist')

const PROGRAM = 'kivo-desktop'
const MAC_KINDS: ('arm64' | 'x64')[] = ['arm64', 'x64']

const configuration: Configuration = {
  appId: release.appId,
  productName: release.productName,
  copyright: `© ${release.publisher}`,
  // A desktop uses this name to find the entry that belongs to a window. It must be a reverse domain name, or global
  // shortcuts don't work. An AppImage writes the entry itself.
  extraMetadata: { author: release.publisher, desktopName: LINK_HANDLER_NAME },
  directories: { output: packages, buildResources: 'assets/installer' },
  files: [
    'dist',
    'assets/{icons,tray}/**',
    '!**/*.{map,icns}',
    // The Node that runs the scripts is an optional dependency, so its packages would be included.
    '!node_modules/node-{linux,win,bin}-*/**',
  ],
  // Native modules can't be loaded from the archive, and other programs can't read files in it.
  asarUnpack: ['node_modules/@lydell/**', 'dist/**/LICENSES.txt'],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: filled in by electron-builder
  extraResources: [{ from: '.cache/kivo-cli/${os}', to: 'kivo-cli' }],
  npmRebuild: false,
  electronLanguages: ['fr', 'en-US'],
  protocols: { name: release.productName, schemes: [release.protocol] },
  // biome-ignore lint/suspicious/noTemplateCurlyInString: filled in by electron-builder
  artifactName: '${name}-${version}-${os}-${arch}.${ext}',
  publish: { provider: 'generic', url: release.updateUrl },
  // The default runtime of an AppImage needs a library that new systems don't have.
  toolsets: { appimage: '1.0.3' },
  linux: {
    target: 'AppImage',
    icon: 'assets/icons/linux',
    category: 'Office',
    // An update replaces the person's file, so the file name has no version.
    // biome-ignore lint/suspicious/noTemplateCurlyInString: filled in by electron-builder
    artifactName: '${name}-${os}-${arch}.${ext}',
    executableName: PROGRAM,
    syncDesktopName: true,
  },
  mac: {
    // People install the `dmg`, and updates need the `zip`. One run makes both architectures, because they share one
    // list of releases.
    target: [
      { target: 'dmg', arch: MAC_KINDS },
      { target: 'zip', arch: MAC_KINDS },
    ],
    icon: 'assets/icons/icon.icns',
    category: 'public.app-category.productivity',
    entitlements,
    entitlementsInherit: entitlements,
    // The texts with which the system asks for permissions. If the person's language has no file, the English one is
    // used.
    extraResources: ['en.lproj', 'fr.lproj'].map((folder) => ({ from: `assets/installer/${folder}`, to: folder })),
    extendInfo: {
      NSMicrophoneUsageDescription: 'Pour vos appels, et pour dicter vos messages.',
      NSCameraUsageDescription: 'Pour vos appels vidéo.',
      NSAudioCaptureUsageDescription: 'Pour les notes de vos réunions, et pour partager votre écran avec le son.',
      NSAppleEventsUsageDescription: 'Pour les commandes lancées dans un terminal ou par Kivo.',
      // Without these types, the system passes no files that are dropped on the application's icon.
      CFBundleDocumentTypes: [
        { CFBundleTypeRole: 'Viewer', LSHandlerRank: 'Alternate', LSItemContentTypes: ['public.data'] },
      ],
    },
  },
  win: { target: 'nsis', icon: 'assets/icons/icon.ico' },
  nsis: {
    oneClick: false,
    allowElevation: false,
    packElevateHelper: false,
    differentialPackage: false,
    createDesktopShortcut: 'always',
    installerLanguages: ['fr_FR', 'en_US'],
  },
}

/** Packs everything except Electron itself. Returns the resources folder of the result. */
export async function packResources(output: string): Promise<string> {
  const electronDist = join(output, 'electron')
  mkdirSync(electronDist, { recursive: true })
  writeFileSync(join(electronDist, 'electron'), '')
  const directories = { ...configuration.directories, output }
  const config = { ...configuration, electronDist, directories, electronLanguages: [] }
  await pack({ projectDir: root, config, linux: ['dir'], publish: 'never' })
  // Without Electron, this file is empty and must not look like the program.
  rmSync(join(output, 'linux-unpacked', PROGRAM))
  rmSync(electronDist, { recursive: true })
  return join(output, 'linux-unpacked', 'resources')
}

/** Installs the native part of the terminals for other Macs, because npm installs only the one for this computer. */
function addMacTerminals(): void {
  const module = join(root, 'node_modules/@lydell/node-pty')
  const missing = MAC_KINDS.filter((kind) => !existsSync(`${module}-darwin-${kind}`))
  if (missing.length === 0) return
  const { version } = JSON.parse(readFileSync(join(module, 'package.json'), 'utf8'))
  const packages = missing.map((kind) => `@lydell/node-pty-darwin-${kind}@${version}`)
  const args = ['install', '--no-save', '--force', '--no-fund', '--no-audit', '--loglevel=error', ...packages]
  const { status } = spawnSync('npm', args, { cwd: root, stdio: ['ignore', 2, 2] })
  if (status !== 0) throw new Error(`Missing for the terminals of other Macs: ${packages.join(', ')}`)
}

/** Returns why Electron is not available for this system, or undefined if it is. Downloads it if necessary. */
async function electronProblem(): Promise<string | undefined> {
  const { version } = JSON.parse(readFileSync(join(root, 'node_modules/electron/package.json'), 'utf8'))
  const { arch, platform } = process
  const checksums = JSON.parse(readFileSync(join(root, 'node_modules/electron/checksums.json'), 'utf8'))
  try {
    await downloadArtifact({ artifactName: 'electron', version, platform, arch, checksums })
    return undefined
  } catch (error) {
    const { message, cause } = error as Error
    const reason = cause instanceof Error ? cause.message : message
    return `Electron ${version} for ${platform}-${arch} is missing and cannot be downloaded (${reason})`
  }
}

async function main(): Promise<void> {
  const { KIVOAI_UPDATE_KEY } = process.env
  // The programs that are started below must not see the key.
  delete process.env.KIVOAI_UPDATE_KEY
  const signer = KIVOAI_UPDATE_KEY ? feedSigner(KIVOAI_UPDATE_KEY, releaseKeys.updates.keys) : undefined
  rmSync(packages, { recursive: true, force: true })
  if (process.platform === 'darwin') addMacTerminals()
  await build({ release: true })
  const problem = await electronProblem()
  if (problem) {
    const resources = await packResources(packages)
    throw new Error(`${problem}, so there is no package yet, only what goes into it: ${relative(root, resources)}`)
  }
  await pack({ projectDir: root, config: configuration, publish: 'never' })
  if (signer) signFeed(packages, signer)
  else console.error('The list of releases is not signed: KIVOAI_UPDATE_KEY is not set.')
}

if (import.meta.main) {
  await main().catch((error: Error) => {
    console.error(error.message)
    process.exit(1)
  })
}
