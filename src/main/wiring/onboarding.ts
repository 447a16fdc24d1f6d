/*
 * Equips the welcome assistant with its window, the sign-in state of the site, the agent's
 * account, and the download and update of the command line tool. The site's sign-in is read from a
 * cookie, while the agent's status comes from the code bridge and is checked by a trial start when
 * it names no version.
 */
import { homedir } from 'node:os'
import { net } from 'electron'

import { KIVO_DL_BASE, PRODUCT_NAME } from '../../shared/config.ts'
import { WELCOME_IPC, WELCOME_PAGE } from '../../shared/onboarding/welcome.ts'
import type { CodeStatus } from '../../shared/site/kivoAI.ts'
import { wt } from '../../shared/texts/welcome.ts'
import { kivoCommand, kivoStarts, kivoUpdate } from '../agent/kivoLauncher.ts'
import type { Application } from '../application.ts'
import * as git from '../onboarding/git.ts'
import { downloadKivoCli } from '../onboarding/kivoDownload.ts'
import { kivoPaths } from '../onboarding/kivoInstall.ts'
import { KIVO_RELEASE_KEYS } from '../onboarding/kivoRelease.ts'
import type { OnboardingDeps } from '../onboarding/onboarding.ts'
import { LocalWindow } from '../windows/localWindow.ts'
import { localWindowBase } from './localWindow.ts'

/** The cookie that the site sets when the person has signed in. */
const SIGNED_IN = 'token'
/**
 * Five minutes, in milliseconds.
 */
const UPDATE_TIMEOUT_MS = 300_000

/** Reads the agent's status. One that can't start counts as missing, so that the assistant offers to install it. */
async function agentStatus({ codeBridge, context }: Application): Promise<CodeStatus> {
  const status = await codeBridge.account.status()
  // A status that carries a version, or says that nothing is installed, is taken as it is. Only an
  // installed agent without a version goes through the slower trial start.
  if (!status.installed || 'version' in status) return status
  const command = kivoCommand(context.installed)
  // Without a command, or when it doesn't start, the agent also counts as signed out.
  return command && (await kivoStarts(command)) ? status : { installed: false, signedIn: false }
}

function watchSignIn({ context }: Application): OnboardingDeps['signIn'] {
  const { cookies } = context.siteSession
  return {
    isSignedIn: async () => (await cookies.get({ url: context.site.origin, name: SIGNED_IN })).length > 0,
    onChange: (listener) => {
      // Kept in a constant because `off` removes a listener only when it gets the same function as
      // `on`.
      const onCookie = (_event: unknown, { name }: { name: string }) => {
        // The event also fires when the cookie is removed, and the listener gets no value. It has
        // to call `isSignedIn` to learn the new state.
        if (name === SIGNED_IN) listener()
      }
      cookies.on('changed', onCookie)
      return () => cookies.off('changed', onCookie)
    },
  }
}

/** Returns false in a test run, unless the test is about the assistant. */
function opensByItself({ KIVOAI_DESKTOP_TEST, KIVOAI_DESKTOP_ONBOARDING }: NodeJS.ProcessEnv): boolean {
  // A normal run gives true. With the test variable at '1', the result depends on the second
  // variable being '1'.
  return KIVOAI_DESKTOP_TEST !== '1' || KIVOAI_DESKTOP_ONBOARDING === '1'
}

export function onboardingDeps(application: Application): OnboardingDeps {
  const { codeBridge, context, gestures, installQueue, platform, quickWindow, settingsFlow, shortcuts, windows } =
    application
  const { dataFolder, installed, lang, paths, settings } = context
  const base = localWindowBase(application)
  return {
    lang,
    platform: process.platform,
    installed,
    dataFolder,
    installFolder: kivoPaths(process.platform, process.env, homedir()).bin,
    autoOpen: opensByItself(process.env),
    colors: base.colors,
    // The order of the spreads matters: the entries after them replace the shared ones, so the
    // welcome page gets its own bridge script instead of the one in `base`.
    window: (content) =>
      new LocalWindow({
        ...base,
        ...content,
        bridgeScript: paths.welcomeBridgeScript,
        page: WELCOME_PAGE,
        channel: WELCOME_IPC.state,
        title: wt(lang, 'welcome.window', { product: PRODUCT_NAME }),
        size: { width: 880, height: 640, minWidth: 780, minHeight: 600 },
      }),
    windows,
    gestures,
    signIn: watchSignIn(application),
    agentAccount: { status: () => agentStatus(application), signIn: () => codeBridge.account.signIn() },
    git,
    installQueue,
    download: (dir) =>
      downloadKivoCli({
        dlBase: KIVO_DL_BASE,
        keys: KIVO_RELEASE_KEYS,
        platform: process.platform,
        arch: process.arch,
        dir,
        // `cache` comes after `init` and so overrides it: downloads bypass the HTTP cache, and an
        // old copy can't stand in for the current file.
        fetch: (url, init) => net.fetch(url, { ...init, cache: 'no-store' }),
      }),
    updateAgent: () => {
      // Looked up at each call, since the assistant may have installed the agent after these deps
      // were built. Without a command the result is undefined and no update starts.
      const command = kivoCommand(installed)
      return command ? kivoUpdate(command, UPDATE_TIMEOUT_MS) : undefined
    },
    settings,
    settingsFlow,
    shortcuts,
    quickWindow,
    openExternal: platform.openExternal,
    copyText: platform.copyText,
  }
}
