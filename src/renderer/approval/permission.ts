/*
 * Turns the details of one permission request into a Question with a heading, a step line, body
 * blocks and, in some cases, a help text. permissionQuestion is the entry point and hands slices
 * of the details to the small builders above it. An absent slice becomes an empty array, so the
 * body can be spread together without null checks. The order of that body array is deliberate:
 * deletion and outside-folder notices come before the agent's description, and the raw arguments
 * come last. Nothing is stored between calls.
 */
import type { ApprovalLabels } from '../../shared/approvals/kinds.ts'
import type { ConnectorView, DeletionNotice, PermissionDetails, ShownPath } from '../../shared/approvals/permission.ts'
import type { DiffLine } from '../../shared/core/lineDiff.ts'
import { fillText } from '../../shared/texts/language.ts'
import { inOrder } from '../common/page.ts'
import {
  alarm,
  andMore,
  code,
  fold,
  hiddenWarning,
  inChunks,
  labelOf,
  list,
  make,
  note,
  path,
  type Question,
  section,
  shownLines,
  warning,
} from './parts.ts'

/** Shows what the agent asks permission for, in the order in which a person judges it. */

function heading({ deletion }: PermissionDetails, labels: ApprovalLabels): string {
  // Without a deletion the general heading is enough; the wordings below are for deletions.
  if (!deletion) return labels.heading
  // The count covers listed and unlisted files: 3 paths with more = 2 give n = 5.
  const n = deletion.paths.length + deletion.more
  // unread wins over the count. With one known path and unread set, "one file" would claim more
  // than is known, so the heading stays vague.
  if (deletion.unread || n === 0) return labels.filesDeleteUnknown
  return n === 1 ? labels.filesDeleteOne : fillText(labels.filesDeleteMany, { n })
}

/**
 * A connector takes precedence over the step name, and then the agent's title isn't shown in this
 * line. Both lookups fall back to an "other" label when the name has no label of its own.
 */
function step({ connector, step: name, title, command }: PermissionDetails, labels: ApprovalLabels): string | Node[] {
  if (connector) {
    const { family, service, action } = connector
    const does = fillText(labelOf(labels, 'family', family) ?? labels['family.other'], { service })
    // The raw action name is added just for the family 'other', where the general sentence says
    // little about what happens.
    return family === 'other' && action ? [make('span', '', does), make('span', 'aside', action)] : does
  }
  const does = labelOf(labels, 'step', name) ?? labels['step.other']
  // The agent's own words must look different from those of the application.
  const claim = command === undefined ? 'claim' : 'claim small'
  // The title sits in its own span with the class claim, so styling can set it apart from the
  // label before it.
  return title ? [make('span', '', does), make('span', claim, inChunks(` · ${title}`))] : does
}

function deletionParts({ kinds, paths, more, unread, trash }: DeletionNotice, labels: ApprovalLabels): Node[] {
  // With no known path the whole section is dropped, including the line for the files counted in
  // more.
  const listed =
    paths.length > 0 ? [section(labels.filesDeleteList, list([...paths.map(path), ...andMore(labels, more)]))] : []
  // every returns true for an empty array, so the length check keeps a deletion of unknown kind
  // from getting the patch wording. One kind other than 'patch' is enough to choose the permanent
  // wording.
  const patches = kinds.length > 0 && kinds.every((kind) => kind === 'patch')
  const forGood = warning(patches ? labels.filesDeletePatch : labels.filesDeletePermanent)
  return [
    ...listed,
    trash ? note(labels.filesDeleteTrash) : forGood,
    ...(unread ? [warning(labels.filesDeleteUnread)] : []),
  ]
}

function connectorParts({ fields, recipients }: ConnectorView, labels: ApprovalLabels): Node {
  // flatMap yields a flat run of dt, dd, dt, dd, which is the child order that a dl expects.
  const pairs = fields.flatMap(({ kind, key, text }) => {
    const name = make('dt', '', labelOf(labels, 'field', kind) ?? kind)
    if (kind === 'other') name.append(' ', make('span', 'aside', key))
    else name.title = key
    // Values of the kinds 'other' and 'files' are passed through inOrder, and the remaining kinds
    // are treated as prose without it.
    const isProse = kind !== 'other' && kind !== 'files'
    return [name, make('dd', kind === 'other' ? 'mono' : '', inChunks(text, isProse ? undefined : inOrder))]
  })
  return section(
    labels.whatWillBeDone,
    ...(recipients > 1 ? [note(fillText(labels.recipients, { n: recipients }))] : []),
    pairs.length > 0 ? make('dl', '', pairs) : note(labels.noParams),
  )
}

/**
 * For a whole folder a label replaces the path, and the real path moves to the tooltip, so it can
 * still be looked up.
 */
function pathParts({ path: text, outside, whole }: ShownPath, labels: ApprovalLabels): Node[] {
  const shown = whole ? make('span', '', labels.wholeFolder) : path(text)
  if (whole) shown.title = text
  return outside ? [shown, make('span', 'tag', labels.outsideTag)] : [shown]
}

/**
 * The sign for del is the typographic minus, not the ASCII hyphen; diffPart uses the same
 * character in its count.
 */
