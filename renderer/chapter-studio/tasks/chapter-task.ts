// What the one-shot tasks on the open chapter share: how they begin, and how they end.
import { type AiRequest, isAiCanceled } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import { useAppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import type { ProjectContext } from '@shared/ai/tasks/common'
import type { TypedTaskKind } from '@shared/ai/tasks/table'
import type { ChapterRecord } from '@shared/chapters/types'
import type { ProjectRecord } from '@shared/projects/types'
import { SHORT_DRAMA_SKILL_ID } from '@shared/skills/selection'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { type UnitWords, unitWordsOf } from '@shared/text/unit-words'
import { errorMessage } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { ref } from 'vue'

/** A task that the author has stopped has no reason to give. */
export type TaskOutcome<Success = object> = ({ ok: true } & Success) | { ok: false; reason: string }

/** The chapter as it was at the start: the result goes there, whichever is open by then. */
export interface TaskSubject extends UnitWords {
  project: ProjectRecord
  workspace: ProjectWorkspace
  chapter: ChapterRecord
  title: string
  text: string
  context: ProjectContext
}

interface ChapterTask {
  key: string
  kind: string
  busyText: string
  failureText(words: UnitWords): string
}

export function useChapterTask({ key, kind, busyText, failureText }: ChapterTask) {
  const store = useAppStore()
  const isRunning = ref(false)

  async function readSubject(project: ProjectRecord, chapterId: string): Promise<TaskSubject> {
    const words = unitWordsOf(project.projectKind)
    store.flushEditorContent()
    await store.flushChapterMutations()
    const chapter = await store.readChapterWithBody(chapterId, project.id)
    const workspace = store.projectWorkspaces[project.id]
    if (!chapter || !workspace) throw new Error(`当前${words.unit}已经不存在`)
    const { id: projectId, projectKind } = project
    return {
      ...words,
      project,
      workspace,
      chapter,
      title: chapter.title || `未命名${words.unit}`,
      text: getPlainTextFromEditorContent(chapter.content),
      context: {
        projectId,
        projectKind,
        forcedSkillIds: projectKind === 'short-drama' ? [SHORT_DRAMA_SKILL_ID] : undefined,
      },
    }
  }

  /** What `work` throws becomes the reason. */
  async function run<Success>(work: (subject: TaskSubject) => Promise<Success>): Promise<TaskOutcome<Success>> {
    const { currentProject: project, selectedChapter: chapter } = store
    const words = unitWordsOf(project?.projectKind)
    if (!project || !chapter) return { ok: false, reason: `请先选择一个${words.unit}` }
    if (isRunning.value || store.isAiTaskRunning(key)) return { ok: false, reason: busyText }
    isRunning.value = true
    try {
      return { ...(await work(await readSubject(project, chapter.id))), ok: true }
    } catch (error) {
      return { ok: false, reason: isAiCanceled(error) ? '' : errorMessage(error, failureText(words)) }
    } finally {
      isRunning.value = false
    }
  }

  async function ask<Kind extends TypedTaskKind>(
    subject: TaskSubject,
    task: Pick<AiTaskInput, 'label' | 'description' | 'leastTimeoutMs'>,
    request: AiRequest<Kind>,
  ) {
    const projectId = subject.project.id
    const { result } = await requestTrackedAi(
      { ...task, key, kind, panel: 'chapters', projectId },
      { ...request, failureText: failureText(subject) },
    )
    if (!store.projectWorkspaces[projectId]) throw new Error('项目已不存在，本次结果未保存')
    return result
  }

  return { isRunning, run, ask }
}
