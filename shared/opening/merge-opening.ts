// Brings an opening into a project that exists: what is missing is added, and only blanks are filled in.
import {
  cleanEpisodeTitleBody,
  extractShortDramaEpisodeNumber,
  normalizeShortDramaEpisodeTitle,
} from '@shared/chapters/episode-titles'
import { buildStarterChapter, normalizeChapterDraft } from '@shared/chapters/normalize'
import {
  type ChapterContext,
  findBlankStarter,
  findWrittenChapterOfSameUnit,
  hasWrittenContent,
  normalizeLookupKey,
  syncOutlineItemsToChapters,
} from '@shared/chapters/outline-sync'
import type { ChapterRecord } from '@shared/chapters/types'
import { cloneCharacters } from '@shared/characters/normalize'
import { insertIntoVolumeSection, normalizeOutlineItems } from '@shared/outline/items'
import {
  DEFAULT_VOLUME_TITLE,
  isDefaultSummary,
  isPlaceholderVolumeSummary,
  SHORT_DRAMA_DEFAULT_VOLUME_TITLE,
} from '@shared/outline/placeholders'
import type { OutlineItem, OutlineVolume, WorkflowDocument } from '@shared/outline/types'
import { createOutlineVolume } from '@shared/outline/volumes'
import { normalizeOutlineWordTarget, normalizeVolumeWordTarget } from '@shared/outline/word-targets'
import { isPlaceholderWorkflowDocument } from '@shared/outline/workflow-documents'
import { nowIso, uniqueId } from '@shared/values'
import {
  normalizeCharacterRelationships,
  normalizeOrganizations,
  normalizePlotThreads,
  normalizeWorldviewEntries,
} from '@shared/workspace/story-records'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { StoryOpeningResult } from './types'

/** How many records of each kind were added or filled in. */
export type OpeningCounts = Record<Exclude<keyof StoryOpeningResult, 'notes'>, number>

const STAND_IN = /^(?:待补充[^，。\n]{0,8}。?|新的冲突正在酝酿。)$/

const isBlank = (text: string) =>
  isDefaultSummary(text) || isPlaceholderVolumeSummary(text) || STAND_IN.test(text.trim())
const byTitle = ({ title }: { title: string }) => normalizeLookupKey(title)
const byName = ({ name }: { name: string }) => normalizeLookupKey(name)

/** The same record when it has nothing to gain. */
function withBlanksFilled<Field extends string, Held extends Record<Field, string>>(
  held: Held,
  offered: Record<Field, string>,
  fields: readonly Field[],
): Held {
  const gained = fields.filter((field) => isBlank(held[field]) && !isBlank(offered[field]))
  return gained.length === 0 ? held : { ...held, ...Object.fromEntries(gained.map((field) => [field, offered[field]])) }
}

function mergeRecords<Field extends string, Entry extends Record<Field, string>>(
  held: readonly Entry[],
  offered: readonly Entry[],
  keyOf: (entry: Entry) => string,
  fields: readonly Field[],
  insert: (list: Entry[], entry: Entry) => Entry[] = (list, entry) => [...list, entry],
): Entry[] {
  let list = [...held]
  for (const entry of offered.filter(keyOf)) {
    const position = list.findIndex((other) => keyOf(other) === keyOf(entry))
    const match = list[position]
    if (match) list[position] = withBlanksFilled(match, entry, fields)
    else list = insert(list, entry)
  }
  return list
}

const appendInOrder = <Entry>(list: Entry[], entry: Entry) => [...list, { ...entry, sortOrder: list.length }]

function mergeCast(held: ProjectWorkspace, result: StoryOpeningResult) {
  const characters = mergeRecords(
    held.characters,
    cloneCharacters(result.characters),
    byName,
    ['role', 'description'],
    appendInOrder,
  )
  const idOf = (name: string) => characters.find((character) => byName(character) === byName({ name }))?.id
  const relationships = result.characterRelationships.flatMap(({ fromName, toName, ...fields }) => {
    const [fromCharacterId, toCharacterId] = [idOf(fromName), idOf(toName)]
    const isPair = fromCharacterId && toCharacterId && fromCharacterId !== toCharacterId
    return isPair ? { ...fields, fromCharacterId, toCharacterId } : []
  })
  return {
    characters,
    organizations: mergeRecords(
      held.organizations,
      normalizeOrganizations(result.organizations),
      byName,
      ['type', 'description', 'motto'],
      appendInOrder,
    ),
    characterRelationships: mergeRecords(
      held.characterRelationships,
      normalizeCharacterRelationships(relationships),
      ({ fromCharacterId, toCharacterId }) => `${fromCharacterId}\n${toCharacterId}`,
      ['type', 'description'],
    ),
  }
}

