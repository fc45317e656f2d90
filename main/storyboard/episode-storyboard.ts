// A storyboard that the host makes by itself, for a browser's page that may be gone before it is finished.
import { AiTaskError } from '@main/ai/runner/task-run'
import type { AiService } from '@main/ai/service'
import type { KnowledgePort } from '@main/ports/knowledge'
import { logError } from '@main/support/log-error'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AiTaskPayload } from '@shared/ai/types'
import type { EpisodeStoryboard, EpisodeStoryboardRequest } from '@shared/channels/storyboard'
import { neighboursOf } from '@shared/chapters/conflict-copy'
import type { ProjectRecord } from '@shared/projects/types'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import { buildEpisodeContext, describePreviousEpisode } from '@shared/storyboard/episode-context'
import { filterGenreRecipeModulesForSkill } from '@shared/storyboard/module-versions'
import { toldStyle } from '@shared/storyboard/present-style'
import type { SplitAuthor } from '@shared/storyboard/split-document'
import { SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { splitOptionsOf } from '@shared/storyboard-tasks/options'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asText, errorMessage } from '@shared/values'
import { createEpisodeDocuments } from './episode-documents'

export interface EpisodeStoryboardPorts {
  workspace: Pick<WorkspaceStore, 'readProject' | 'writeRecords'>
  ai: Pick<AiService, 'runStreamingAgentTask' | 'recordRun'>
  knowledge: Pick<KnowledgePort, 'retrieveKnowledgeContext'>
}

interface RunControl {
  signal: AbortSignal
  /** Told how many segments are whole. */
  onProgress(completed: number): void
}

/** A model may think for minutes before its first word. */
const TIMEOUT_SECONDS = 600
const SEGMENT_HEADING = /^##\s*视频编号\s*\d/

/** Takes a text as it arrives, and answers how many of its segments are whole. */
function createSegmentCount() {
  let line = ''
  let begun = 0
  return (delta: string): number => {
    const lines = (line + delta).split('\n')
    line = lines.pop() ?? ''
    begun += lines.filter((text) => SEGMENT_HEADING.test(text)).length
    return Math.max(begun - 1, 0)
  }
}

async function readEpisode(workspace: EpisodeStoryboardPorts['workspace'], projectId: string, chapterId: string) {
  const stored = await workspace.readProject(projectId, { bodies: true })
  const chapters = stored?.workspace.chapters ?? []
  const chapter = chapters.find(({ id }) => id === chapterId)
  if (!stored || !chapter) throw new Error('当前分集已经不存在，请重新选择。')
  const text = getPlainTextFromEditorContent(chapter.content)
  if (!text.trim()) throw new Error('当前分集还没有正文，请先写好剧本再拆分。')
  const previousEpisode = describePreviousEpisode(neighboursOf(chapters, chapterId).previous, chapter)
  return { ...stored, source: { chapter, text }, previousEpisode }
}

/** The project's own configuration, as far as the skill can follow it. */
function creativeFor({ version }: EpisodeStoryboardRequest['skill'], { storyboardCreative: saved }: ProjectRecord) {
  if (!saved) return undefined
  const { modules } = filterGenreRecipeModulesForSkill(saved.modules, version, saved.legacyModuleAliases)
  return { ...saved, modules }
}

export async function makeEpisodeStoryboard(
  { workspace, ai, knowledge }: EpisodeStoryboardPorts,
  { projectId, chapterId, model, skill, options: chosen }: EpisodeStoryboardRequest,
  { signal, onProgress }: RunControl,
): Promise<EpisodeStoryboard> {
  const { project, workspace: held, source, previousEpisode } = await readEpisode(workspace, projectId, chapterId)
  const options = splitOptionsOf(chosen, creativeFor(skill, project))
  const facts = { skill, source, options, previousEpisode, visualStyle: toldStyle(held.visualStyleProfile, options) }
  const documents = createEpisodeDocuments(workspace, projectId, facts, held.chapterParallelDocuments)
  const request: AiTaskPayload = {
    task: SCRIPT_SPLIT_TASK,
    skillExecutionPolicy: { mode: 'required', requiredSkillIds: [skill.id] },
    settings: {
      provider: CLOUD_PROVIDER,
      model,
      modelSelectionMode: 'manual',
      aiDeadlineMode: 'client-controlled',
      aiTimeoutSeconds: TIMEOUT_SECONDS,
    },
    context: {
      ...buildEpisodeContext(project, held, source, facts),
      scriptSplitMode: 'skill-native',
      scriptSplitAttempt: 1,
    },
  }

  signal.throwIfAborted()

  const countSegments = createSegmentCount()
  let content = ''
  let author: SplitAuthor = { modelKey: model }
  try {
    const knowledgeContext = knowledge.retrieveKnowledgeContext(request)
    const outcome = await ai.runStreamingAgentTask(request, knowledgeContext, signal, {
      onTextDelta(delta) {
        content += delta
        onProgress(countSegments(delta))
      },
    })
    const { text, result, meta } = outcome
    author = { modelKey: meta.model.trim() || model, meta: ai.recordRun(meta) }
    // The result is the reply without what the model has copied from the prompt.
    content = asText(result.content) || text
    if (result.truncated) throw new Error('剧本拆分流式输出未完整结束，请重试。')
    if (!content.trim()) throw new Error('Skill 执行返回正文为空')
    return { content, ...(await documents.saveFinished(content, author)) }
  } catch (error) {
    if (error instanceof AiTaskError) author = { modelKey: model, meta: ai.recordRun(error.aiRunMeta) }
    const reason = errorMessage(error)
    if (!content.trim()) throw error
    // It was paid for.
    const told = await documents.keepReceived(reason, content, author).catch((failure) => {
      logError('[storyboard] received text could not be kept:', failure)
      return `${reason}；未完成正文保存失败：${errorMessage(failure)}`
    })
    throw new Error(told, { cause: error })
  }
}
