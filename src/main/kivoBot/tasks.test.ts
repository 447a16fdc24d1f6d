/*
 * Runs offers from arrival to result against real child processes of the development agent. `desk`
 * wires `KivoBotOffers` to an `OfferRunner` and puts closures in the place of the service and the
 * person. A test usually calls `onOffer`, waits for the `accepted` frame, calls `onGo`, waits for
 * the agent's question and allows it. It then reads what happened from the arrays that the
 * closures fill, such as `sent`, `told` and `presented`. The desks have separate project folders,
 * but share the temporary folder `home` and the agent's data folder in it.
 */
import assert from 'node:assert/strict'
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { CHILD_OPTIONS } from '../core/killTree.ts'
import { accountHash, offerHash } from './kivoBotKeys.ts'
import { KivoBotOffers, type KivoBotOffersDeps } from './kivoBotOffers.ts'
import { OfferRunner } from './kivoBotRun.ts'
import type { NodeFrame, NodeOffer } from './nodeMessages.ts'

/**
 * The path is resolved because the temporary folder can lie behind a symbolic link, as on macOS.
 * Otherwise the same folder could have two different paths in a comparison.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-tasks-')))
after(() => rmSync(home, { recursive: true, force: true }))

/**
 * Starts from the folder of this module, so the tests find the agent from any working directory.
 */
const AGENT = join(import.meta.dirname, '../../../dev/agent/kivo')

/**
 * The hash is taken from the finished offer, so a test that changes a field afterwards must
 * compute it again, as `arrive` does below. `expiresAt` counts in seconds, not milliseconds, and
 * lies ten minutes ahead, longer than any wait here.
 */
function offerOf(prompt: string): NodeOffer {
  const offer: Omit<NodeOffer, 'account' | 'sha256'> = {
    offerId: crypto.randomUUID(),
    title: 'Une tâche',
    prompt,
    origin: 'fil',
    mode: 'ask',
    workspaceId: 'w_dev',
    expiresAt: Date.now() / 1000 + 600,
  }
  return { ...offer, account: accountHash('u_1'), sha256: offerHash(offer) }
}

type Answer = Awaited<ReturnType<KivoBotOffersDeps['approvals']['offer']>>

/**
 * Runs tasks with the development agent, a person who launches every offer, and a service whose answers the test gives.
 */