/** The starter volume, while it has no outline, becomes the opening's first volume instead of standing before it. */
function mergeVolumes(held: ProjectWorkspace, result: StoryOpeningResult, { projectKind }: ChapterContext) {
  const offered = result.outlineVolumes.map((volume) =>
    createOutlineVolume({ ...volume, wordTarget: normalizeVolumeWordTarget(volume.wordTarget, projectKind) }),
  )
  const [only, ...others] = held.outlineVolumes
  const [first] = offered
  const isStarter =
    only &&
    others.length + held.outlineItems.length === 0 &&
    [DEFAULT_VOLUME_TITLE, SHORT_DRAMA_DEFAULT_VOLUME_TITLE].includes(only.title) &&
    !offered.some((volume) => byTitle(volume) === byTitle(only))
  const volumes = isStarter && first ? [{ ...only, title: first.title }] : held.outlineVolumes
  return mergeRecords(volumes, offered, byTitle, ['summary'])
}

/** The chapters whose plot the author has noted. The starter chapter holds only the premise. */
function plannedChapters({ chapters }: ProjectWorkspace, { projectKind }: ChapterContext): ChapterRecord[] {
  const starterTitle = buildStarterChapter('', projectKind).title
  return chapters.filter(({ title, summary }) => title !== starterTitle && !isBlank(summary))
}

/** An opening numbers its episodes from 1, so an episode is known by its name, and a new one is numbered on. */
function createEpisodeTitler(held: ProjectWorkspace, context: ChapterContext): (title: string) => string {
  const nameOf = (title: string) => normalizeLookupKey(cleanEpisodeTitleBody(title))
  const written = held.chapters.filter((chapter) => hasWrittenContent(chapter, context))
  const taken = [...written, ...plannedChapters(held, context), ...held.outlineItems]
  const titles = new Map(taken.map(({ title }) => [nameOf(title), title]))
  let last = Math.max(0, ...taken.map(({ title }) => extractShortDramaEpisodeNumber(title) ?? 0))
  return (title) => {
    const own = titles.get(nameOf(title)) ?? normalizeShortDramaEpisodeTitle(title, ++last, '剧情节点')
    if (nameOf(title)) titles.set(nameOf(title), own)
    return own
  }
}

function mergeNovelChapters(
  held: readonly ChapterRecord[],
  result: StoryOpeningResult,
  { items, volumeId, context }: { items: OutlineItem[]; volumeId: string; context: ChapterContext },
): ChapterRecord[] {
  const itemTitled = (title: string) => items.find((item) => byTitle(item) === byTitle({ title }))
  let chapters = [...held]
  for (const offered of result.chapters.filter(byTitle)) {
    const item = itemTitled(offered.outlineTitle) ?? itemTitled(offered.title)
    const place = { outlineItemId: item?.id ?? '', volumeId: item?.volumeId ?? volumeId }
    const starter = findBlankStarter(chapters, context)
    const ownerless = chapters.filter(({ outlineItemId }) => !items.some(({ id }) => id === outlineItemId))
    const written = findWrittenChapterOfSameUnit(ownerless, { title: offered.title, volumeId: place.volumeId }, context)
    const match = chapters.find(
      (chapter) => byTitle(chapter) === byTitle(offered) || chapter.outlineItemId === item?.id,
    )
    if (match) {
      const bound = item && !match.outlineItemId ? { ...match, outlineItemId: item.id } : match
      chapters[chapters.indexOf(match)] = withBlanksFilled(bound, offered, ['summary'])
    } else if (starter) {
      chapters = [withBlanksFilled({ ...starter, ...place, title: offered.title }, offered, ['summary'])]
    } else if (written) {
      // Its text was not written after this plan, so it keeps its own title and summary.
      chapters = chapters.map((chapter) =>
        chapter === written ? { ...written, outlineItemId: place.outlineItemId } : chapter,
      )
    } else {
      const { title, summary, wordTarget } = offered
      chapters = insertIntoVolumeSection(chapters, normalizeChapterDraft({ ...place, title, summary, wordTarget }))
    }
  }
  return chapters
}

