/*
 * Converts the details of an approval, whatever its kind, into the Question that a card displays.
 * Control enters at questionOf, which first passes the details through withShownLines and then
 * switches on kind, so the builders work on the converted details and not on the given ones.
 * Longer cards have a builder of their own, short ones are built inside the switch. The builders
 * choose between note and warning by risk, and several lookups have a fallback for a value they
 * don't know. No state is kept.
 */
import type { ApprovalDetails, ApprovalLabels, RemoteOutcome } from '../../shared/approvals/kinds.ts'
import { visible } from '../../shared/approvals/visible.ts'
import { fillText } from '../../shared/texts/language.ts'
import {
  alarm,
  andMore,
  code,
  fold,
  hiddenWarning,
  labelOf,
  list,
  make,
  note,
  type Question,
  section,
  warning,
  withShownLines,
} from './parts.ts'
import { permissionQuestion } from './permission.ts'

/**
 * Extract picks the member of the union with the given kind, so each builder sees just the fields
 * of its own case.
 */
type Details<Kind extends ApprovalDetails['kind']> = Extract<ApprovalDetails, { kind: Kind }>

/**
 * Marks a help text as a warning. as const keeps the type of warns as the literal true instead of
 * boolean.
 */
const warns = (text: string) => ({ text, warns: true }) as const

/**
 * Two modes are tested by name and everything else gets the card for auto. A new mode therefore
 * needs a branch of its own, or it will be described as auto.
 */
function modeQuestion({ mode, kept }: Details<'mode'>, labels: ApprovalLabels): Question {
  const heading = labels.modeHeading
  if (mode === 'unrestricted') {
    return {
      heading,
      step: labels.modeUnrestricted,
      body: [
        warning(labels.modeUnrestrictedBody),
        warning(labels.modeUnrestrictedRisk),
        ...(kept ? [warning(labels.modeKeptUnrestricted)] : []),
      ],
      help: warns(labels.modeUnrestrictedWarn),
    }
  }
  // The unrestricted card has its own, different sentence for kept, so this one is built after
  // that branch has returned.
  const keeps = kept ? [warning(labels.modeKept)] : []
  if (mode === 'edits') {
    return {
      heading,
      step: labels.modeEdits,
      body: [note(labels.modeEditsBody), ...keeps],
      help: warns(labels.modeEditsWarn),
    }
  }
  return {
    heading,
    step: labels.modeAuto,
    body: [note(labels.modeAutoBody), warning(labels.modeAutoDeletes), ...keeps],
    help: warns(labels.modeAutoWarn),
  }
}

function keepQuestion({ mode }: Details<'keep'>, labels: ApprovalLabels): Question {
  // Each entry holds the step first and the body nodes after it, which is how the destructuring
  // below splits it.
  const known: Record<string, [step: string, ...body: Node[]]> = {
    unrestricted: [labels.modeUnrestricted, note(labels.keepBodyUnrestricted), warning(labels.modeUnrestrictedRisk)],
    auto: [labels.modeAuto, note(labels.keepBodyAuto), warning(labels.modeAutoDeletes)],
    edits: [labels.modeEdits, note(labels.keepBodyEdits)],
  }
  // The own-property test matters for names such as 'constructor': a plain lookup would find an
  // inherited function, and destructuring that would throw. A mode outside the table gets the text
  // for asking.
  const [step, ...body] = (Object.hasOwn(known, mode) && known[mode]) || [labels.modeAsk, note(labels.keepBodyAsk)]
  return { heading: labels.keepHeading, step, body: [...body, note(labels.keepStill)], help: warns(labels.keepWarn) }
}

/**
 * The values are label keys, and as const keeps them literal so that they can index labels.
 */
const BLUR_BODY = { off: 'blurBodyOff', detect: 'blurBodyDetect', secrets: 'blurBodySecrets' } as const

function blurQuestion({ from, to }: Details<'blur'>, labels: ApprovalLabels): Question {
  // A level without a label is shown by its raw value, passed through visible first.
  const level = (value: string) => labelOf(labels, 'blur', value) ?? visible(value).text
  // A target that isn't in the table, 'redact' or an unknown one, gets the redact text. Going from
  // 'off' to 'secrets' therefore shows both levels in the step and blurBodySecrets in the body;
  // from doesn't affect the body.
  const body = Object.hasOwn(BLUR_BODY, to) ? BLUR_BODY[to as keyof typeof BLUR_BODY] : 'blurBodyRedact'
  return {
    heading: labels.blurHeading,
    step: `${level(from)} → ${level(to)}`,
    body: [warning(labels[body]), note(labels.blurScope)],
  }
}

