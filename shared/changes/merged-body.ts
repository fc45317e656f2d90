import { ensureEditorHtmlContent } from '@shared/text/editor-html'
import { diffArrays } from 'diff'
import type { Change } from './types'

/** Blocks of the base that were replaced; an insertion replaces none. */
interface Edit {
  start: number
  end: number
  blocks: string[]
}

const TAG = /<(\/?)([a-z][a-z\d]*)[^>]*>/gi
const VOID_TAG = /^(?:br|hr|img|col|input|wbr)$/i
/** Texts further apart have nothing left to merge, and take seconds to compare. */
const MAX_CHANGED_BLOCKS = 2000

/** The paragraphs, lists and tables of a body, with their markup as it is written. */
function blocksOf(body: string): string[] {
  const html = ensureEditorHtmlContent(body)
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

export interface MergedBody extends EditedText {
  /** The text as it stands now, with those changes that would replace a paragraph that somebody else has changed, too. */
  contested?: EditedText
}

/** The edits do not overlap. */
function withEdits(base: string[], edits: Edit[]): string {
  const blocks: string[] = []
  let place = 0
  for (const edit of edits.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    blocks.push(...base.slice(place, edit.start), ...edit.blocks)
    place = edit.end
  }
  return [...blocks, ...base.slice(place)].join('')
}

/** How many letters two paragraphs have in common at their beginning and their end. */
function likeness(one: string, other: string): number {
  const shorter = Math.min(one.length, other.length)
  let start = 0
  while (start < shorter && one[start] === other[start]) start++
  let end = 0
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end++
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

/** Only the paragraphs themselves are replaced: what was written between them follows. */
function withReplacements(before: string[], written: Edit[], contested: Edit[]): string {
  const kept = written
    .flatMap((edit) => byParagraph(edit, before))
    .flatMap((edit) => {
      const replacing = contested.find((other) => overlap(edit, other))
      if (!replacing) return edit
      return edit.start === edit.end ? { ...edit, start: replacing.end, end: replacing.end } : []
    })
  return withEdits(before, [...kept, ...contested])
}

/** The text of a chapter as it stands now, with a change made to an earlier one. Nothing where they are too far apart. */
export function mergedBody({ base, own }: Change<string>, now: string): MergedBody | undefined {
  const before = blocksOf(base)
  const written = editsBetween(before, blocksOf(now))
  const changes = editsBetween(before, blocksOf(own))
  if (!written || !changes) return undefined
  const missing = changes.filter((edit) => !written.some((other) => isSame(edit, other)))
  const contested = missing.filter((edit) => written.some((other) => overlap(edit, other)))
  const fitting = missing.filter((edit) => !contested.includes(edit))
  return {
    text: withEdits(before, [...written, ...fitting]),
    editCount: fitting.length,
    ...(contested.length > 0 && {
      contested: { text: withReplacements(before, written, contested), editCount: contested.length },
    }),
  }
}