function mergeOutline(held: ProjectWorkspace, result: StoryOpeningResult, context: ChapterContext, volumeId: string) {
  const isDrama = context.projectKind === 'short-drama'
  const ownTitle = isDrama ? createEpisodeTitler(held, context) : (title: string) => title
  const outlineVolumes = mergeVolumes(held, result, context)
  const plans = new Map(plannedChapters(held, context).map((chapter) => [byTitle(chapter), chapter.summary]))
  const offeredItems = result.outlineItems.map(({ volumeTitle, title, wordTarget, conflict, summary }) => ({
    id: uniqueId('outline'),
    volumeId: outlineVolumes.find((volume) => byTitle(volume) === byTitle({ title: volumeTitle }))?.id ?? volumeId,
    title: ownTitle(title),
    conflict,
    summary: plans.get(byTitle({ title: ownTitle(title) })) ?? summary,
    wordTarget: normalizeOutlineWordTarget(wordTarget, context.projectKind),
  }))
  const items = mergeRecords(
    held.outlineItems,
    normalizeOutlineItems(offeredItems),
    byTitle,
    ['conflict', 'summary'],
    insertIntoVolumeSection,
  )
  const changedItems = items.filter((item) => !held.outlineItems.includes(item))
  const outline = { outlineVolumes, outlineItems: items, chapters: held.chapters }
  const chapters = isDrama
    ? syncOutlineItemsToChapters(outline, changedItems, context).chapters
    : mergeNovelChapters(held.chapters, result, { items, volumeId, context })

  const threads = result.plotThreads.map(({ openedInChapterTitle, ...thread }) => {
    const key = byTitle({ title: ownTitle(openedInChapterTitle) })
    const itemId = items.find((item) => byTitle(item) === key)?.id
    const chapter =
      chapters.find((chapter) => byTitle(chapter) === key) ??
      chapters.find(({ outlineItemId }) => itemId && outlineItemId === itemId)
    return { ...thread, openedInChapterId: chapter?.id }
  })
  const plotThreads = mergeRecords(held.plotThreads, normalizePlotThreads(threads), byTitle, ['description'])
  return { outlineVolumes, outlineItems: items, chapters, plotThreads }
}

/** The outline notes what was added to it, also in a document that nobody has written yet. */
const NOTES_ALONE = /^(?:# .*\s+)?(?=## 分[组卷]补全)/

function writtenDocument({ content }: WorkflowDocument, offered: string): string {
  if (isPlaceholderWorkflowDocument({ content })) return offered
  return NOTES_ALONE.test(content) ? `${offered}\n\n${content.replace(NOTES_ALONE, '')}` : content
}

function mergeDocuments(volume: OutlineVolume, result: StoryOpeningResult): OutlineVolume {
  const workflowDocuments = volume.workflowDocuments.map((document) => {
    const offered = result.workflowDocuments[document.key]?.trim()
    const content = offered ? writtenDocument(document, offered) : document.content
    return content === document.content ? document : { ...document, content, updatedAt: nowIso() }
  })
  return { ...volume, workflowDocuments }
}

/** The workflow documents, and items without a volume of their own, go to the volume `volumeId`. */
export function mergeStoryOpening(
  held: ProjectWorkspace,
  result: StoryOpeningResult,
  context: ChapterContext,
  volumeId: string,
): { workspace: ProjectWorkspace; counts: OpeningCounts } {
  const entries = normalizeWorldviewEntries(result.worldviewEntries)
  const merged = {
    worldviewEntries: mergeRecords(held.worldviewEntries, entries, byTitle, ['type', 'content'], appendInOrder),
    ...mergeCast(held, result),
    ...mergeOutline(held, result, context, volumeId),
  }
  const outlineVolumes = merged.outlineVolumes.map((volume) =>
    volume.id === volumeId ? mergeDocuments(volume, result) : volume,
  )

  const countNew = (after: readonly object[], before: readonly object[]) =>
    after.filter((entry) => !before.includes(entry)).length
  const count = (kind: keyof typeof merged) => countNew(merged[kind], held[kind])
  const documentsOf = (volumes: OutlineVolume[]) => volumes.find(({ id }) => id === volumeId)?.workflowDocuments ?? []
  const counts = {
    worldviewEntries: count('worldviewEntries'),
    characters: count('characters'),
    organizations: count('organizations'),
    characterRelationships: count('characterRelationships'),
    outlineVolumes: count('outlineVolumes'),
    outlineItems: count('outlineItems'),
    chapters: count('chapters'),
    plotThreads: count('plotThreads'),
    workflowDocuments: countNew(documentsOf(outlineVolumes), documentsOf(held.outlineVolumes)),
  }
  const outlineItems = merged.outlineItems.map((item, sortOrder) => ({ ...item, sortOrder }))
  return { workspace: { ...held, ...merged, outlineVolumes, outlineItems }, counts }
}