const SIGNS = { add: '+', del: '−', same: ' ' } as const

/** Creates one element for each run of lines of the same kind, so a new file of a megabyte is a single element. */
function diffLines(lines: readonly DiffLine[], labels: ApprovalLabels): Node[] {
  // Lines add a, add b, same c become two runs, and so two spans: one with a and b, one with c.
  const runs: { type: DiffLine['type']; texts: string[] }[] = []
  for (const { type, text } of lines) {
    // For the first line there is no last run; the optional chaining then makes the comparison
    // false and a run is started.
    const last = runs.at(-1)
    if (last?.type === type) last.texts.push(text)
    else runs.push({ type, texts: [text] })
  }
  return runs.map(({ type, texts }) => {
    const shown = shownLines(texts, labels).map((text) => `${SIGNS[type]} ${text}\n`)
    return make('span', type, inChunks(shown.join(''), inOrder))
  })
}

/**
 * The rest pattern leaves the path fields in shown, which is what pathParts needs for the title.
 */
function diffPart({ diff, ...shown }: PermissionDetails['diffs'][number], labels: ApprovalLabels): Node {
  const hunks = diff.hunks.map((hunk) => diffLines(hunk.lines, labels))
  // The gap marks skipped lines between hunks, so it precedes each hunk but the first: 3 hunks get
  // 2 gaps.
  const lines = hunks.flatMap((hunk, i) => (i === 0 ? hunk : [make('span', 'gap', '⋯\n'), ...hunk]))
  const count = make('span', 'count', `+${diff.added} −${diff.removed}`)
  const title = make('h2', '', `${labels.changes} · `, ...pathParts(shown, labels), count)
  return make('section', '', title, make('pre', 'code diff', lines))
}

const SETTING_LABELS = { args: 'commandArgs', folder: 'commandFolder', env: 'commandEnv' } as const

/** Returns the command that will really run. Nothing that the agent says about it may be easier to read. */
function commandParts({ command, settings = [] }: PermissionDetails, labels: ApprovalLabels): Node[] {
  // settings are shown just together with a command; without one they are ignored here.
  if (command === undefined) return []
  const runs = (title: string, text: string) => section(title, make('pre', 'code runs', inChunks(text, inOrder)))
  return [runs(labels.command, command), ...settings.map(({ kind, text }) => runs(labels[SETTING_LABELS[kind]], text))]
}

function argsPart({ args, connector, command, diffs }: PermissionDetails, labels: ApprovalLabels): Node[] {
  if (args === undefined) return []
  const other = command === undefined ? labels.args : labels.otherParams
  // True when no connector, command or diff is there to describe the request. fold receives it as
  // its second argument.
  const nothingElse = !connector && command === undefined && diffs.length === 0
  return [fold(connector ? labels.allParams : other, nothingElse, code(args))]
}

function publishHelp({ kinds, unrestricted }: NonNullable<PermissionDetails['publish']>, labels: ApprovalLabels) {
  // With this kind as the single entry the relaunch text is used; with a second kind next to it,
  // the text that covers both.
  if (kinds.includes('unrestricted_launch')) {
    return kinds.length > 1 ? labels.publishWhyBoth : labels.publishWhyRelaunch
  }
  const how = { locked: labels.publishHowLocked, unlocked: labels.publishHowUnlocked }
  return unrestricted ? `${labels.publishWhy} ${how[unrestricted]}` : labels.publishWhy
}

/**
 * A publish request has its own explanation, which replaces the one for an "always" option even if
 * such an option is offered.
 */
function help({ publish, options }: PermissionDetails, labels: ApprovalLabels): string | undefined {
  if (publish) return publishHelp(publish, labels)
  return options.some(({ tone }) => tone === 'always') ? labels.alwaysHelp : undefined
}

export function permissionQuestion(details: PermissionDetails, labels: ApprovalLabels): Question {
  const { deletion, outside, hidden, publish, connector, description, diffs, locations } = details
  // what is undefined without publish and an empty string for empty kinds; both are falsy, so the
  // note is left out of the body.
  const what = publish?.kinds.map((kind) => labelOf(labels, 'publish', kind) ?? kind).join(labels.publishAnd)
  // When this is undefined, the spread at the end adds nothing, and the result has no help key at
  // all.
  const text = help(details, labels)
  return {
    heading: heading(details, labels),
    step: step(details, labels),
    body: [
      ...(deletion ? deletionParts(deletion, labels) : []),
      ...(outside.length > 0 ? [alarm(labels.outside, outside)] : []),
      ...hiddenWarning(labels, hidden),
      ...(what ? [note(fillText(labels.publishWhat, { what }))] : []),
      ...(connector ? [connectorParts(connector, labels)] : []),
      // The agent's own words must look different from those of the application.
      ...(description ? [make('blockquote', '', inChunks(description))] : []),
      ...commandParts(details, labels),
      ...diffs.map((diff) => diffPart(diff, labels)),
      ...(locations.length > 0
        ? [section(labels.files, list(locations.map((location) => make('span', '', ...pathParts(location, labels)))))]
        : []),
      ...argsPart(details, labels),
    ],
    ...(text && { help: { text } }),
  }
}
