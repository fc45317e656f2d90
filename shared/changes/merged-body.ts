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
  for (const { 0: tag, 1: slash, 2: name = '', index } of html.matchAll(TAG)) {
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

/** The text of a chapter as it stands now, with a change made to an earlier one. Nothing where both have changed a paragraph. */
export function mergedBody({ base, own }: Change<string>, now: string): string | undefined {
  const before = blocksOf(base)
  const typed = editsBetween(before, blocksOf(now))
  const proposed = editsBetween(before, blocksOf(own))?.filter((edit) => !typed?.some((other) => isSame(edit, other)))
  if (!typed || !proposed || proposed.some((edit) => typed.some((other) => overlap(edit, other)))) return undefined
  const merged: string[] = []
  let place = 0
  for (const { start, end, blocks } of [...typed, ...proposed].sort((a, b) => a.start - b.start || a.end - b.end)) {
    merged.push(...before.slice(place, start), ...blocks)
    place = end
  }
  return [...merged, ...before.slice(place)].join('')
}
