import { ensureEditorHtmlContent } from '@shared/text/editor-html'
import { sharedEnds } from '@shared/text/wording'
import { diffArrays } from 'diff'
import type { Change } from './types'

/** Blocks of the base that were replaced; an insertion replaces none. */
interface Edit {
  start: number
  end: number
  blocks: string[]
}

const TAG = /<(\/?)([a-z][a-z\d]*)[^>]*>/gi
const BLANK = /^(?:\s|<\/?(?:p|br)\b[^>]*>)*$/i
const VOID_TAG = /^(?:br|hr|img|col|input|wbr)$/i
/** What of a paragraph is changed as one: a tag, an entity, a word of an alphabet, or any other letter. */
const SIGN = /<[^>]*>|&#?\w+;|[\p{Script=Latin}\d]+|./gsu
/** Also the beginning of a paragraph, and a break in it. */
const SENTENCE_END = /[。！？!?…”』」]$|^<(?:p|h\d|br)\b/
/** Two sentences share single letters by chance. What stands between two changes of one sentence belongs to them. */
const LONGEST_CHANCE = 2
/** Texts further apart have nothing left to merge, and take seconds to compare. */
const MAX_CHANGED_BLOCKS = 2000

/** The paragraphs, lists and tables of a body, with their markup as it is written. */
function blocksOf(body: string): string[] {
  const html = ensureEditorHtmlContent(body)
  // What is written into a blank text replaces nothing.
  if (BLANK.test(html)) return []
  const blocks: string[] = []
  let [start, depth] = [0, 0]
  // Behind the last ">" no tag ends, and for every "<" there the rest would be read again.
  const markup = html.slice(0, html.lastIndexOf('>') + 1)
  for (const { 0: tag, 1: slash, 2: name = '', index } of markup.matchAll(TAG)) {
    if (!VOID_TAG.test(name)) depth = Math.max(0, depth + (slash ? -1 : 1))
    if (depth > 0) continue
    const end = index + tag.length
    blocks.push(html.slice(start, end))
    start = end
  }
  return start < html.length ? [...blocks, html.slice(start)] : blocks
}

function editsBetween(base: string[], changed: string[]): Edit[] | undefined {
  const edits: Edit[] = []
  let place = 0
  let edit: Edit | undefined
  const parts = diffArrays(base, changed, { maxEditLength: MAX_CHANGED_BLOCKS })
  for (const { added, removed, value } of parts ?? []) {
    if (!added) place += value.length
    if (!added && !removed) edit = undefined
    else if (!edit) edits.push((edit = { start: removed ? place - value.length : place, end: place, blocks: [] }))
    if (edit) edit.end = place
    if (added) edit?.blocks.push(...value)
  }
  return parts && edits
}

const overlap = (one: Edit, other: Edit) => one.start < other.end && other.start < one.end
const isSame = (one: Edit, other: Edit) =>
  one.start === other.start && one.end === other.end && one.blocks.join('') === other.blocks.join('')

interface EditedText {
  text: string
  editCount: number
}

interface MergedBody extends EditedText {
  /** The text as it stands now, with those changes that would replace a paragraph that somebody else has changed, too. */
  contested?: EditedText
}

/** The edits do not overlap. With a `range`, only that part of the base. */
function withEdits(base: string[], edits: Edit[], range = { start: 0, end: base.length }): string {
  const blocks: string[] = []
  let place = range.start
  for (const edit of edits.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    blocks.push(...base.slice(place, edit.start), ...edit.blocks)
    place = edit.end
  }
  return [...blocks, ...base.slice(place, range.end)].join('')
}

function likeness(one: string, other: string): number {
  const { start, end } = sharedEnds(one, other)
  return start + end
}

/** The edit of each single paragraph, apart from new ones around it. Where some were joined, it stays whole. */
function byParagraph(edit: Edit, before: string[]): Edit[] {
  const { start, end, blocks } = edit
  if (blocks.length < end - start) return [edit]
  let next = 0
  const edits = before.slice(start, end).flatMap((paragraph, index): Edit[] => {
    const place = start + index
    const candidates = blocks.slice(next, blocks.length - (end - place) + 1)
    const alike = candidates.map((block) => likeness(paragraph, block))
    const at = next + alike.indexOf(Math.max(...alike))
    const added = blocks.slice(next, at)
    next = at + 1
    return [
      { start: place, end: place, blocks: added },
      { start: place, end: place + 1, blocks: blocks.slice(at, next) },
    ]
  })
  return [...edits, { start: end, end, blocks: blocks.slice(next) }]
}

/** Where paragraph stands against paragraph, one that is contested holds up none of its neighbours. */
function changesTo(text: string, before: string[]): Edit[] | undefined {
  const isPaired = ({ start, end, blocks }: Edit) => blocks.length === end - start
  return editsBetween(before, blocksOf(text))?.flatMap((edit) => (isPaired(edit) ? byParagraph(edit, before) : edit))
}

function byPhrase(edits: Edit[], before: string[]): Edit[] {
  const joined: Edit[] = []
  for (const edit of edits) {
    const last = joined.at(-1)
    const between = before.slice(last?.end, edit.start)
    const isChance = between.length <= LONGEST_CHANCE && !between.some((sign) => SENTENCE_END.test(sign))
    if (!last || !isChance) joined.push(edit)
    else joined.splice(-1, 1, { ...last, end: edit.end, blocks: [...last.blocks, ...between, ...edit.blocks] })
  }
  return joined
}

