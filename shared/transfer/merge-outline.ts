// How the volumes and items of an outline file join a project.

import { fitToProjectKind } from '@shared/chapters/normalize'
import { followItems } from '@shared/chapters/outline-place'
import type { ChapterRecord } from '@shared/chapters/types'
import { findVolume, volumeNumberOf } from '@shared/outline/find-volume'
import { followNumber } from '@shared/outline/moved-numbers'
import { hasLowerNumber, numberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import type { VolumeCollections } from '@shared/outline/volumes'
import { nextWordTarget } from '@shared/outline/word-targets'
import { normalizeWorkflowDocuments } from '@shared/outline/workflow-documents'
import type { ProjectKind } from '@shared/projects/types'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { cleanEpisodeTitleBody, normalizeShortDramaUnitTitle } from '@shared/text/episode-titles'
import { uniqueId } from '@shared/values'
import { matchPlan, matchVolumes } from './match-titles'
import { placeVolumes } from './merge-volumes'
import { conflictUnder, findLabelledConflict } from './outline-units'
import { inFileOrder, placeAsInFile } from './place-as-in-file'
import type { ImportMode, OutlineTextImportPayload } from './types'

type Outline = VolumeCollections<OutlineItem, ChapterRecord>

/** Only what the file says replaces the author's words; what the importer filled in leaves them. `read` is as parsed. */
function replaceItem(held: OutlineItem, next: OutlineItem, read: OutlineItem, kind: ProjectKind): OutlineItem {
  const hasSummary = read.summary !== read.title
  const summary = hasSummary ? next.summary : held.summary
  const takesConflict = findLabelledConflict(read.summary) || (hasSummary && !held.conflict.trim())
  return {
    ...held,
    title: cleanEpisodeTitleBody(read.title) ? next.title : followNumber(held.title, held.title, next.title),
    summary,
    conflict: takesConflict ? next.conflict : conflictUnder(summary, held, kind),
  }
}

const SETTING = 'novel_setting'

/** The paper that every volume is told, where the author has written none. Else the file's first volume tells it. */
function placePreface({ outlineVolumes }: Outline, { preface, outlineVolumes: imported }: OutlineTextImportPayload) {
  const written = outlineVolumes
    .flatMap(({ workflowDocuments }) => workflowDocuments)
    .filter((document) => document.key === SETTING && !isPlaceholderWorkflowDocument(document))
  if (!preface || written.some(({ content }) => content.includes(preface))) return { setting: '', imported }
  if (written.length === 0) return { setting: preface, imported }
  return {
    setting: '',
    imported: imported.map((one, at) => (at > 0 ? one : { ...one, summary: `${preface}\n${one.summary}` })),
  }
}

/** Imported id → held id. In a first plan, a numbered volume has its number's; another follows, from where the text ends. */
function findHomes(book: Outline, { outlineVolumes, outlineItems }: OutlineTextImportPayload, kind: ProjectKind) {
  const { outlineVolumes: held, chapters } = book
  if (book.outlineItems.length > 0) return matchVolumes(held, outlineVolumes)
  const homes = new Map<string, string>()
  const [first = { title: '' }] = outlineItems
  const before = chapters.findLast(({ title }) => hasLowerNumber(title, first.title))
  const end = held.findIndex(({ id }) => id === before?.volumeId)
  // A single one is divided like the text later, also a numbered one that begins within it.
  const isSingle = outlineVolumes.length === 1
  const isWithin = isSingle && before && chapters.some((chapter) => numberOf(chapter) === numberOf(first))
  let next = isSingle ? 0 : Math.max(end, 0)
  for (const { id, title } of outlineVolumes) {
    // A new book has one chapter.
    const isOwn = chapters.length > 1 && !isWithin && volumeNumberOf(title)
    const home = findVolume(held, title, kind) ?? (isOwn ? undefined : held[next])
    if (home) homes.set(id, home.id)
    next = home ? held.indexOf(home) + 1 : held.length
  }
  return homes
}

/** Once they are tied to their items, they stand as the file has these. */
export const inPlanOrder = (chapters: readonly ChapterRecord[], order: readonly string[]): ChapterRecord[] =>
  inFileOrder(chapters, order, ({ outlineItemId }) => outlineItemId)

/**
 * Nothing is ever removed. A replaced item keeps its id, status and word target, and stands as the file has it, in another
 * volume, too. So do the episodes of a drama. `order` has the ids of the file's items.
 */
export function mergeImportedOutline(
  outline: Outline,
  payload: OutlineTextImportPayload,
  mode: ImportMode,
  kind: ProjectKind,
): Outline & { order: string[] } {
  const isDrama = kind === 'short-drama'
  const imported = payload.outlineItems.map((item, position) => {
    const title = isDrama ? normalizeShortDramaUnitTitle(item.title, position, '剧情节点') : item.title
    // A file says nothing of how long episodes are.
    const wordTarget = isDrama ? nextWordTarget(outline.outlineItems, kind) : item.wordTarget
    return fitToProjectKind({ ...item, id: uniqueId('outline'), title, wordTarget }, kind)
  })
  const file = { ...payload, outlineItems: imported }
  const matches = new Map(mode === 'overwrite' ? matchPlan(outline, file, kind) : [])
  const twinOf = ({ id }: OutlineItem) => outline.outlineItems.find((item) => item.id === matches.get(id))
  const homes = findHomes(outline, payload, kind)
  const isHome = ({ volumeId }: OutlineItem) => [...homes.values()].includes(volumeId)
  const { setting, imported: importedVolumes } = placePreface(outline, payload)
  const neededVolumes = importedVolumes.filter(({ id }) => {
    const own = imported.filter((item) => item.volumeId === id).map(twinOf)
    // The author may have renamed it.
    const home = own.find((item) => item && !isHome(item))
    if (home && !homes.has(id)) homes.set(id, home.volumeId)
    // One without items is still to be planned.
    return own.length === 0 || own.includes(undefined) || !homes.has(id)
  })
  const { volumes: placed, ids } = placeVolumes(outline.outlineVolumes, neededVolumes, kind, {
    reusable: mode === 'overwrite' ? outline.outlineVolumes : [],
    homeOf: ({ id }) => homes.get(id),
    isFirstPlan: outline.outlineItems.length === 0,
  })
  // A new volume stands where the file has it.
  const listed = placed.map((volume) => ({ volumeId: '', volume }))
  const homeOf = (id: string) => ids.get(id) ?? homes.get(id)
  const told = importedVolumes.flatMap(({ id }) => listed.find(({ volume }) => volume.id === homeOf(id)) ?? [])
  const found = new Map(imported.map((next, at) => [matches.get(next.id), [next, payload.outlineItems[at]] as const]))
  const held = outline.outlineItems.map((item) => {
    const [next, read] = found.get(item.id) ?? []
    if (!next || !read) return item
    const home = homes.get(next.volumeId) ?? ids.get(next.volumeId)
    const volumeId = (importedVolumes.length > 1 && home) || item.volumeId
    return { ...replaceItem(item, next, read, kind), volumeId }
  })
  // A file without volumes may tell of several. Where it has them, what it has moved takes nothing new along.
  const inFile = imported.map((item) => {
    const own = held.find(({ id }) => id === matches.get(item.id))
    if (own && (importedVolumes.length < 2 || !ids.has(item.volumeId))) ids.set(item.volumeId, own.volumeId)
    return own ?? { ...item, volumeId: ids.get(item.volumeId) ?? placed[0]?.id ?? '' }
  })
  const volumes = placeAsInFile(listed.slice(0, outline.outlineVolumes.length), told).map(({ volume }) => {
    if (!setting || volume.id !== ids.get(importedVolumes[0]?.id ?? '')) return volume
    const documents = [...volume.workflowDocuments, { key: SETTING, content: setting }]
    return { ...volume, workflowDocuments: normalizeWorkflowDocuments(documents) }
  })

  const order = inFile.map(({ id }) => id)
  const outlineItems = inFileOrder(placeAsInFile(held, inFile), order, ({ id }) => id)
  const chapters = followItems({ ...outline, outlineVolumes: volumes }, outlineItems, { kind })
  return { outlineVolumes: volumes, outlineItems, chapters, order }
}
