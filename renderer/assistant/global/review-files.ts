// A proposal as the author reviews it, one file per item, and the writing back of those that were accepted.

import type { AppStore } from '@renderer/store'
import { highestFirst } from '@shared/ai/context-budget'
import { hasCutMark, withCutPart } from '@shared/assistant/cut-mark'
import { extractEpisodeKey, isNumberedAnew } from '@shared/assistant/episode-key'
import { hasProposalContent } from '@shared/assistant/proposals'
import type { GlobalAssistantProposal, OutlineUpdate, ProposedItem } from '@shared/assistant/types'
import { applyChange } from '@shared/changes/apply-change'
import { reportedChange } from '@shared/changes/reported-change'
import type { Change } from '@shared/changes/types'
import { bookOf } from '@shared/chapters/book'
import { isAliasTag } from '@shared/characters/aliases'
import { isReadTag, isReplacedBy, keptTags } from '@shared/characters/read-tags'
import { countsThrough, hasLowerNumber, numberOf, unitNumberOf, volumesCountOn } from '@shared/outline/next-number'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { toSimplified } from '@shared/text/script'
import { normalizeLookupKey, withNumber } from '@shared/text/unit-titles'
import { losesMost } from '@shared/text/wording'
import { errorMessage, groupBy, stableStringify, uniqueBy, uniqueTrimmedList } from '@shared/values'
import { normalizeDiffText, parseLabeledText, writeLabeledText } from './labeled-text'
import {
  type Category,
  describeWritten,
  type FieldTexts,
  outlineFields,
  PROPOSAL_LISTS,
  type ProposalList,
  saysNothing,
  type Target,
  textsOf,
} from './proposal-lists'

/** What somebody has written in a record, and what would stand in its place. */
interface Replacement {
  field: string
  label: string
  now: string
  /** Blank when the record goes. */
  own: string
  /** The request had it before it: it goes only as far as the new text leaves it out. */
  isKnown: boolean
}

export interface ProposalDiffFile {
  /** Made of the item itself, so a decision, an edit or a binding stays with it when others leave the list. */
  id: string
  action: 'create' | 'update' | 'delete'
  title: string
  path: string
  reason: string
  oldText?: string
  newText: string
  canApply: boolean
  list: ProposalList
  texts: FieldTexts
  target?: Target
  /** The target was found by its name, not chosen by the author. */
  isMatched: boolean
  /** Of several with the name, only the author knows which is meant. */
  namesakes: Target[]
  /** What the request did not know, since it was written later or the item was proposed as new, and what mostly goes. */
  replaced: Replacement[]
}

/** By file id. */
export type TextsByFile = Readonly<Partial<Record<string, string>>>

export const ACTION_LABELS = { create: '新增', update: '更新', delete: '删除' }

const idOf = (list: ProposalList, item: object) => `${list.key}-${stableStringify({ ...item, toldBy: undefined })}`

const escapeDiffPath = (path: string) => path.replace(/\s+/g, '_').replaceAll('\\', '/')

function labeledText({ labels }: Category, texts: FieldTexts): string {
  const shown = Object.entries(labels).filter(([name]) => name !== 'toldBy' || texts.toldBy)
  return writeLabeledText(shown.map(([name, label]) => [label, texts[name] ?? '']))
}

const nameIn = (texts: FieldTexts) => texts.title ?? texts.name

/**
 * The name by which a record was found renames nothing, nor does its name in the other script or a bare number. What was
 * proposed as new, with `called` blank, did not mean to number 第2章：雪夜 as 第二章 雪夜.
 */
function withKeptName(texts: FieldTexts, target: Target, called: string): FieldTexts {
  const isSame = (text?: string) =>
    !!text &&
    (text === called ||
      toSimplified(text) === toSimplified(target.title) ||
      (!called && normalizeLookupKey(text) === normalizeLookupKey(target.title)) ||
      !cleanEpisodeTitleBody(text))
  if (isSame(texts.name)) return { ...texts, name: target.title }
  return isSame(texts.title) ? { ...texts, title: target.title } : texts
}

