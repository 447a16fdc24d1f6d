import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { PanelReply } from '../../shared/panels/events.ts'
import { newFolder } from '../core/testFolder.ts'
import { connId, replacer, snapshotsCount, type TestPage, testPanels } from './fixture.ts'

/**
 * A randomised test. The agent and the person change files in one folder, and then the person abandons all changes of
 * the agent. Each line of a file says who wrote it: "P7 …" is the person's, "A7 …" the agent's. `SEED=123 RUNS=1`
 * repeats one game.
 */
const FIRST = Number(process.env.SEED ?? 1)
const RUNS = Number(process.env.RUNS ?? 8)
const STEPS = 14

const CONN = connId('a')
/** The watcher's reports about one action follow each other in less time than this. */
const QUIET_MS = 250

function git(dir: string, ...args: string[]): string {
  const config = ['-c', 'user.name=a', '-c', 'user.email=a@b', '-c', 'init.defaultBranch=main']
  return execFileSync('git', ['-C', dir, ...config, ...args], { encoding: 'utf8', stdio: 'pipe' })
}

type Kind = 'editor' | 'explorer' | 'search' | 'git'

class Game {
  readonly log: string[] = []
  readonly #random: () => number
  readonly #panels: ReturnType<typeof testPanels>
  readonly #pages: Record<Kind, TestPage>
  readonly #colleague: string
  /** The person's lines that must be in the folder at the end, by name. Each has the texts that it may have. */
  readonly #lines = new Map<string, string[]>()
  /** The agent's lines that the person restored from a commit. They may stay. */
  readonly #adopted = new Set<string>()
  #count = 0
  #word = 0
  #trusted = true

