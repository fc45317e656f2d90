import type { OutlineItem } from '@shared/outline/types'
import type { ProjectKind } from '@shared/projects/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import type { PlotThread, ProjectWorkspace } from '@shared/workspace/types'
import { bookOf } from './book'
import { chaptersOfBook } from './conflict-copy'
import { type ChapterContext, hasWrittenContent } from './outline-sync'
import { isReplacedBy } from './replaced-text'
import type { ChapterRecord } from './types'

type ChapterCollections = Pick<
  ProjectWorkspace,
  'chapters' | 'chapterVersions' | 'chapterParallelDocuments' | 'assetExtractionState' | 'plotThreads' | 'outlineItems'
>

/** What goes, and the collections as they are afterwards. The host deletes the versions of a chapter along with it. */
export interface ChapterBatchDeletionPlan extends ChapterCollections {
  chapterIds: string[]
  chapterParallelDocumentIds: string[]
  /** The chapter to select afterwards. */
  fallbackChapterId: string
}

/** The selected chapter when it stays, else its nearest neighbour that does, the earlier one first. */
export function resolveFallbackChapterId(
  chapters: readonly { id: string }[],
  deletedIds: ReadonlySet<string>,
  selectedId: string,
): string {
  if (selectedId && !deletedIds.has(selectedId)) return selectedId
  const selected = chapters.findIndex(({ id }) => id === selectedId)
  for (let distance = 1; distance <= chapters.length; distance++) {
    const neighbours = [chapters[selected - distance], chapters[selected + distance]]
    const survivor = neighbours.find((chapter) => chapter && !deletedIds.has(chapter.id))
    if (survivor) return survivor.id
  }
  return ''
}

/** `homes`: of each deleted chapter the one that has its text by now, if any. */
function detachThread(thread: PlotThread, homes: ReadonlyMap<string, string>): PlotThread {
  const { openedInChapterId: opened, closedInChapterId: closed = '', ...rest } = thread
  if (!homes.has(opened) && !homes.has(closed)) return thread
  const moved = { ...rest, openedInChapterId: homes.get(opened) ?? opened }
  const closedInChapterId = homes.get(closed) ?? closed
  if (closedInChapterId) return { ...moved, closedInChapterId }
  return closed ? { ...moved, status: 'open' } : moved
}

/** In characters. A shorter text may stand in another one by chance. */
const LEAST_JOINED = 200
/** Two scripts with the same cast have a quarter of their lines in common. */
const JOINED_SHARE = 0.5

/**
 * Of each of these chapters, the one in which its text stands by now, as far as the page has both in memory: whoever joins two
 * chapters deletes one right away.
 */
function findHomes(chapterIds: readonly string[], { chapters, chapterVersions }: ChapterCollections) {
  const textOf = ({ content }: { content: string }) => getPlainTextFromEditorContent(content)
  const rest = chaptersOfBook(chapters.filter(({ id }) => !chapterIds.includes(id)))
  const others = rest.map((one) => ({ id: one.id, text: textOf(one) }))
  return new Map(
    chapterIds.map((id) => {
      // It may have been emptied before. Where its text is not in memory, a version says nothing about that.
      const own = chapters.filter((one) => one.id === id && one.content)
      const versions = chapterVersions.filter(({ chapterId }) => chapterId === own[0]?.id)
      const text = [...own, ...versions].map(textOf).find(Boolean) ?? ''
      const home = others.find((other) => text.length >= LEAST_JOINED && !isReplacedBy(text, other.text, JOINED_SHARE))
      return [id, home?.id ?? '']
    }),
  )
}

/** The plots that nobody tells without these chapters. `joined` are those whose texts stand in another one by now. */
export function plotsWithout(chapterIds: readonly string[], book: ChapterCollections) {
  const { tellersOf } = bookOf(book)
  const homes = findHomes(chapterIds, book)
  const isLeft = ({ id }: OutlineItem) => tellersOf(id).length > 0 && tellersOf(id).every((one) => homes.has(one.id))
  const left = book.outlineItems.filter(isLeft)
  return { left, joined: left.filter(({ id }) => tellersOf(id).every((one) => homes.get(one.id))), homes }
}

