// The documents that a split writes: checkpoints, the copy that keeps received text, and the finished whole.
import { serializeStoryboardMarkdownToHtml } from '@renderer/markdown/editor-html'
import { useAppStore } from '@renderer/store'
import { persistResults } from '@renderer/store/persist-results'
import { updateActiveScriptSplitRun } from '@renderer/store/split-runs'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { hashStoryboardContent } from '@shared/storyboard/check-text'
import {
  assertHasSegments,
  copyOfChanged,
  isAbandonedCheckpoint,
  isCopyFor,
  keptTextNote,
  recoveryCopyOf,
  repeatedLeftovers,
  type SplitAuthor,
  type SplitFacts,
  splitDocumentFields,
} from '@shared/storyboard/split-document'
import { unfinishedTitle } from '@shared/storyboard/split-notices'
import type { SplitTarget } from '@shared/storyboard/split-target'
import type { StoryboardSegmentPlan, StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { errorMessage, nowIso, uniqueId } from '@shared/values'
import { keepCopy } from '../segment-images'

export interface SplitAnswer extends SplitAuthor {
  output: string
}

interface SplitDocumentsInput extends SplitFacts {
  taskKey: string
  projectId: string
  target: SplitTarget
  /** The documents as the author had them when ordering a run that had to wait for others. */
  ordered?: readonly ChapterParallelDocument[]
}

interface WriteDetails {
  title?: string
  report?: StoryboardSoftCheckReport
  aiRunId?: string
}

export type SplitDocuments = ReturnType<typeof createSplitDocuments>

const NOT_SAVED = '拆分结果尚未保存，已保留在页面中，请重试保存。'

export function createSplitDocuments(run: SplitDocumentsInput) {
  const { projectId, target } = run
  const store = useAppStore()
  const recoveryId = uniqueId('parallel')
  const recoveryTitle = unfinishedTitle(target.title)
  const createdAt = nowIso()
  let segmentPlans: StoryboardSegmentPlan[] | undefined
  let unsaved: SplitAnswer | undefined

  const documentsNow = () => store.getProjectWorkspace(projectId).chapterParallelDocuments
  /** As the author had them when ordering the run, or as it has written them. A resumed one lives on in the new text. */
  let seen = (run.ordered ?? documentsNow()).map((document) =>
    document.id === run.resumed?.id ? { ...document, isEdited: undefined } : document,
  )

  function serialize(id: string, text: string): string {
    const html = serializeStoryboardMarkdownToHtml(text)
    // The same text keeps its form, with whatever the editor has made of it.
    const held = documentsNow().find((document) => document.id === id)?.content
    return held && hashStoryboardContent(held) === hashStoryboardContent(html) ? held : html
  }

  /** Here the document is locked. Another window or machine knows nothing of the run. */
  function keepChanged(id: string): void {
    const held = documentsNow().find((document) => document.id === id)
    const copy = copyOfChanged(held, seen)
    if (held && copy) keepCopy(store, projectId, held, copy)
  }

  function write(
    id: string,
    text: string,
    author: SplitAuthor,
    { title = target.title, report, aiRunId = author.meta?.id }: WriteDetails = {},
  ): ChapterParallelDocument {
    // What the author has just typed into the document must not arrive after the new text.
    store.flushEditorContent()
    keepChanged(id)
    const content = serialize(id, text)
    const stored = store.upsertChapterParallelDocument(projectId, {
      ...splitDocumentFields(run, author),
      id,
      title,
      content,
      storyboardSegmentPlans: segmentPlans,
      storyboardSoftCheck: report && { ...report, outputHash: hashStoryboardContent(content) },
      aiRunId,
      createdAt,
      generatedAt: nowIso(),
    })
    if (!stored) throw new Error('源分集已不存在，拆分结果没有写入项目。')
    seen = [stored, ...seen.filter((document) => document.id !== id)]
    return stored
  }

  function hold(documentId: string): void {
    updateActiveScriptSplitRun(run.taskKey, (held) => ({ ...held, documentId }))
  }

  /** Answers whether there were any. One into which the author is just typing is his own, and no leftover. */
  function remove(leftoversIn: (documents: readonly ChapterParallelDocument[]) => ChapterParallelDocument[]): boolean {
    store.flushEditorContent()
    const leftovers = leftoversIn(documentsNow())
    for (const { id } of leftovers) store.deleteChapterParallelDocument(id)
    return leftovers.length > 0
  }

  /** Copies of received text, working documents, a resumed checkpoint: the finished one stands for all of them now. */
  async function removeLeftovers(saved: ChapterParallelDocument): Promise<void> {
    const ownIds = [recoveryId, target.workingId, run.resumed?.id]
    const isLeftover = (document: ChapterParallelDocument) =>
      ownIds.includes(document.id) || isCopyFor(document, saved) || isAbandonedCheckpoint(document, saved, createdAt)
    if (remove((documents) => documents.filter((document) => document.id !== saved.id && isLeftover(document))))
      await persistResults('完整分镜已保存，但本机检查点清理未保存；请再次保存工作区。')
  }

  async function saveReceived(text: string, author: SplitAuthor): Promise<void> {
    write(recoveryId, recoveryCopyOf(text, run.options !== undefined), author, { title: recoveryTitle })
    await persistResults(NOT_SAVED)
  }

  /** Keeps text of a run that has failed. Answers the reason with the place where the author finds it. */
  async function keepText(reason: string, text: string, author: SplitAuthor): Promise<string> {
    try {
      await saveReceived(text, author)
      return keptTextNote(reason, text, recoveryTitle)
    } catch (failure) {
      return `${reason.replace(/。$/, '')}；未完成正文保存失败：${errorMessage(failure)}`
    }
  }

  /** The store saves it soon by itself. */
  function saveCheckpoint(text: string, author: SplitAuthor): void {
    write(target.workingId, text, author)
    unsaved = undefined
    hold(target.documentId)
  }

  return {
    copyIds: [recoveryId, target.workingId].filter((id) => id !== target.documentId && id !== run.resumed?.id),
    saveReceived,
    keepText,

    /** Every later save carries them. */
    planSegments(plans: StoryboardSegmentPlan[]): void {
      segmentPlans = plans
    },

    /** The answer that the run is looking at, until a document holds it. */
    noteAnswer(answer?: SplitAnswer): void {
      unsaved = answer
    },

    /** An answer that failed a check was paid for too. */
    async explainFailure(reason: string): Promise<string> {
      const explained = unsaved ? await keepText(reason, unsaved.output, unsaved) : reason
      // Whoever tries again goes on from the same text, or receives it once more.
      const { id: episodeId } = run.source.chapter
      remove((documents) => repeatedLeftovers(documents.filter(({ chapterId }) => chapterId === episodeId)))
      return explained
    },

    saveCheckpoint,
    /** All there is of one that its model ends too early. Whoever tries again and gets no further keeps one of them. */
    saveShort(text: string, author: SplitAuthor): void {
      saveCheckpoint(text, author)
      const hashOf = (document?: ChapterParallelDocument) => document && hashStoryboardContent(document.content)
      const isHeld = (made: ChapterParallelDocument) => hashOf(made) === hashOf(target.replaced)
      remove((documents) => documents.filter((document) => document.id === target.workingId && isHeld(document)))
    },

    async saveFinished(
      text: string,
      author: SplitAuthor,
      report?: StoryboardSoftCheckReport,
    ): Promise<ChapterParallelDocument> {
      assertHasSegments(run.skill, text, target.replaced !== undefined)
      const saved = write(target.documentId, text, author, {
        report,
        aiRunId: author.meta?.id ?? target.replaced?.aiRunId,
      })
      unsaved = undefined
      hold(saved.id)
      await persistResults(NOT_SAVED)
      await removeLeftovers(saved)
      return saved
    },
  }
}