/**
 * The wording follows count, not the length of titles, because the list may be cut short and more
 * then accounts for the rest.
 */
function deleteQuestion({ count, titles, more, hidden }: Details<'delete'>, labels: ApprovalLabels): Question {
  const one = count === 1
  return {
    heading: one ? labels.deleteHeadingOne : fillText(labels.deleteHeadingMany, { n: count }),
    step: labels.deleteStep,
    body: [...hiddenWarning(labels, hidden), list([...titles, ...andMore(labels, more)])],
    help: warns(one ? labels.deleteBodyOne : labels.deleteBodyMany),
  }
}

/**
 * Maps the reason for a block to its label key. A reason that isn't listed is shown as unreadable.
 */
const BLOCKED = {
  network: 'trustBlockedNetwork',
  elsewhere: 'trustBlockedElsewhere',
  invalid: 'trustBlockedInvalid',
  broad: 'trustBlockedBroad',
  unreadable: 'trustBlockedUnreadable',
} as const

function trustQuestion(details: Details<'trust'>, labels: ApprovalLabels): Question {
  const { name, outside, hidden, blocked, broad } = details
  // Built before the branch because both outcomes show this warning ahead of everything else.
  const first = hiddenWarning(labels, hidden)
  // A block ends the matter: the card names the one blocked path, and outside and broad are not
  // consulted.
  if (blocked) {
    return {
      heading: labels.trustBlockedHeading,
      step: name,
      body: [...first, alarm(labels[BLOCKED[blocked.reason] ?? BLOCKED.unreadable], [blocked.path])],
      help: { text: labels.trustBlockedHelp },
    }
  }
  const elsewhere = outside.length > 0 ? [alarm(labels.trustOutside, outside)] : []
  return {
    heading: labels.trustHeading,
    step: name,
    body: [...first, note(broad ? labels.trustBodyBroad : labels.trustBody), ...elsewhere],
    help: { text: labels.trustHelp },
  }
}

/**
 * Names the thing being shared for both share cards: the session when there is one, otherwise the
 * plain name. An empty session counts as none.
 */
function shared({ name, session }: { name: string; session: string | undefined }, labels: ApprovalLabels): string {
  return session ? fillText(labels.shareSession, { session }) : name
}

function shareQuestion(details: Details<'share'>, labels: ApprovalLabels): Question {
  const { stage, mode, blur, hidden } = details
  // The blur stage is a card of its own that asks about the level alone; the mode and the lists of
  // what sharing allows belong to the other stage.
  if (stage === 'blur') {
    return {
      heading: labels.shareBlurHeading,
      step: labelOf(labels, 'blur', blur) ?? visible(blur).text,
      body: [warning(labels.shareBlurBody)],
      help: warns(labels.shareBlurHelp),
    }
  }
  // An unknown mode takes the wording of 'ask', but the choice between note and warning below
  // tests mode itself, so anything except 'ask' stands out as a warning.
  const modeText = labelOf(labels, 'shareMode', mode) ?? labels['shareMode.ask']
  // map calls note with an index as its second argument, so a second parameter added to note would
  // receive a number in the two lists below.
  return {
    heading: labels.shareHeading,
    step: shared(details, labels),
    body: [
      ...hiddenWarning(labels, hidden),
      ...[labels.shareSees, labels.shareCan, labels.shareNotSees].map(note),
      mode === 'ask' ? note(modeText) : warning(modeText),
      ...[labels.shareWhere, labels.shareNext, labels.shareStop].map(note),
    ],
    help: warns(labels.shareHelp),
  }
}

function shareAttachQuestion(details: Details<'shareAttach'>, labels: ApprovalLabels): Question {
  // A client that gives no name is called unknown instead of leaving a gap in the sentence.
  const { client } = details
  return {
    heading: labels.shareAttachHeading,
    step: shared(details, labels),
    body: [
      warning(client ? fillText(labels.shareAttachClient, { client }) : labels.shareAttachUnknown),
      note(labels.shareAttachSees),
      note(labels.shareAttachOnly),
    ],
    help: warns(labels.shareAttachHelp),
  }
}

