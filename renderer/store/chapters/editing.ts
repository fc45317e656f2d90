import { bookOf } from '@shared/chapters/book'
import { chapterKey } from '@shared/chapters/chapter-key'
import { normalizeChapterDraft } from '@shared/chapters/normalize'
import { findLeftPlot } from '@shared/chapters/outline-place'
import { haveTwoNames, tiesByName, tieTo, withTie } from '@shared/chapters/plan-links'
import type { ChapterRecord } from '@shared/chapters/types'
import type { ChapterMutationPayload } from '@shared/mutations/types'
import { inVolumeOrder } from '@shared/outline/items'
import { insertIntoStory } from '@shared/outline/next-number'
import { isDigest } from '@shared/text/digest'
import { extractShortDramaEpisodeNumber, withEpisodeNumber } from '@shared/text/episode-titles'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { dropUndefined } from '@shared/values'
import type { StoreCore } from '../core'
import { removeById } from '../core/lists'
import { rememberOpenChapter } from '../core/open-chapters'
import { keepChapter } from './kept-texts'

type ChapterChanges = Partial<Omit<ChapterRecord, 'id'>>

interface UpdateChapterOptions {
  /** False leaves the change to the next snapshot save. */
  persistMutation?: boolean
  projectId?: string
}

export type ChapterEditing = ReturnType<typeof createChapterEditing>

const MUTATION_FIELDS = [
  'title',
  'summary',
  'status',
  'wordTarget',
  'content',
  'humanizedContent',
  'outlineItemId',
] as const

/** A blank title, summary, status or volume keeps the one that the chapter has. */
function givenChanges({ title, summary, status, volumeId, ...others }: ChapterChanges): ChapterChanges {
  return dropUndefined({
    ...others,
    title: title?.trim() || undefined,
    summary: summary?.trim() || undefined,
    status: status || undefined,
    volumeId: volumeId || undefined,
  })
}

function isSameChapter(held: ChapterRecord, next: ChapterRecord): boolean {
  return (
    held.volumeId === next.volumeId &&
    held.summarySource === next.summarySource &&
    MUTATION_FIELDS.every((name) => held[name] === next[name]) &&
    JSON.stringify(held.assetAssociationOverrides) === JSON.stringify(next.assetAssociationOverrides)
  )
}

/** Shorter texts are soon written again. */
const LONG_BODY = 500

/** Too much is gone for an edit: it was selected, perhaps for copying, and typed over. */
const isTypedOver = (held: string, next: string) => held.length >= LONG_BODY && next.length < held.length / 5