/** What nobody tells is a plan again; what another text tells is not, unless a blank episode comes back for it. */
function replanned(items: readonly OutlineItem[], { left, joined }: ReturnType<typeof plotsWithout>): OutlineItem[] {
  return items.map((item) => {
    if (joined.includes(item)) return { ...item, status: 'done' }
    return ['done', 'drafting'].includes(item.status) && left.includes(item) ? { ...item, status: 'planned' } : item
  })
}

function withoutKeys<T>(ledger: Record<string, T>, keys: ReadonlySet<string>): Record<string, T> {
  return Object.fromEntries(Object.entries(ledger).filter(([key]) => !keys.has(key)))
}

/** No plan when nothing would go, or everything: one chapter always remains. */
export function createChapterBatchDeletionPlan(
  workspace: ChapterCollections,
  requestedIds: readonly string[],
  selectedChapterId: string,
  kind: ProjectKind = 'novel',
): ChapterBatchDeletionPlan | undefined {
  const { chapters, chapterVersions, chapterParallelDocuments, assetExtractionState: state } = workspace
  const requested = new Set(requestedIds.map((id) => id.trim()))
  const chapterIds = chapters.map(({ id }) => id).filter((id) => requested.has(id))
  if (chapterIds.length === 0 || chapterIds.length === chapters.length) return undefined
  const deleted = new Set(chapterIds)
  const plots = plotsWithout(chapterIds, workspace)
  const goes = (record: { chapterId: string }) => deleted.has(record.chapterId)
  return {
    chapterIds,
    chapterParallelDocumentIds: chapterParallelDocuments.filter(goes).map(({ id }) => id),
    chapters: chapters.filter(({ id }) => !deleted.has(id)),
    chapterVersions: chapterVersions.filter((version) => !goes(version)),
    chapterParallelDocuments: chapterParallelDocuments.filter((document) => !goes(document)),
    assetExtractionState: {
      ...state,
      characters: withoutKeys(state.characters, deleted),
      scenes: withoutKeys(state.scenes, deleted),
      props: withoutKeys(state.props, deleted),
    },
    plotThreads: workspace.plotThreads.map((thread) => detachThread(thread, plots.homes)),
    outlineItems: replanned(workspace.outlineItems, kind === 'novel' ? plots : { ...plots, joined: [] }),
    fallbackChapterId: resolveFallbackChapterId(chapters, deleted, selectedChapterId),
  }
}

/** Which of these chapters hold nothing but the words of their items, and so go with them. One chapter always remains. */
function parted(own: readonly ChapterRecord[], book: ChapterCollections, context: ChapterContext) {
  const { chapters, chapterVersions, chapterParallelDocuments } = book
  const holders = new Set([...chapterVersions, ...chapterParallelDocuments].map(({ chapterId }) => chapterId))
  const isEmpty = (chapter: ChapterRecord) =>
    !holders.has(chapter.id) &&
    !hasWrittenContent(chapter, context) &&
    chapter.assetAssociationOverrides.temporaryImages.length === 0 &&
    (isStandIn(chapter.summary) || chapter.summary.trim() === bookOf(book).itemOf(chapter)?.summary.trim())
  const going = own.filter(isEmpty)
  return going.length === chapters.length
    ? { going: [], staying: [...own] }
    : { going, staying: own.filter((chapter) => !going.includes(chapter)) }
}

/** What becomes of the episodes of a drama's outline item when that is deleted: the script of a blank one would still be ordered. */
export function episodesWithoutItem(item: OutlineItem, book: ChapterCollections, context: ChapterContext) {
  const isDrama = context.projectKind === 'short-drama'
  const own = book.chapters.filter(({ outlineItemId }) => isDrama && outlineItemId === item.id)
  return parted(own, book, context)
}

/** What becomes of a volume's chapters when that is deleted with its outline. */
export const chaptersWithoutVolume = (volumeId: string, book: ChapterCollections, context: ChapterContext) =>
  parted(
    book.chapters.filter((chapter) => chapter.volumeId === volumeId),
    book,
    context,
  )