/** What was inserted or dropped since the request has moved the unit, and its new name says nothing against that. */
function withPresentNumber(texts: FieldTexts, known: FieldTexts, target: Target): FieldTexts {
  const { title = '' } = texts
  const [number, former, present] = [title, known.title ?? '', target.title].map(unitNumberOf)
  return number && number === former && present ? { ...texts, title: withNumber(title, present) } : texts
}

const withCutParts = (texts: FieldTexts, old: FieldTexts): FieldTexts =>
  Object.fromEntries(Object.entries(texts).map(([name, text = '']) => [name, withCutPart(text, old[name] ?? '')]))

/** Written back, it would take the end of the author's text along. */
const isCut = (texts: FieldTexts, old: FieldTexts) =>
  Object.entries(texts).some(([name, text = '']) => hasCutMark(text) && !!old[name] && !hasCutMark(old[name]))

/** The record that the request spoke of, also under another name, and else the only one that has the name now. */
function findMeant({ category }: ProposalList, targets: Target[], title: string, texts: FieldTexts, known: object) {
  const meant = title ? category.find(targets, title, texts) : []
  if (meant.length > 1) return { namesakes: meant }
  const remembered = targets.filter(({ id }) => id in known)
  return { matched: remembered.length === 1 ? remembered[0] : meant[0], namesakes: [] }
}

/**
 * A new item adds its tags to those that the record has. An update replaces them, but not those that the program reads,
 * and the names by which the text calls somebody only when it gives names itself. A form alone says nothing of the traits.
 */
function withHeldTags(texts: FieldTexts, { tags: held }: FieldTexts, isNew: boolean): FieldTexts {
  if (!texts.tags || !held) return texts
  const given = texts.tags.split('、')
  const known = held.split('、')
  const isKept = (label: string) => !isAliasTag(label) || !given.some(isAliasTag)
  const kept =
    isNew || given.every(isReadTag)
      ? known.filter((label) => !isReplacedBy(label, given))
      : keptTags(known, given).filter(isKept)
  return { ...texts, tags: uniqueTrimmedList([...kept, ...given]).join('、') }
}

/** Nothing goes where the new text has all of the old. */
const isGone = ({ now, isKnown }: Pick<Replacement, 'now' | 'isKnown'>, next: string) =>
  isKnown ? losesMost(now, next) : !next.includes(now)

function findReplaced({ labels }: Category, old: FieldTexts, change: Change<FieldTexts>): Replacement[] {
  const { value, contested } = applyChange(old, change, { late: 'stands' })
  const isDeletion = Object.keys(change.own).length === 0
  return Object.entries(labels).flatMap(([field, label]) => {
    const isKnown = !contested.some(({ path }) => path[0] === field)
    const [now = '', own = ''] = [old[field], value[field]]
    const isAsked = now && !saysNothing(now) && !(isKnown && isDeletion)
    return isAsked && isGone({ now, isKnown }, own) ? [{ field, label, now, own, isKnown }] : []
  })
}

/** What all items of a list share. */
interface ListInProject {
  store: AppStore
  list: ProposalList
  targets: Target[]
  place?: (texts: FieldTexts) => FieldTexts
  bindings: TextsByFile
}