export function createChapterEditing(core: StoreCore) {
  const { state, ledger, revision, workspaces, bodies, persistence } = core
  const { selectedProjectId, selectedChapterId } = state
  /** The texts out of which much was cut at once, by chapter, until a chapter gets another tie. */
  const cutTexts = new Map<string, string>()

  function queueChanges(projectId: string, chapter: ChapterRecord, given: ChapterChanges): void {
    const fields: ChapterMutationPayload = {}
    for (const name of MUTATION_FIELDS) if (name in given) fields[name] = chapter[name]
    if (Object.keys(fields).length > 0) persistence.queueChapterMutation(projectId, chapter.id, fields)
    if (given.assetAssociationOverrides) {
      persistence.queueChapterAssetAssociationMutation(projectId, chapter.id, chapter.assetAssociationOverrides)
    }
  }

  /** The one way to edit a chapter. It runs for every report of the editor, so it touches no other body. */
  function updateChapter(chapterId: string, changes: ChapterChanges, options: UpdateChapterOptions = {}): void {
    const { persistMutation = true, projectId = selectedProjectId.value } = options
    const held = core.requireProject(projectId) && workspaces.findChapter(projectId, chapterId)
    if (!held) return
    const key = chapterKey(projectId, chapterId)
    const given = givenChanges(changes)
    const kind = workspaces.getProjectKind(projectId)
    if (given.title && kind === 'short-drama')
      given.title = withEpisodeNumber(given.title, extractShortDramaEpisodeNumber(held.title))
    // The placeholder of a cold chapter, handed back with its other fields, is no new body.
    if (ledger.cold.has(key) && given.content === held.content) delete given.content
    if (isDigest(given.humanizedContent)) delete given.humanizedContent
    if (given.outlineItemId !== undefined && given.outlineItemId !== held.outlineItemId) {
      given.summary ??= withTie(workspaces.getProjectWorkspace(projectId), held, given.outlineItemId).summary
      cutTexts.clear()
    }
    const { summarySource: _ofFormerSummary, ...untold } = held
    const isSameSummary = given.summary === undefined || given.summary === held.summary
    const next = normalizeChapterDraft({ ...(isSameSummary ? held : untold), ...given, id: chapterId }, kind)
    if (isSameChapter(held, next)) return

    ledger.invalidateReads(key)
    function put(): void {
      if (given.content === undefined) workspaces.replaceChapter(projectId, next)
      else bodies.putWithBody(projectId, next)
      workspaces.markEdited(projectId)
    }
    const moved = next.volumeId !== held.volumeId
    // An episode's number may move with a teammate's at any time, and only a snapshot tells from which one its author went on.
    const isRenamedEpisode = kind === 'short-drama' && next.title !== held.title
    if (kind === 'short-drama') delete given.title
    // No mutation carries these.
    const needsSnapshot = moved || isRenamedEpisode || next.summarySource !== held.summarySource
    if (needsSnapshot || !persistMutation) put()
    else revision.ignoring(put)
    if (persistMutation) queueChanges(projectId, next, given)
    if (moved)
      workspaces.updateProjectWorkspace(projectId, (held) => {
        const chapters = insertIntoStory(removeById(held.chapters, chapterId), next)
        return { ...held, chapters: inVolumeOrder(chapters, held.outlineVolumes) }
      })
    if (needsSnapshot) persistence.schedulePersist('fast')
  }

  /** What the editor reports may arrive after another project was opened. */
  function projectOfChapter(chapterId: string): string | undefined {
    const candidates = [selectedProjectId.value, ...state.projects.value.map(({ id }) => id)]
    return candidates.find((id) => workspaces.findChapter(id, chapterId))
  }

  function updateChapterContent(content: string, chapterId = selectedChapterId.value): void {
    const projectId = projectOfChapter(chapterId)
    const held = projectId && workspaces.findChapter(projectId, chapterId)
    if (!held) return
    if (isTypedOver(held.content, content)) keepChapter(core, projectId, held)
    if (held.content.length - content.length >= LONG_BODY && workspaces.getProjectKind(projectId) === 'novel')
      cutTexts.set(chapterId, getPlainTextFromEditorContent(held.content))
    rememberOpenChapter(projectId, chapterId)
    updateChapter(chapterId, { content }, { projectId })
  }

  /** Has a chapter tell another item, or none. With `formerTitle`, because its author has just called it that. */
  function retie(chapterId: string, itemId: string, formerTitle?: string): void {
    const projectId = projectOfChapter(chapterId) ?? ''
    const held = workspaces.findChapter(projectId, chapterId)
    if (!held || held.outlineItemId === itemId) return
    const book = workspaces.getProjectWorkspace(projectId)
    const chapters = tieTo(book, held, itemId, workspaces.getChapterContext(projectId), formerTitle)
    // Its author may have planned it before it had its item.
    const isHeld = [...chapters, bookOf(book).itemOf(held)].some((each) => each?.summary === held.summary)
    if (!isHeld && ledger.wordCount(projectId, held) === 0) keepChapter(core, projectId, held)
    core.changeProject(projectId, (now) => ({ ...now, chapters }))
    cutTexts.clear()
  }

  /** To be called once the author has given a chapter its new title, which may name what it tells of the plan. */
  function tellNamesake(chapterId: string, formerTitle: string): void {
    const projectId = projectOfChapter(chapterId)
    // An episode and its item have one number.
    if (!projectId || workspaces.getProjectKind(projectId) !== 'novel') return
    core.editorFlushes.call()
    if (workspaces.findChapter(projectId, chapterId)?.title !== formerTitle) tellSource(chapterId)
    const [book, context] = [workspaces.getProjectWorkspace(projectId), workspaces.getChapterContext(projectId)]
    for (const [id, itemId] of tiesByName(book, chapterId, formerTitle, context))
      retie(id, itemId, id === chapterId ? formerTitle : undefined)
    const left = findLeftPlot(book, workspaces.getProjectWorkspace(projectId))
    if (left) core.notices.call(`“${left.title}”的剧情现在没有章节。要写它，请在大纲里给它创建章节`)
  }

  /** What was cut out of a chapter, and has got a name of its own, still tells what that does, not the plot it was offered. */
  function tellSource(chapterId: string): void {
    const { chapters, outlineItems } = workspaces.getProjectWorkspace(selectedProjectId.value)
    const chapter = chapters.find(({ id }) => id === chapterId)
    const item = bookOf({ chapters, outlineItems }).itemOf(chapter)
    if (!chapter || !item || !haveTwoNames(chapter, item) || chapter.content.length < LONG_BODY) return
    const text = getPlainTextFromEditorContent(chapter.content)
    const isCutFrom = ({ id }: ChapterRecord) =>
      id !== chapterId && [text.slice(0, 50), text.slice(-50)].every((end) => cutTexts.get(id)?.includes(end))
    const source = chapters.find(isCutFrom)
    if (source) updateChapter(chapterId, { outlineItemId: source.outlineItemId })
  }

  /** Renames the open chapter. */
  const updateChapterTitle = (title: string): void => updateChapter(selectedChapterId.value, { title })

  return { updateChapter, updateChapterContent, updateChapterTitle, retie, tellNamesake, tellSource, projectOfChapter }
}
