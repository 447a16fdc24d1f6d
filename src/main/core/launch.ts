import { join, resolve } from 'node:path'
import { OPEN_FOLDER_RATE, OPEN_FOLDER_SWITCH, openFolderArg, readOpenFolderData } from '../../shared/app/openFolder.ts'
import { PRODUCT_NAME } from '../../shared/config.ts'
import { ATTACH_SWITCH, attachArgs, MAX_ATTACH_PATHS, readAttachData } from '../../shared/core/attach.ts'
import { deepLinkFromArgv } from '../../shared/core/deepLink.ts'
import { ICON_TASK_ARG, type LaunchTask, readTaskData, TASK_SWITCH, taskArg } from '../../shared/core/iconTasks.ts'
import type { Site } from '../../shared/site/site.ts'

/** What a launch asks for on its command line. */
interface LaunchWishes {
  readonly link: string | undefined
  readonly folder: string | undefined
  readonly files: readonly string[]
  readonly task: LaunchTask | undefined
}

/** Reads what the command line asks for. With a link, all switches are ignored. */
export function readWishes(argv: readonly string[]): LaunchWishes {
  const link = deepLinkFromArgv(argv)
  if (link !== undefined) return { link, folder: undefined, files: [], task: undefined }
  return { link, folder: openFolderArg(argv), files: attachArgs(argv), task: taskArg(argv) }
}

interface InstanceData {
  openFolder?: string
  attach?: readonly string[]
  task?: LaunchTask
}

/**
 * Returns what this launch hands to the instance that already runs. Electron hands over the arguments as well, but may
 * reorder them, so that values are separated from their switches.
 */
export function instanceData({ folder, files, task }: LaunchWishes): InstanceData | undefined {
  if (folder === undefined && files.length === 0 && task === undefined) return undefined
  return {
    ...(folder === undefined ? {} : { openFolder: folder }),
    ...(files.length === 0 ? {} : { attach: files }),
    ...(task === undefined ? {} : { task }),
  }
}

const WISHES = ['--hidden', OPEN_FOLDER_SWITCH, ATTACH_SWITCH, TASK_SWITCH]

/**
 * Returns the arguments for the next start. They keep the switches for Electron, but not what this start had to open.
 */
export function nextArguments(argv: readonly string[], installed: boolean, wanted: readonly string[]): string[] {
  const isWish = (argument: string) => WISHES.some((name) => argument.toLowerCase().startsWith(name))
  const forPlatform = argv.filter((argument) => argument.startsWith('--') && !isWish(argument))
  return [...(installed ? [] : argv.slice(1, 2)), ...forPlatform, ...wanted]
}

/** Returns true when the application was started without Chromium's sandbox. */
export const startsUnsandboxed = (argv: readonly string[]) => argv.includes('--no-sandbox')

/** Returns the folder of all of the application's state. Tests and developers override it to protect the person's. */
export function userDataFolder(
  environment: Readonly<Record<string, string | undefined>>,
  appData: string,
  installed: boolean,
): string {
  const chosen = environment.KIVOAI_DESKTOP_USER_DATA
  if (chosen) return resolve(chosen)
  return join(appData, installed ? PRODUCT_NAME : `${PRODUCT_NAME} (développement)`)
}

/** What is decided before Electron is ready, and stays the same as long as the process runs. */
export interface Launched {
  readonly installed: boolean
  readonly site: Site
  /** The page that gives a developer access to the staging site. The first window loads it before the site. */
  readonly gateUrl: string | undefined
  readonly handOver: HandOver
}

/**
 * Passes on what the system and later launches hand to the application. Each kind is queued until its receiver is set.
 * The receiver first gets the queue and what this process was started with, and then each new item at once.
 */
export class HandOver {
  /** Shows the application when a later launch brings nothing to open. */
  showMain: (() => void) | undefined

  readonly #own: LaunchWishes
  readonly #links: string[] = []
  readonly #folders: string[] = []
  readonly #files: string[] = []
  #task: LaunchTask | undefined
  #receiveLink: ((link: string) => void) | undefined
  #receiveFolder: ((folder: string) => void) | undefined
  #receiveFiles: ((paths: readonly string[]) => void) | undefined
  #receiveTask: ((task: LaunchTask) => void) | undefined

  constructor(own: LaunchWishes) {
    this.#own = own
  }

  onLink(link: string): void {
    if (this.#receiveLink) this.#receiveLink(link)
    else this.#links.push(link)
  }

  onOpenFolder(folder: string): void {
    if (this.#receiveFolder) this.#receiveFolder(folder)
    else if (this.#folders.length < OPEN_FOLDER_RATE.max) this.#folders.push(folder)
  }

  onAttach(paths: readonly string[]): void {
    if (paths.length === 0) return
    if (this.#receiveFiles) this.#receiveFiles(paths)
    else this.#files.push(...paths.slice(0, MAX_ATTACH_PATHS - this.#files.length))
  }

  onTask(task: LaunchTask): void {
    if (this.#receiveTask) this.#receiveTask(task)
    else this.#task = task
  }

  /** Acts on the first thing that another launch brings, in this order: link, files, task, folder. */
  secondLaunch(argv: readonly string[], data: unknown): void {
    const wishes = readWishes(argv)
    const handedFiles = readAttachData(data)
    const files = handedFiles.length > 0 ? handedFiles : wishes.files
    const task = readTaskData(data) ?? wishes.task
    const folder = readOpenFolderData(data) ?? wishes.folder
    if (wishes.link !== undefined) this.onLink(wishes.link)
    else if (files.length > 0) this.onAttach(files)
    else if (task) this.onTask(task)
    else if (folder) this.onOpenFolder(folder)
    else this.showMain?.()
  }

  receiveLinks(receive: (link: string) => void): void {
    this.#receiveLink = receive
    const waiting = this.#links.splice(0)
    if (this.#own.link !== undefined) waiting.push(this.#own.link)
    for (const link of waiting) receive(link)
  }

  receiveFolders(receive: (folder: string) => void): void {
    this.#receiveFolder = receive
    const waiting = this.#folders.splice(0)
    if (this.#own.folder !== undefined) waiting.unshift(this.#own.folder)
    for (const folder of waiting) receive(folder)
  }

  receiveFiles(receive: (paths: readonly string[]) => void): void {
    this.#receiveFiles = receive
    const waiting = [...this.#own.files, ...this.#files.splice(0)]
    if (waiting.length > 0) receive(waiting)
  }

  receiveTasks(receive: (task: LaunchTask) => void): void {
    this.#receiveTask = receive
    const task = this.#own.task ?? this.#task
    this.#task = undefined
    if (task) receive(task)
  }

  /** Passes everything that arrives from here on to the next start, because this process is about to end. */
  leaveToNextStart(start: (args: readonly string[]) => void): void {
    this.showMain = () => start([])
    this.#receiveLink = (link) => start([link])
    this.#receiveFolder = (folder) => start([`${OPEN_FOLDER_SWITCH}=${folder}`])
    this.#receiveFiles = (paths) => start(paths.map((path) => `${ATTACH_SWITCH}=${path}`))
    this.#receiveTask = (task) => start([ICON_TASK_ARG[task]])
  }
}