function toFile(
  { store, list, targets, place, bindings }: ListInProject,
  item: ProposedItem,
  position: number,
): ProposalDiffFile {
  const { category, does } = list
  const id = idOf(list, item)
  let given = category.resolve?.(store, textsOf(item)) ?? textsOf(item)
  const title = given.matchTitle ?? given.matchName ?? nameIn(given) ?? ''
  const findIt = () => findMeant(list, targets, title, given, item.known ?? {})
  let found = findIt()
  if (place && !found.matched && found.namesakes.length === 0) {
    given = place(given)
    // Several volumes may have a 第8章, and this one is meant.
    found = findIt()
  }
  const { matched, namesakes } = found
  const target = matched ?? targets.find((candidate) => candidate.id === bindings[id])
  const old = textsOf(target?.record)
  const known = textsOf(target && item.known?.[target.id])
  const upsertAction = target || namesakes.length > 0 ? 'update' : 'create'
  const action = does === 'upsert' ? upsertAction : does
  let texts = given
  if (target) {
    texts = withCutParts(withKeptName(given, target, list.retitles ? '' : title), old)
    texts = withHeldTags(texts, old, does === 'upsert')
    // What the model has only repeated changes nothing.
    texts = Object.fromEntries(
      Object.entries(texts).filter(([field, text]) => field !== 'toldBy' && text !== known[field]),
    )
    texts = withPresentNumber(texts, known, target)
  }
  const folder = target?.place ?? texts.matchVolume ?? texts.volume
  const path = [category.name, folder, `${position + 1}-${title}.md`].filter(Boolean).join('/')
  const change = action === 'delete' ? { base: known, own: {} } : reportedChange(known, texts)
  return {
    id,
    action,
    title,
    path: escapeDiffPath(path),
    reason: texts.reason ?? '',
    oldText: target && labeledText(category, old),
    newText: action === 'delete' ? '' : labeledText(category, { ...old, ...texts }),
    canApply: action === 'create' ? category.required.every((name) => texts[name]) : !!target && !isCut(texts, old),
    list,
    texts,
    target,
    isMatched: matched !== undefined,
    namesakes,
    replaced: target ? findReplaced(category, old, change) : [],
  }
}

/** By id, the new titles of what the proposal itself numbers anew: its old number is free for something new. */
function renumberedTitles(proposal: GlobalAssistantProposal, category: Category, targets: Target[]) {
  const updates = PROPOSAL_LISTS.filter((list) => list.category === category && list.does === 'update')
  const texts = updates.flatMap(({ key }) => proposal[key].map((item) => textsOf(item))).filter(isNumberedAnew)
  return new Map(
    texts.flatMap((given) =>
      category.find(targets, given.matchTitle ?? '', given).map(({ id }) => [id, given.title ?? ''] as const),
    ),
  )
}

/**
 * As in a file, a plan that the author pastes is that of the texts without one, by their numbers, and so is any that counts as
 * all of them do, whatever it calls them. What he takes over of it later still is. Else the same title says so.
 */
export function withTellers(store: AppStore, proposal: GlobalAssistantProposal): GlobalAssistantProposal {
  if (!countsThrough(store.chapters)) return proposal
  const numberIn = (item: object) => unitNumberOf(textsOf(item).title ?? '')
  const planned = new Set(proposal.outlineCreates.map(numberIn))
  const texts = bookOf(store).unplannedChapters().filter(numberOf)
  const told = new Map(texts.filter((text) => planned.has(numberOf(text))).map((text) => [numberOf(text), text]))
  const isWhole = planned.size > 1 && store.outlineItems.length === 0 && told.size === texts.length
  const isTheirs = isWhole || (told.size > 1 && proposal.outlineCreates.every((item) => item.isPasted))
  const outlineCreates = proposal.outlineCreates.map((item) => {
    const teller = told.get(numberIn(item))
    return teller && (isTheirs || teller.title === item.title) ? { toldBy: teller.id, ...item } : item
  })
  return { ...proposal, outlineCreates }
}

/** `bindings` holds the targets that the author chose. */
export function buildReviewFiles(
  store: AppStore,
  waiting: GlobalAssistantProposal | null,
  bindings: TextsByFile,
): ProposalDiffFile[] {
  if (!waiting) return []
  const proposal = withTellers(store, waiting)
  const files = PROPOSAL_LISTS.flatMap((list) => {
    const items = proposal[list.key]
    if (items.length === 0) return []
    const all = list.category.targets(store)
    const renumbered = list.does === 'upsert' ? renumberedTitles(proposal, list.category, all) : new Map()
    const targets = all.filter(({ id }) => !renumbered.has(id))
    const place = list.does === 'upsert' ? list.category.placer?.(store, renumbered) : undefined
    return items.map((item, position) => toFile({ store, list, targets, place, bindings }, item, position))
  })
  return uniqueBy(files, ({ id }) => id)
}

/** What the author has typed, and the text over which it was typed. */
export interface Draft {
  base: string
  text: string
}

