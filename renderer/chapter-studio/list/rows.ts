import type { ScriptSplitRun } from '@renderer/store/split-runs'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import type { OutlineVolume } from '@shared/outline/types'
import { formatVolumeLabel } from '@shared/outline/volumes'
import type { ProjectKind } from '@shared/projects/types'
import { matchesQuery, normalizeQuery } from '@shared/text/search'
import { normalizeNumberedUnitTitle } from '@shared/text/unit-numbers'
import { readUnitTitle } from '@shared/text/unit-titles'
import { groupBy } from '@shared/values'

/** What the list shows of a chapter, apart from its length. */
export type ChapterHeading = Pick<ChapterRecord, 'id' | 'title' | 'status' | 'volumeId'>

interface ChapterGroup {
  volume: OutlineVolume
  label: string
  chapters: ChapterHeading[]
}

export type TreeRow = { key: string } & (
  | { type: 'volume'; group: ChapterGroup; expanded: boolean }
  | { type: 'chapter'; chapter: ChapterHeading; hasChildren: boolean; expanded: boolean }
  | { type: 'main-document'; chapter: ChapterHeading }
  | { type: 'parallel-document'; document: ChapterParallelDocument }
  | { type: 'pending-document'; chapterId: string; run: ScriptSplitRun }
  | { type: 'add'; volumeId: string }
)

interface TreeView {
  /** The keys of the volume and chapter rows that are folded. */
  folded: ReadonlySet<string>
  /** A search shows its hits whatever is folded. */
  searching: boolean
  batchMode: boolean
}

/** Whoever looks for 第12章 also means 第十二章. */
const inDigits = (title: string) => normalizeNumberedUnitTitle(normalizeNumberedUnitTitle(title, '章'), '集')

/**
 * The volumes with their chapters. A keyword keeps the chapters whose title, or whose volume's title, holds it.
 * A title counts as it is written and as the list shows it.
 */
export function filterGroups(
  volumes: readonly OutlineVolume[],
  chapters: readonly ChapterHeading[],
  keyword: string,
  kind?: ProjectKind,
): ChapterGroup[] {
  const query = normalizeQuery(inDigits(keyword.trim()))
  function matches({ title }: { title: string }): boolean {
    const { number, name } = splitNumberedTitle(title)
    return matchesQuery(query, title, inDigits(title), `${number} ${name}`)
  }
  const byVolume = groupBy(chapters, ({ volumeId }) => volumeId)
  return volumes.flatMap((volume, position) => {
    const all = byVolume.get(volume.id) ?? []
    const listed = matches(volume) ? all : all.filter(matches)
    if (listed.length === 0 && !matches(volume)) return []
    return { volume, label: formatVolumeLabel(volume, position, 'formal', kind), chapters: listed }
  })
}

/** What is kept beside the chapters, and what is being written there. */
interface BesideChapters {
  documents: readonly ChapterParallelDocument[]
  runs: readonly ScriptSplitRun[]
}

function chapterRows(chapter: ChapterHeading, { documents, runs }: BesideChapters, view: TreeView): TreeRow[] {
  const key = `chapter:${chapter.id}`
  const hasChildren = documents.length + runs.length > 0 && !view.batchMode
  const expanded = hasChildren && (view.searching || !view.folded.has(key))
  const own: TreeRow = { key, type: 'chapter', chapter, hasChildren, expanded }
  if (!expanded) return [own]
  return [
    own,
    { key: `main:${chapter.id}`, type: 'main-document', chapter },
    ...documents.map((document): TreeRow => ({ key: `document:${document.id}`, type: 'parallel-document', document })),
    ...runs
      .filter(({ documentId }) => !documentId)
      .map((run): TreeRow => ({ key: `pending:${run.taskKey}`, type: 'pending-document', chapterId: chapter.id, run })),
  ]
}

/** The tree as one flat list, of which only the rows in view are built. */
export function buildRows(
  groups: readonly ChapterGroup[],
  { documents, runs }: BesideChapters,
  view: TreeView,
): TreeRow[] {
  const copyIds = new Set(runs.flatMap((run) => run.copyIds ?? []))
  const documentsOf = groupBy(
    documents.filter(({ id }) => !copyIds.has(id)),
    ({ chapterId }) => chapterId,
  )
  const runsOf = groupBy(runs, ({ chapterId }) => chapterId)
  const besideOf = ({ id }: ChapterHeading) => ({ documents: documentsOf.get(id) ?? [], runs: runsOf.get(id) ?? [] })
  return groups.flatMap((group) => {
    const volumeId = group.volume.id
    const key = `volume:${volumeId}`
    const expanded = view.searching || !view.folded.has(key)
    const rows: TreeRow[] = [{ key, type: 'volume', group, expanded }]
    if (!expanded) return rows
    for (const chapter of group.chapters) rows.push(...chapterRows(chapter, besideOf(chapter), view))
    if (!view.batchMode && !view.searching) rows.push({ key: `add:${volumeId}`, type: 'add', volumeId })
    return rows
  })
}

/** 第十二章：夜航 as 12 and 夜航, so that numbers and names line up down the list. */
export function splitNumberedTitle(title: string): { number: string; name: string } {
  const { number = 0, last, rest = '', name = '' } = readUnitTitle(title) ?? {}
  const isShown = name && !last && /^[：:\s]/.test(rest) && number > 0 && number < 10_000
  return isShown ? { number: String(number), name } : { number: '', name: title }
}

/** Answers `previous` while only texts have changed, so that a pause in typing does not rebuild the list. */
export function headingsOf(chapters: readonly ChapterRecord[], previous: ChapterHeading[] = []): ChapterHeading[] {
  const isKnown = ({ id, title, status, volumeId }: ChapterRecord, index: number) => {
    const old = previous[index]
    return old?.id === id && old.title === title && old.status === status && old.volumeId === volumeId
  }
  if (chapters.length === previous.length && chapters.every(isKnown)) return previous
  return chapters.map(({ id, title, status, volumeId }) => ({ id, title, status, volumeId }))
}