function offerQuestion(details: Details<'offer'>, labels: ApprovalLabels): Question {
  // askOnly decides the tone: a task that will ask is a plain note, one that runs with the
  // folder's mode is a warning. The stage changes nothing but the help text.
  const { stage, title, prompt, origin, askOnly, minutes, hidden } = details
  return {
    heading: labels.offerHeading,
    step: title,
    body: [
      ...hiddenWarning(labels, hidden),
      note(origin === 'task' ? labels.offerOriginTask : labels.offerOriginFil),
      section(labels.offerPromptLabel, code(prompt)),
      askOnly ? note(labels.offerAskOnly) : warning(labels.offerFolderMode),
      note(fillText(labels.offerExpires, { n: minutes })),
    ],
    help: { text: stage === 'pick' ? labels.offerChooseBody : labels.offerLaunchBody },
  }
}

function remoteAnsweredCard(title: string, outcome: RemoteOutcome, labels: ApprovalLabels): Question {
  // The key is composed from the outcome, so a new RemoteOutcome needs a label of the matching
  // name. Only 'allowed' is shown as a warning.
  const text = labels[`remoteAnswered.${outcome}`]
  return {
    heading: labels.remoteAnsweredHeading,
    step: title,
    body: [outcome === 'allowed' ? warning(text) : note(text)],
  }
}

export function questionOf(given: ApprovalDetails, labels: ApprovalLabels): Question {
  // Must come before the switch. A case that read given instead would bypass this conversion.
  const details = withShownLines(given, labels)
  // There is no default case. Under strict null checks the declared return type makes the compiler
  // reject a kind that has no case here.
  switch (details.kind) {
    case 'permission':
      return permissionQuestion(details, labels)
    case 'mode':
      return modeQuestion(details, labels)
    case 'keep':
      return keepQuestion(details, labels)
    case 'blur':
      return blurQuestion(details, labels)
    case 'delete':
      return deleteQuestion(details, labels)
    case 'trust':
      return trustQuestion(details, labels)
    case 'share':
      return shareQuestion(details, labels)
    case 'shareAttach':
      return shareAttachQuestion(details, labels)
    case 'offer':
      return offerQuestion(details, labels)
    case 'remoteAnswered':
      return remoteAnsweredCard(details.title, details.outcome, labels)
    // This card has no step; the folder's name is part of the heading. An uninvited request turns
    // the help text into a warning.
    case 'folder':
      return {
        heading: fillText(labels.folderHeading, { name: details.name }),
        body: [...hiddenWarning(labels, details.hidden), note(labels.folderBody)],
        help: details.invited ? { text: labels.folderHelp } : warns(labels.folderHelpUninvited),
      }
    // The longer explanation starts in a fold, so the origin and the short note stay in front.
    case 'origin':
      return {
        heading: labels.originHeading,
        step: details.origin,
        body: [
          ...hiddenWarning(labels, details.hidden),
          note(labels.originBody),
          fold(labels.learnMore, false, note(labels.originMore)),
        ],
        help: { text: labels.originHelp },
      }
    // The network warning is added just when details.network is set, and it precedes the fold so
    // that it can't be missed inside it.
    case 'port':
      return {
        heading: labels.portHeading,
        step: details.address,
        body: [
          ...hiddenWarning(labels, details.hidden),
          note(labels.portBody),
          ...(details.network ? [warning(labels.portNetwork)] : []),
          fold(labels.learnMore, false, note(labels.portMore)),
        ],
        help: { text: labels.portHelp },
      }
    // For this kind the title and the body text come ready from the details; no label is used.
    case 'pclink':
      return { heading: details.title, body: [note(details.body)] }
    case 'setting':
      return {
        heading: details.title,
        step: labels.settingStep,
        body: [note(details.body)],
        help: { text: labels.settingHelp },
      }
    // The code gets a pre of its own with the class big, ahead of the explanation.
    case 'pccode':
      return { heading: details.title, body: [make('pre', 'code big', details.code), note(details.body)] }
    // Reports a refusal that has already happened, so there is a reason but no help text.
    case 'refused':
      return { heading: labels.refusedHeading, step: details.title, body: [make('p', 'error', details.reason)] }
  }
}