export type DraftsByFile = Readonly<Partial<Record<string, Draft>>>

/** The draft over the item as it reads now: its record may have changed since. */
export function rebasedDraft({ newText, list }: ProposalDiffFile, { base, text }: Draft): string {
  if (base === newText) return text
  const labels = Object.values(list.category.labels)
  const fieldsOf = (labeled: string) => Object.fromEntries(parseLabeledText(labeled, labels))
  try {
    const { value } = applyChange(fieldsOf(newText), { base: fieldsOf(base), own: fieldsOf(text) }, { late: 'stands' })
    return writeLabeledText(labels.map((label) => [label, value[label] ?? '']))
  } catch {
    // It has lost its labels, which the author is told when it is written back.
    return text
  }
}

/** A field that says what the target says already is absent. One that the author has emptied is blank. */
function readBack({ list: { category }, action, texts, target }: ProposalDiffFile, edited: string): FieldTexts {
  const fields = parseLabeledText(edited, Object.values(category.labels))
  const old = textsOf(target?.record)
  const read: FieldTexts = { reason: texts.reason }
  for (const [name, label] of Object.entries(category.labels)) {
    const { [name]: held = '' } = old
    const text = fields.get(label)?.trim() ?? ''
    const mustBeFilled = category.required.includes(name) && (action === 'create' || held)
    if (!text && mustBeFilled) throw new Error(`“${label}”不能为空`)
    if (text !== held) read[name] = text
  }
  // The group stood there for the number that the episode had.
  const [key, proposed] = [read.title, texts.title].map(extractEpisodeKey)
  const isMoved = action === 'create' && key?.startsWith('episode:') && key !== proposed
  if (isMoved && read.volume === texts.volume) delete read.volume
  if (isNumberedAnew({ ...read, matchTitle: texts.title }) && read.toldBy === texts.toldBy) delete read.toldBy
  return read
}

function finalTexts(file: ProposalDiffFile, edited = file.newText): FieldTexts {
  if (file.action === 'delete' || normalizeDiffText(edited) === normalizeDiffText(file.newText)) return file.texts
  try {
    return readBack(file, edited)
  } catch (cause) {
    throw new Error(`${file.title}：${errorMessage(cause)}`, { cause })
  }
}

interface Write {
  file: ProposalDiffFile
  texts: FieldTexts
}

/** New items come to stand in the order of the files. */
function writeCategory(store: AppStore, category: Category, writes: readonly Write[]): void {
  // Whoever makes room by hand begins at the end, and whoever closes a gap in front: no two ever have one number, or groups such
  // as 第11-20集 could not go on telling theirs.
  const turnOf = ({ file, texts: { title = '' } }: Write) =>
    (unitNumberOf(title) ?? 0) * (hasLowerNumber(title, file.target?.title ?? '') ? -1 : 1)
  for (const { file, texts } of highestFirst(writes, turnOf)) {
    if (!file.target) continue
    if (file.action === 'delete') category.remove?.(store, file.target.id)
    else category.update?.(store, file.target.id, texts)
  }
  // A new one may give the chapters that tell the others new titles.
  const created = highestFirst(
    writes.filter(({ file }) => !file.target),
    ({ texts }) => Number(!!texts.toldBy),
  )
  const earlier = new Set(category.targets(store).map(({ id }) => id))
  const isOfProposal = (id: string) => !earlier.has(id)
  for (const { texts } of category.listsNewFirst ? created.toReversed() : created)
    category.create(store, texts, isOfProposal)
  for (const { file, texts } of writes)
    if (file.target && isNumberedAnew({ matchTitle: file.target.title, title: texts.title }))
      category.renumbered?.(store, file.target.id)
}

function reportedName({ file: { action, target }, texts }: Write): string {
  return action === 'delete' ? `删除 ${target?.title}` : (nameIn(texts) ?? target?.title ?? '')
}

/** Of the plan, as they would be made. */
export const findNewItems = (store: AppStore, files: readonly ProposalDiffFile[], edits: TextsByFile) =>
  files.flatMap((file) =>
    file.list.key === 'outlineCreates' && !file.target ? outlineFields(store, finalTexts(file, edits[file.id])) : [],
  )