  constructor(seed: number) {
    let state = seed * 7919
    this.#random = () => {
      state = (Math.imul(state, 1103515245) + 12345) >>> 0
      return (state >>> 8) / 2 ** 24
    }
    const text = () => this.#text('P', 4)
    const files = {
      '.gitignore': 'mark-*\n',
      'a.txt': text(),
      'b.txt': text(),
      'src/c.txt': text(),
      'src/deep/d.txt': text(),
      'shared.txt': text(),
    }
    this.#panels = testPanels(files, {
      startSearch: replacer,
      trashItem: async (path) => rmSync(path, { recursive: true }),
      trust: { isTrusted: () => this.#trusted },
    })
    const { folder } = this.#panels
    const server = newFolder('server')
    this.#colleague = join(newFolder('colleague'), 'clone')
    git(server, 'init', '-q', '--bare')
    git(folder, 'init', '-q')
    git(folder, 'add', '.')
    git(folder, 'commit', '-qm', 'a')
    git(folder, 'remote', 'add', 'origin', server)
    git(folder, 'push', '-qu', 'origin', 'main')
    git(folder, 'branch', 'other')
    git(dirname(this.#colleague), 'clone', '-q', server, this.#colleague)
    const mount = (kind: Kind) => this.#panels.mount(kind).page
    this.#pages = { editor: mount('editor'), explorer: mount('explorer'), search: mount('search'), git: mount('git') }
    this.#look()
  }

  stop(): void {
    this.#panels.panels.shutdown()
  }

  /** Returns the baselines of the files that the agent changed, as lines. Undefined means an unknown baseline. */
  async #earlier(): Promise<Map<string, string[] | undefined>> {
    const reply = await this.#ask('explorer', 'decorations', {})
    const earlier = new Map<string, string[] | undefined>()
    for (const path of ((reply.ok ? reply.value : { agent: [] }) as { agent: string[] }).agent) {
      const version = await this.#ask('editor', 'baseline', { path, source: 'agent' })
      const { available, text } = (version.ok ? version.value : {}) as { available?: boolean; text?: string }
      earlier.set(path, available ? text?.split('\n') : undefined)
    }
    return earlier
  }

  /** Returns the names of the lines that are in the folder or in a baseline. */
  #alive(earlier: ReadonlyMap<string, string[] | undefined>): Set<string> {
    const lines = [...earlier.values()].flatMap((version) => version ?? [])
    return new Set([...this.#standing().keys(), ...lines.map((line) => line.split(' ')[0] ?? '')])
  }

  // Chance

  #below(count: number): number {
    return Math.floor(this.#random() * count)
  }

  #one<Item>(items: readonly Item[]): Item | undefined {
    return items[this.#below(items.length)]
  }

  #line(who: 'A' | 'P'): string {
    this.#count += 1
    return `${who}${this.#count} mot${this.#word}`
  }

  #text(who: 'A' | 'P', count: number): string {
    return Array.from({ length: count }, () => `${this.#line(who)}\n`).join('')
  }

  // The folder

  #files(): string[] {
    const entries = readdirSync(this.#panels.folder, { recursive: true, withFileTypes: true })
    return entries
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name).slice(this.#panels.folder.length + 1))
      .filter((path) => !path.startsWith('.git'))
      .sort()
  }

  #folders(): string[] {
    return [...new Set(this.#files().map((path) => dirname(path)))].filter((path) => path !== '.').sort()
  }

  #read(path: string): string[] {
    return readFileSync(join(this.#panels.folder, path), 'utf8').split('\n').filter(Boolean)
  }

  #write(path: string, lines: readonly string[]): void {
    mkdirSync(dirname(join(this.#panels.folder, path)), { recursive: true })
    writeFileSync(join(this.#panels.folder, path), lines.map((line) => `${line}\n`).join(''))
  }

  /**
   * Returns the person's lines in the folder, by name. `path` is the last file with the line, `copies` its texts in all
   * files.
   */
  #standing(): Map<string, { line: string; path: string; copies: string[] }> {
    const found = new Map<string, { line: string; path: string; copies: string[] }>()
    for (const path of this.#files()) {
      for (const line of this.#read(path).filter((one) => one.startsWith('P'))) {
        const name = line.split(' ')[0] ?? ''
        found.set(name, { line, path, copies: [...(found.get(name)?.copies ?? []), line] })
      }
    }
    return found
  }

  /** Returns the names of the agent's lines in a file. */
  #agents(path: string): string[] {
    const lines = this.#read(path).filter((line) => line.startsWith('A'))
    return lines.map((line) => line.split(' ')[0] ?? '')
  }

  #look(): void {
    for (const [name, { line }] of this.#standing()) this.#lines.set(name, [line])
  }

  /** Waits until the watcher has reported all changes so far. */
  async #heard(): Promise<void> {
    const { events } = this.#pages.explorer
    const mark = join(this.#panels.folder, `mark-${++this.#count}`)
    writeFileSync(mark, '')
    rmSync(mark)
    const isTold = () => events.some((event) => JSON.stringify(event).includes(`mark-${this.#count}"`))
    for (const end = Date.now() + 20_000; !isTold(); await wait(20)) assert.ok(Date.now() < end, 'the disk is silent')
    await wait(QUIET_MS)
  }

  // The person

  #ask(kind: Kind, op: string, args: object): Promise<PanelReply> {
    return this.#panels.ask(this.#pages[kind], op, args)
  }

  /**
   * Runs a random action of the person in the panels, and notes which of their lines it created, changed or deleted.
   */
  async #person(): Promise<void> {
    const known = await this.#earlier()
    const [before, alive] = [this.#standing(), this.#alive(known)]
    const agents = new Map(this.#files().map((path) => [path, this.#agents(path)]))
    const [name, run] = this.#one(Object.entries(this.#deeds)) ?? ['', async () => '']
    const what = await run()
    const after = this.#standing()
    for (const path of /^(?:switches|discards)$/.test(name) ? this.#files() : []) {
      for (const line of this.#agents(path)) if (!agents.get(path)?.includes(line)) this.#adopted.add(line)
    }
    const earlier = await this.#earlier()
    const left = this.#alive(earlier)
    // If the person deletes a file with an unknown baseline, any line that is in no file may have been in that
    // baseline.
    const endsUnknown = [...known].some(([path, version]) => !version && !earlier.has(path))
    for (const key of endsUnknown ? [...this.#lines.keys()] : alive) if (!left.has(key)) this.#lines.delete(key)
    // Git can restore a file that the agent moved, so its lines exist twice. The person may then delete their own copy
    // while the agent's stays.
    const hadCopies = ([key, { copies }]: [string, { copies: string[] }]) =>
      copies.length > 1 && copies.length > (after.get(key)?.copies.length ?? 0)
    const ended = new Set([...before].filter(hadCopies).map(([key]) => key))
    for (const key of ended) this.#lines.delete(key)
    for (const [key, { line, path, copies }] of after) {
      if (ended.has(key) || before.get(key)?.line === line) continue
      // If the person deleted the other copy of a line, its texts are still in the baselines.
      const started = [...known.values()].flatMap((version) => version ?? [])
      const old = this.#lines.get(key) ?? started.filter((text) => text.startsWith(`${key} `))
      // If the person edited a line that the agent had written or moved, abandoning may undo the edit. Both texts are
      // allowed, and those of other copies, which may be all that stays.
      this.#lines.set(
        key,
        old.length === 0 || !earlier.get(path) || earlier.get(path)?.includes(line) ? [line] : [...old, ...copies],
      )
    }
    // If the person deleted their only copy of a line, abandoning can bring back an older text from a baseline.
    const lines = [...earlier.values()].flatMap((version) => version ?? [])
    for (const key of before.keys()) {
      const old = after.has(key) ? undefined : this.#lines.get(key)
      if (old) this.#lines.set(key, [...old, ...lines.filter((text) => text.startsWith(`${key} `))])
    }
    this.log.push(`person ${name} ${what}`)
    await this.#heard()
    if (process.env.DEBUG) this.log.push(`    ${JSON.stringify([...(await this.#earlier())])}`)
  }

  async #save(change: (lines: string[]) => void): Promise<string> {
    const path = this.#one(this.#files())
    if (path === undefined) return 'nothing'
    const reply = await this.#ask('editor', 'read', { path })
    const { fingerprint, text } = (reply.ok ? reply.value : {}) as { fingerprint?: string; text?: string }
    const lines = (text ?? '').split('\n').slice(0, -1)
    change(lines)
    const edited = lines.map((line) => `${line}\n`).join('')
    const saved = await this.#ask('editor', 'write', { path, text: edited, encoding: 'utf8', expected: fingerprint })
    assert.ok(saved.ok, JSON.stringify(saved))
    return path
  }

  readonly #deeds: Readonly<Record<string, () => Promise<string>>> = {
    writes: () => this.#save((lines) => lines.splice(this.#below(lines.length + 1), 0, this.#line('P'))),
    appends: () => this.#save((lines) => lines.push(this.#line('P'), this.#line('P'))),
    changes: () =>
      this.#save((lines) => {
        const at = this.#below(lines.length)
        if (lines[at]?.startsWith('P')) lines[at] += ' changed'
      }),
    makes: async () => {
      const path = `person-${++this.#count}.txt`
      await this.#ask('explorer', 'createFile', { path })
      return path
    },
    renames: async () => {
      const path = this.#one([...this.#files(), ...this.#folders()]) ?? ''
      const reply = await this.#ask('explorer', 'rename', { path, name: `renamed-${++this.#count}` })
      return `${path} ${JSON.stringify(reply)}`
    },
    trashes: async () => {
      const path = this.#one([...this.#files(), ...this.#folders()]) ?? ''
      await this.#ask('explorer', 'trash', { path })
      return path
    },
    replaces: async () => {
      const query = { query: `mot${this.#word}`, replace: `mot${++this.#word}`, wholeWord: true }
      const files = this.#files().map((path) => ({
        path,
        targets: this.#read(path).flatMap((line, at) => {
          const col = line.indexOf(query.query)
          return col < 0 ? [] : { line: at + 1, col, text: query.query }
        }),
      }))
      return JSON.stringify(await this.#ask('search', 'replace', { query, files }))
    },
    commits: async () => JSON.stringify(await this.#ask('git', 'gitCommit', { message: 'm', all: true })),
    pulls: async () => {
      appendFileSync(join(this.#colleague, 'shared.txt'), `${this.#line('P')}\n`)
      git(this.#colleague, 'commit', '-qam', 'c')
      git(this.#colleague, 'push', '-q')
      return JSON.stringify(await this.#ask('git', 'gitPull', {}))
    },
    switches: async () => {
      const name = git(this.#panels.folder, 'branch', '--show-current').trim() === 'main' ? 'other' : 'main'
      return name + JSON.stringify(await this.#ask('git', 'gitSwitch', { name }))
    },
    discards: async () => {
      const changed = git(this.#panels.folder, 'diff', '--name-only').split('\n').filter(Boolean)
      const path = this.#one(changed)
      return path === undefined ? '' : path + JSON.stringify(await this.#ask('git', 'gitDiscard', { paths: [path] }))
    },
  }

  /** Changes a file as the person does in another program, while the agent is idle or waits for an answer. */
  async #outside(): Promise<void> {
    const path = this.#one(this.#files())
    if (path === undefined) return
    const line = this.#line('P')
    const lines = this.#read(path)
    lines.splice(this.#below(lines.length + 1), 0, line)
    this.#write(path, lines)
    this.#lines.set(line.split(' ')[0] ?? '', [line])
    this.log.push(`person outside ${path}`)
    await this.#heard()
    if (process.env.DEBUG) this.log.push(`    ${JSON.stringify([...(await this.#earlier())])}`)
  }

  // The agent

  #tell(update: object): void {
    const params = { update: { sessionUpdate: 'tool_call', toolCallId: 'tool', ...update } }
    this.#panels.panels.agentMessage(CONN, { method: 'session/update', params })
  }

  async #agent(): Promise<void> {
    const { folder } = this.#panels
    const path = this.#one(this.#files())
    const place = this.#one(this.#folders())
    const name = `agent-${++this.#count}`
    const edit = (change: (lines: string[]) => void) => {
      if (path === undefined) return
      const lines = this.#read(path)
      change(lines)
      if (this.#below(2) === 0)
        this.#tell({ toolCallId: name, kind: 'edit', locations: [{ path: join(folder, path) }] })
      this.#write(path, lines)
    }
    const deeds: Readonly<Record<string, () => void>> = {
      writes: () => edit((lines) => lines.splice(this.#below(lines.length + 1), 0, this.#line('A'))),
      appends: () => edit((lines) => lines.push(this.#line('A'))),
      replaces: () => edit((lines) => lines.splice(this.#below(lines.length), 1, this.#line('A'))),
      cuts: () => edit((lines) => lines.splice(this.#below(lines.length), 2)),
      rewrites: () => edit((lines) => lines.splice(0, lines.length, this.#line('A'), this.#line('A'))),
      makes: () => this.#write(this.#below(2) ? `${name}/new.txt` : `${name}.txt`, [this.#line('A'), this.#line('A')]),
      deletes: () => path !== undefined && rmSync(join(folder, path)),
      moves: () => path !== undefined && renameSync(join(folder, path), join(folder, `${name}.txt`)),
      'deletes folder': () => place !== undefined && rmSync(join(folder, place), { recursive: true }),
      'moves folder': () => place !== undefined && renameSync(join(folder, place), join(folder, name)),
    }
    const [deed, run] = this.#one(Object.entries(deeds)) ?? ['', () => {}]
    run()
    this.log.push(`agent ${deed} ${deed.endsWith('folder') ? place : path} (${name})`)
    await this.#heard()
    if (process.env.DEBUG) this.log.push(`    ${JSON.stringify([...(await this.#earlier())])}`)
  }

  /** The agent asks for permission. The person changes files before they answer. */
  async #question(): Promise<void> {
    const { folder, panels } = this.#panels
    const id = `question-${++this.#count}`
    const locations = [{ path: join(folder, this.#one(this.#files()) ?? `${id}.txt`) }]
    const toolCall = { toolCallId: id, kind: this.#one(['edit', 'execute']), locations }
    const options = ['allow_once', 'reject_once'].map((kind) => ({ optionId: kind, kind }))
    this.#tell({ status: 'completed' })
    this.#tell({ ...toolCall, status: 'pending' })
    panels.agentMessage(CONN, { method: 'session/request_permission', id, params: { toolCall, options } })
    this.log.push(`agent asks for ${locations[0]?.path}`)
    // Even the shorter pause is longer than the resolution of file times, as with a real person.
    await wait(this.#below(2) ? 20 : 2000)
    for (let acts = 1 + this.#below(3); acts > 0; acts--) await (this.#below(3) ? this.#outside() : this.#person())
    const optionId = this.#one(['allow_once', 'allow_once', 'reject_once'])
    panels.pageMessage(CONN, { id, result: { outcome: { outcome: 'selected', optionId } } })
    this.log.push(`person answers ${optionId}`)
    if (optionId === 'allow_once') await this.#agent()
    this.#tell({ toolCallId: id, status: optionId === 'allow_once' ? 'completed' : 'failed' })
    this.#tell({ status: 'in_progress' })
  }

  async play(): Promise<void> {
    await snapshotsCount(join(this.#panels.dataFolder, 'code-snapshots'))
    for (const page of Object.values(this.#pages)) await this.#panels.panels.call(page.id, { op: 'ready' })
    for (let turn = 1, step = 0; step < STEPS; turn++) {
      const snapshot = this.#one(['in time', 'late', 'none'] as const)
      this.log.push(`turn, snapshot ${snapshot}`)
      this.#trusted = snapshot !== 'none'
      this.#panels.panels.pageMessage(CONN, { method: 'session/prompt', id: turn })
      if (snapshot !== 'late') await wait(1500)
      this.#trusted = true
      this.#tell({ kind: 'execute', status: 'in_progress' })
      for (const end = step + 2 + this.#below(5); step < end; step++) {
        const chance = this.#below(8)
        await (chance === 0 ? this.#question() : chance < 3 ? this.#person() : this.#agent())
      }
      this.#tell({ status: 'completed' })
      this.#panels.panels.agentMessage(CONN, { id: turn, result: {} })
      this.log.push('turn ends')
      await wait(this.#below(2) ? 2500 : 600)
      for (let acts = this.#below(3); acts > 0; acts--) await (this.#below(2) ? this.#person() : this.#outside())
    }
  }

  async abandon(): Promise<void> {
    const before = this.#standing()
    const reply = await this.#ask('explorer', 'decorations', {})
    const { agent } = (reply.ok ? reply.value : { agent: [] }) as { agent: string[] }
    const refused: string[] = []
    for (const path of agent) {
      const answer = await this.#ask('editor', 'revert', { path })
      this.log.push(`abandons ${path} ${JSON.stringify(answer)}`)
      if (!answer.ok) refused.push(path)
    }
    const after = this.#standing()
    for (const [name, texts] of this.#lines) {
      const { line, copies = [] } = after.get(name) ?? {}
      // A file that can't be abandoned stays as it is. An older copy of its lines can then come back in another file.
      const isLeft = refused.length > 0 && [undefined, line].includes(before.get(name)?.line)
      const stands = copies.some((copy) => texts.includes(copy))
      assert.ok(isLeft || stands, `${name} is ${line}, not ${texts.join(' or ')}`)
    }
    for (const path of this.#files()) {
      const agents = this.#agents(path).filter((line) => !this.#adopted.has(line))
      assert.ok(refused.includes(path) || agents.length === 0, `${path} still has ${agents}`)
    }
    this.refused = refused.length
    this.abandoned = agent.length
  }

  refused = 0
  abandoned = 0
}

/** Plays one game. Returns the error with a log of all steps, or undefined if all went well. */
async function play(seed: number): Promise<string | undefined> {
  const game = new Game(seed)
  try {
    await game.play()
    await game.abandon()
    if (process.env.SEED) console.log(seed, game.abandoned, game.refused)
    return undefined
  } catch (error) {
    return `SEED=${seed}: ${(error as Error).message}\n  ${game.log.join('\n  ')}`
  } finally {
    game.stop()
  }
}

test('whatever both did, abandoning takes the agent’s lines and none of the person’s', async () => {
  const failures = await Promise.all(Array.from({ length: RUNS }, (_, at) => play(FIRST + at)))
  assert.equal(failures.filter(Boolean).join('\n\n'), '')
})