function desk(t: TestContext, ...words: string[]) {
  const folder = mkdtempSync(join(home, 'projet-'))
  const sent: NodeFrame[] = []
  // `link` and `person` are objects so that a test can change them after it has destructured the
  // desk. A plain boolean would be copied, and the closures would go on seeing the old value.
  const link = { isThere: true }
  const person = { isFocused: true, sees: [] as number[] }
  const told: string[] = []
  /** What the person answers before they launch the offers. */
  const answers: (Answer | Promise<Answer>)[] = []
  const presented: string[] = []
  const children: ChildProcessWithoutNullStreams[] = []
  /** The agent's questions that are on screen. */
  const questions = new Map<string, { allow(): void; withdraw(): void }>()
  const runner = new OfferRunner({
    findKivo: () => ({ file: AGENT, args: [] }),
    readKivoVersion: async () => '0.7.0',
    readKivoStatus: async () => ({ state: 'ready', userId: 'u_1', version: '0.7.0', workspace: '', access: '' }),
    canPinFolder: async () => true,
    spawnAgent: ({ file }, cwd, workspace = '') => {
      // Each word switches on one behaviour of the agent: `desk(t, 'grandchild')` gives
      // `--with=quick --with=grandchild`, followed by the `acp` command and its options.
      const args = ['quick', ...words].map((word) => `--with=${word}`)
      const env = { ...process.env, KIVO_DATA_DIR: join(home, 'data'), LANGUAGE: 'fr' }
      const child = spawn(file, [...args, 'acp', '--pin-folder', '--workspace', workspace], {
        ...{ ...CHILD_OPTIONS, cwd, env, stdio: 'pipe' },
      })
      // Kept so that a test can count the agents that were started and wait for their end.
      children.push(child)
      return child
    },
    approvals: {
      permission: ({ connId, params }, answer, withdrawn = () => {}) => {
        const offered = (params as { options: { optionId: string; kind: string }[] }).options
        const once = offered.find(({ kind }) => kind === 'allow_once')?.optionId ?? ''
        // `delete` returns true only for a question that is still there, so a question is either
        // allowed or withdrawn, and only once. A late `allow` after a withdrawal does nothing.
        const settle = (act: () => void) => () => {
          if (questions.delete(connId)) act()
        }
        const ids = offered.map(({ optionId }) => optionId)
        questions.set(connId, { allow: settle(() => answer(once, ids)), withdraw: settle(withdrawn) })
      },
      dropConn: (connId) => questions.get(connId)?.withdraw(),
    },
    askingPage: (accepted) => accepted,
    notices: { permission: () => {}, permissionAnswered: () => {} },
  })
  // Runs after a failed test too, so no agent goes on working once its test is over.
  t.after(() => runner.killNow())
  const offers = new KivoBotOffers({
    owner: () => 1,
    lifecycle: { showMain: () => {} },
    showWindow: (owner) => person.sees.push(owner),
    windowFocused: () => person.isFocused,
    pickFolder: async () => folder,
    checkFolder: async (path) => path,
    ensureTrust: async () => 'trusted',
    notify: () => {},
    approvals: {
      offer: async ({ folder, offerId }) => {
        presented.push(offerId)
        // Answers that the test prepared are used up first, in order. After that the default
        // applies: an offer without a folder gets `pick`, and one with a folder gets `launch`.
        return answers.shift() ?? (folder ? 'launch' : 'pick')
      },
      dropConn: () => {},
    },
    runner,
    // `push` returns the new length, so a sent frame gives true. Without a connection the result
    // is false and nothing is recorded.
    send: (frame) => link.isThere && sent.push(frame) > 0,
    tell: (why, isReply) => told.push(isReply ? `${why} at once` : why),
    onChange: () => {},
  })
  // A frame with a code is shown with it, for example `failed cancelled`. Before the first frame
  // the result is undefined.
  const last = () => sent.map((frame) => ('code' in frame ? `${frame.t} ${frame.code}` : frame.t)).at(-1)
  // `waitFor` repeats the check as long as it throws. The limit is generous because real processes
  // have to start.
  const soon = (isSo: () => boolean) => t.waitFor(() => assert.ok(isSo()), { timeout: 15_000 })
  const accepted = () => soon(() => last() === 'accepted')
  const asked = () => soon(() => questions.size > 0)
  const over = () => soon(() => offers.active === undefined)
  const allow = () => [...questions.values()][0]?.allow()
  return {
    ...{ folder, sent, link, person, children, questions, runner, offers, told, answers, presented },
    ...{ last, soon, accepted, asked, allow, over },
  }
}

test('an offer that nobody answered, or that could not be accepted, goes on waiting', async (t) => {
  const { accepted, answers, link, offers, presented, sent, soon, told } = desk(t)
  const offer = offerOf('écris a.md a')
  answers.push('unanswered')
  link.isThere = false
  offers.onOffer(offer)
  await soon(() => told.length > 0)
  // The prepared answer serves only the first of the three presentations, and the other two get
  // the default answers. The launch then fails for lack of a connection, and the offer is still
  // counted as waiting.
  assert.deepEqual([told, sent, offers.count, presented.length], [['offline at once'], [], 1, 3])
  link.isThere = true
  offers.onReady()
  await accepted()
  offers.stopActive()
})

test('the person can open the next offer while a task runs, and loses nothing by launching it too early', async (t) => {
  const { accepted, allow, asked, offers, presented, sent, soon, told } = desk(t)
  const [first, second] = [offerOf('écris a.md a'), offerOf('écris b.md b')]
  offers.onOffer(first)
  await accepted()
  offers.onGo(first.offerId)
  await asked()
  offers.onOffer(second)
  assert.notEqual(presented.at(-1), second.offerId, 'it does not come by itself')
  await offers.show()
  // The launch is refused as `busy`, but the count stays at 1, so the offer isn't lost.
  assert.deepEqual([told, presented.at(-1), offers.count], [['busy at once'], second.offerId, 1])
  allow()
  // The three frames are the first offer's acceptance, its result, and the second offer's
  // acceptance, which follows without another call from the test.
  await soon(() => sent.length === 3)
  assert.deepEqual(sent.at(-1), { ...sent[0], offer_id: second.offerId, sha256: second.sha256 })
  offers.stopActive()
})

