// What one turn tells the model. It stays small: the agent reads the rest through its tools.
import type { AiRequest } from '@renderer/ai/client'
import { CHAPTER_CHAT_TASK_KEY } from '@renderer/ai/context/assistant-vocabulary'
import { buildChapterAssistantContext } from '@renderer/ai/context/chapter-context'
import { readNeighbourhood, textsIn } from '@renderer/ai/context/neighbourhood'
import { bookAtChapter } from '@renderer/ai/context/place'
import { buildSkillSwitches } from '@renderer/ai/context/project-skills'
import type { AppStore } from '@renderer/store'
import type { ChapterTextSelection } from '@renderer/store/places'
import { chapterWithin } from '@shared/ai/context-budget'
import type { ProposedEdit } from '@shared/ai/edits'
import type { SaidEdit } from '@shared/ai/tasks/writing'
import type { ChapterAssistantMessage } from '@shared/assistant/chapter-sessions'
import { withoutUnticked } from '@shared/assistant/context-modules'
import { createChapterAssistantSettingsSnapshot } from '@shared/assistant/models'
import type { ChapterAssistantTemplate } from '@shared/projects/types'
import { SHORT_DRAMA_SKILL_ID } from '@shared/skills/selection'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asText } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { saidBefore } from '../said-before'
import { editCallsOf, splitKnowledgeNotice } from './replies'

const CHAPTER_TEXT_LIMIT = 8000
const DOCUMENT_TEXT_LIMIT = 12_000
const RECENT_MESSAGE_COUNT = 6

export type TurnMaterial = NonNullable<Awaited<ReturnType<typeof readTurnMaterial>>>

export interface Turn {
  prompt: string
  template?: ChapterAssistantTemplate
  /** The replies that the same question has got before. */
  insteadOf?: string[]
  selection: ChapterTextSelection | null
  /** The conversation before this turn. */
  history: readonly ChapterAssistantMessage[]
  enabledContextModules: readonly string[]
  /** What earlier replies have proposed. */
  waitingEdits?: readonly ProposedEdit[]
}

/** The open chapter with the author's latest words, and its neighbours. Nothing when it is gone meanwhile. */
export async function readTurnMaterial(store: AppStore) {
  const { selectedProjectId: projectId, selectedChapterId: chapterId } = store
  store.flushEditorContent()
  const document = store.selectedChapterParallelDocument
  await store.flushChapterMutations()
  const chapter = await store.readChapterWithBody(chapterId, projectId)
  const project = store.projects.find(({ id }) => id === projectId)
  const workspace = store.projectWorkspaces[projectId]
  if (!chapter || !project || !workspace) return undefined
  const around = await readNeighbourhood(workspace, chapter, textsIn(store, projectId))
  return { project, workspace, document, around }
}

function textAround(selection: ChapterTextSelection | null) {
  const { prefixText, suffixText } = selection ?? {}
  return prefixText === undefined || suffixText === undefined ? undefined : { prefixText, suffixText }
}

/** Each with the chapter that it is about, where another one was open. A question was asked where its reply says. */
function withPlaces(history: Turn['history'], { chapters }: ProjectWorkspace, openId: string) {
  return history.map((message, at) => {
    const { chapterId = openId } = message.role === 'user' ? (history[at + 1] ?? message) : message
    const chapter = chapters.find(({ id }) => id === chapterId)
    return { ...message, saidIn: chapterId === openId ? undefined : (chapter?.title ?? '已删除的章节') }
  })
}

/** “再短一点” and “撤回刚才的” speak of words that stand in no reply. */
function editsOf(message: ChapterAssistantMessage): SaidEdit[] {
  return editCallsOf(message)
    .filter(({ status }) => status === 'done')
    .map(({ args }) => {
      const { operation, target, search, target_type: type = 'text', content } = args
      const isWholeQuote = operation === 'replace' && type === 'text'
      return { old: isWholeQuote ? asText(target) || asText(search) : '', text: asText(content) }
    })
}

export function buildTurnRequest(store: AppStore, material: TurnMaterial, turn: Turn): AiRequest<'chapter-assistant'> {
  const { project, workspace, document, around } = material
  const { chapter, chapterIndex, relatedChapters, novelOpenerSummary: opener } = around
  const { template, selection, insteadOf = [] } = turn
  const waitingEdits = turn.waitingEdits?.filter(
    ({ chapterId, documentId }) => chapterId === chapter.id && ['', document?.id].includes(documentId),
  )
  // Whoever is told of a reply goes on from it.
  const history = turn.history.filter((_, at, all) => !all.slice(at, at + 2).some(({ id }) => insteadOf.includes(id)))
  const lastEdit = history.findLast((message) => editsOf(message).length > 0)
  const isUntold = ({ title }: { title: string }) => !relatedChapters.some((related) => related.title === title)
  const selectedText = selection?.text ?? ''
  const told = {
    ...bookAtChapter(store, project, workspace, around),
    ...around,
    earlierChapterSummaries: around.earlierChapterSummaries.filter(isUntold),
    novelOpenerSummary: opener && isUntold(opener) ? opener : null,
    chapterContent: chapterWithin(getPlainTextFromEditorContent(chapter.content), CHAPTER_TEXT_LIMIT),
    userPrompt: template?.prompt || turn.prompt,
    selectedText,
  }
  const context = buildChapterAssistantContext(told, {
    recentMessages: saidBefore(withPlaces(history, workspace, chapter.id), turn.prompt)
      .filter(({ isGeneratedContext }) => !isGeneratedContext)
      .slice(-RECENT_MESSAGE_COUNT)
      .map(({ id, role, content, saidIn }) => ({
        role,
        content: splitKnowledgeNotice(content).text,
        saidIn,
        edits: lastEdit?.id === id ? editsOf(lastEdit) : undefined,
      })),
    isEmptied: store.removedBody() !== undefined,
    waitingEdits,
    selectedText,
    textAroundSelection: textAround(selection),
    quickAction: template?.label,
    responseMode: template?.mode ?? 'freeform',
    responseLength: template?.length ?? 'medium',
    ...(document && {
      activeDocumentType: 'parallel',
      activeDocumentId: document.id,
      activeDocumentTitle: document.title,
      activeDocumentContent: chapterWithin(getPlainTextFromEditorContent(document.content), DOCUMENT_TEXT_LIMIT),
    }),
  })
  return {
    task: 'chapter-assistant',
    clientKey: CHAPTER_CHAT_TASK_KEY,
    failureText: 'AI 对话启动失败',
    settings: document
      ? createChapterAssistantSettingsSnapshot(store.appSettings, document.modelKey, document.modelProtocol)
      : store.appSettings,
    context: {
      ...withoutUnticked(context, turn.enabledContextModules),
      projectSkills: buildSkillSwitches(project, 'draft'),
      chapterId: chapter.id,
      chapterIndex,
      chapterSortOrder: chapterIndex,
      enabledContextModules: [...turn.enabledContextModules],
      ...(project.projectKind === 'short-drama' && !document && { forcedSkillIds: [SHORT_DRAMA_SKILL_ID] }),
    },
  }
}

/** The host's tools read what is stored, not what the page holds. */
export async function persistOrFail(store: AppStore): Promise<void> {
  await store.persistWorkspace()
  if (store.persistenceError) throw new Error(store.persistenceError)
}