/** Whether one of two changes has to know of the other. Only whole sentences may follow each other. */
function meet(one: Edit, other: Edit, before: string[]): boolean {
  const [left, right] = one.start < other.start || one.end < other.end ? [one, other] : [other, one]
  if (left.end !== right.start) return overlap(left, right)
  const ends = [before[left.end - 1], left.blocks.at(-1) ?? before[left.start - 1]]
  return !ends.every((sign = '<p>') => SENTENCE_END.test(sign))
}

interface MergedWords {
  text: string
  /** What somebody else has written in the same place gives way. */
  isContested: boolean
}

/** A paragraph in which both have changed words. Nothing where that cannot be told apart. */
function mergedWords({ base, own }: Change<string>, now: string): MergedWords | undefined {
  const signsOf = (text: string): string[] => text.match(SIGN) ?? []
  const tagsOf = (text: string) => text.match(TAG)?.join('')
  // The tags of both together might not fit into each other.
  if (![own, now].some((text) => tagsOf(text) === tagsOf(base))) return undefined
  const before = signsOf(base)
  const [changes, written] = [own, now].map((text) => editsBetween(before, signsOf(text)))
  if (!changes || !written) return undefined
  const theirs = byPhrase(written, before)
  const missing = byPhrase(changes, before).filter((edit) => !theirs.some((other) => isSame(edit, other)))
  const kept = theirs.filter((other) => !missing.some((edit) => overlap(edit, other)))
  return {
    text: withEdits(before, [...kept, ...missing]),
    isContested: missing.some((edit) => theirs.some((other) => meet(edit, other, before))),
  }
}

/** Only the paragraphs themselves are replaced: what was written between them follows. */
function withReplacements(before: string[], written: Edit[], contested: Edit[]): string {
  const kept = written.flatMap((edit) => {
    const replacing = contested.find((other) => overlap(edit, other))
    if (!replacing) return edit
    return edit.start === edit.end ? { ...edit, start: replacing.end, end: replacing.end } : []
  })
  return withEdits(before, [...kept, ...contested])
}

/** The text of a chapter as it stands now, with a change made to an earlier one. Nothing where they are too far apart. */
export function mergedBody({ base, own }: Change<string>, now: string): MergedBody | undefined {
  const before = blocksOf(base)
  const theirs = editsBetween(before, blocksOf(now))
  const wanted = changesTo(own, before)
  if (!theirs || !wanted) return undefined
  const written = theirs.flatMap((edit) => byParagraph(edit, before))
  const [fitting, contested, reworded]: [Edit[], Edit[], Edit[]] = [[], [], []]
  for (const edit of wanted.filter((one) => ![...theirs, ...written].some((other) => isSame(one, other)))) {
    const { start, end, blocks } = edit
    const beside = written.filter((other) => overlap(edit, other))
    const isWithin = beside.every((other) => start <= other.start && other.end <= end)
    const stands = withEdits(before, beside, edit)
    const sides = { base: before.slice(start, end).join(''), own: blocks.join('') }
    const unopposed = { text: sides.own, isContested: false }
    const merged = beside.length === 0 ? unopposed : isWithin ? mergedWords(sides, stands) : undefined
    if (!merged) contested.push(edit)
    else if (merged.text !== stands)
      (merged.isContested ? reworded : fitting).push({ start, end, blocks: [merged.text] })
  }
  const untouched = written.filter((edit) => !fitting.some((other) => overlap(edit, other)))
  const contestedCount = contested.length + reworded.length
  const others = written.filter((edit) => !reworded.some((other) => overlap(edit, other)))
  return {
    text: withEdits(before, [...untouched, ...fitting]),
    editCount: fitting.length,
    ...(contestedCount > 0 && {
      contested: { text: withReplacements(before, [...others, ...reworded], contested), editCount: contestedCount },
    }),
  }
}

/** What another version brings `beside` the chosen one, and `instead` of it. What can't be told apart stays as chosen. */
export function otherVersion({ base, own }: Change<string>, chosen: string): { beside: string; instead: string } {
  const before = blocksOf(base)
  const theirs = changesTo(chosen, before) ?? []
  const isNew = ({ blocks }: Edit) => blocks.some((block) => !chosen.includes(block.replace(TAG, '')))
  const changes = (changesTo(own, before) ?? []).filter(isNew)
  const grows = ({ start, end, blocks }: Edit) => blocks.length > end - start
  const isApart = (edit: Edit) => !theirs.some((one) => overlap(edit, one) || (grows(edit) && grows(one)))
  const beside = withEdits(before, [...theirs, ...changes.filter(isApart)])
  // Where paragraphs were divided or joined, one that changes most of what the chosen one has changed comes as it is.
  const isUneven = ({ start, end, blocks }: Edit) => start < end && blocks.length !== end - start
  const isIn = (edits: Edit[]) => (place: number) => edits.some(({ start, end }) => start <= place && place < end)
  const changed = [...before.keys()].filter(isIn(theirs))
  const isWhole = changed.length > 0 && changed.filter(isIn(changes)).length * 2 >= changed.length
  if (isWhole && [...theirs, ...changes].some(isUneven)) return { beside, instead: own }
  const standing = blocksOf(beside)
  const isReplaced = (block: string) => before.includes(block) && !standing.includes(block)
  const others = (changesTo(own, standing) ?? []).filter(({ blocks }) => !blocks.some(isReplaced))
  // What both have added stands for each other, wherever it is.
  const instead = others.some(grows) ? others : others.filter(({ blocks }) => blocks.length > 0)
  return { beside, instead: withEdits(standing, instead) }
}