test('the person who wants to see what waits is led to the window that asks already', async (t) => {
  const { answers, offers, person, presented } = desk(t)
  // The promise stays open, so the offer is still on screen when `show` is called the second time.
  const answer = Promise.withResolvers<Answer>()
  answers.push(answer.promise)
  await offers.show()
  offers.onOffer(offerOf('écris a.md a'))
  await offers.show()
  assert.deepEqual([person.sees, presented.length], [[1], 1])
  answer.resolve('refuse')
})

test('an offer that ran out before it was launched is told', async (t) => {
  const { answers, offers, person, presented, sent, told } = desk(t)
  const arrive = () => {
    // The offer runs out after 200 ms, so each wait of 250 ms below ends after that.
    const offer = { ...offerOf('écris a.md a'), expiresAt: Date.now() / 1000 + 0.2 }
    offers.onOffer({ ...offer, sha256: offerHash(offer) })
  }
  person.isFocused = false
  arrive()
  await wait(250)
  await offers.openNext()
  assert.deepEqual([told, presented, sent, offers.count], [['expired'], [], [], 0])

  // The person is still reading it.
  arrive()
  // The person answers about 50 ms too late. This time the message is a reply to what they did,
  // hence `expired at once`.
  answers.push(wait(250, 'pick'))
  await offers.openNext()
  assert.deepEqual([told, sent, offers.count], [['expired', 'expired at once'], [], 0])
})

test('a task that the person took back before the service let it begin never begins', async (t) => {
  const { accepted, children, folder, last, offers, over } = desk(t)
  const offer = offerOf('écris a.md a')
  offers.onOffer(offer)
  await accepted()
  assert.equal(offers.folder, folder, 'its trust can be taken back already')
  // The task is stopped between its acceptance and the service's go. The `onGo` that follows must
  // start no agent, which the empty `children` proves.
  offers.stopActive()
  offers.onGo(offer.offerId)
  await over()
  assert.deepEqual([last(), children.length], ['failed cancelled', 0])
})

test('what a task achieved is told again until the service has surely heard it', async (t) => {
  const { accepted, allow, asked, link, offers, over, sent } = desk(t)
  const offer = offerOf('écris a.md a')
  offers.onOffer(offer)
  await accepted()
  offers.onGo(offer.offerId)
  await asked()
  allow()
  await over()
  // The result went into a dead connection, and the next connection breaks before it can send the result again.
  link.isThere = false
  // This attempt sends nothing, so the `onHeard` after it must not count as a confirmation. The
  // second `onReady` sends the result again, the next `onHeard` confirms it, and the last
  // `onReady` adds no frame.
  offers.onReady()
  offers.onHeard()
  link.isThere = true
  offers.onReady()
  offers.onHeard()
  offers.onReady()
  assert.deepEqual(
    sent.map((frame) => ('files' in frame ? frame.files : frame.t)),
    ['accepted', ['a.md'], ['a.md']],
  )
})

/** Waits until the agent and everything that it started have ended, because only then are the streams closed. */
async function allGone([child]: readonly ChildProcessWithoutNullStreams[]): Promise<void> {
  assert.ok(child)
  // When the streams are closed already, the `close` event may be over, and waiting for it would
  // never end.
  if (!child.stdout.closed) await once(child, 'close')
}

test('a cancelled task is allowed nothing more, and nothing that it started stays', async (t) => {
  const { accepted, allow, asked, children, folder, last, offers, over, questions } = desk(t, 'grandchild')
  const offer = offerOf('écris a.md a')
  offers.onOffer(offer)
  await accepted()
  offers.onGo(offer.offerId)
  await asked()
  offers.onCancel(offer.offerId)
  // Checked without waiting, because the question must be gone when `onCancel` returns.
  assert.equal(questions.size, 0, 'the question goes at once')
  // The question has left the map, so this late permission reaches nobody, and `a.md` must not
  // appear.
  allow()
  await over()
  assert.deepEqual([last(), existsSync(join(folder, 'a.md'))], ['failed cancelled', false])
  await allGone(children)
})

test('the end of the application is the end of a task that obeys nobody', async (t) => {
  const { accepted, asked, children, offers, runner } = desk(t, 'grandchild', 'ignore-signals')
  const offer = offerOf('écris a.md a')
  offers.onOffer(offer)
  await accepted()
  offers.onGo(offer.offerId)
  await asked()
  offers.shutdown()
  runner.killNow()
  await allGone(children)
  // The agent ignores gentler signals, so this shows that it was ended by force.
  assert.equal(children[0]?.signalCode, 'SIGKILL')
})