/** A record that goes, or texts in it that the proposal has not known. */
export interface Loss {
  name: string
  isDeletion: boolean
  texts: string[]
}

export function findLosses(files: readonly ProposalDiffFile[], edits: TextsByFile): Loss[] {
  return files.flatMap((file) => {
    const { action, target, replaced } = file
    if (!target) return []
    const name = target.place ? `${target.title}（${target.place}）` : target.title
    const isDeletion = action === 'delete'
    const final = isDeletion ? {} : finalTexts(file, edits[file.id])
    const texts = replaced.filter((text) => isDeletion || isGone(text, final[text.field] ?? text.now))
    return isDeletion || texts.length > 0 ? [{ name, isDeletion, texts: texts.map(({ now }) => now) }] : []
  })
}

/**
 * Writes the files in their order, and answers a sentence per category.
 * Throws for an edited text that cannot be read back, and has then written nothing.
 */
export function writeBack(store: AppStore, files: readonly ProposalDiffFile[], edits: TextsByFile): string[] {
  const writes = files.map((file): Write => ({ file, texts: finalTexts(file, edits[file.id]) }))
  return [...groupBy(writes, ({ file }) => file.list.category)].map(([category, group]) => {
    writeCategory(store, category, group)
    return describeWritten(category, group.map(reportedName))
  })
}

/**
 * Whoever takes over a new 第22集 alone has the old one numbered anew all the same, and those behind it: else there would be
 * two, or one would pass another. Nothing else of these updates is written.
 */
export function findNeeded(
  { outlineItems }: AppStore,
  files: readonly ProposalDiffFile[],
  written: readonly ProposalDiffFile[],
): ProposalDiffFile[] {
  const waiting = new Set(files.filter((file) => !written.includes(file)))
  const needed: ProposalDiffFile[] = []
  const taking = [...written]
  for (const { texts, target } of taking) {
    const number = unitNumberOf(texts.title ?? '')
    const former = unitNumberOf(target?.title ?? '') ?? number
    const volume = texts.volume ?? target?.place
    function isInWay({ target: holder, texts: { title } }: ProposalDiffFile): boolean {
      const held = holder && isNumberedAnew({ matchTitle: holder.title, title }) && unitNumberOf(holder.title)
      if (!held || !number || !former) return false
      const isPassed = held === number || (held > former && held < number)
      return isPassed && (!volume || volume === holder.place || volumesCountOn(outlineItems))
    }
    for (const held of [...waiting].filter(isInWay)) {
      waiting.delete(held)
      const title = { title: held.texts.title }
      const newText = labeledText(held.list.category, { ...textsOf(held.target?.record), ...title })
      needed.push({ ...held, texts: title, newText })
      taking.push({ ...held, texts: title, newText })
    }
  }
  return needed
}

/** What is left of an update whose new number alone was written. */
function withoutNumber({ title, ...item }: OutlineUpdate): OutlineUpdate[] {
  const isLeft = item.wordTarget || item.conflict || item.summary || item.volume
  return isLeft ? [{ ...item, matchTitle: title ?? item.matchTitle }] : []
}

/** Null when nothing is left of it. Of those in `needed`, the new numbers were written. */
export function withoutFiles(
  proposal: GlobalAssistantProposal,
  files: readonly ProposalDiffFile[],
  needed: readonly ProposalDiffFile[] = [],
): GlobalAssistantProposal | null {
  const [ids, numbered] = [files, needed].map((some) => new Set(some.map(({ id }) => id)))
  const lists = PROPOSAL_LISTS.map((list) => [
    list.key,
    proposal[list.key]
      .filter((item) => !ids?.has(idOf(list, item)))
      .flatMap((item) => (numbered?.has(idOf(list, item)) ? withoutNumber(item as OutlineUpdate) : item)),
  ])
  const rest: GlobalAssistantProposal = { ...proposal, ...Object.fromEntries(lists) }
  return hasProposalContent(rest) ? rest : null
}
