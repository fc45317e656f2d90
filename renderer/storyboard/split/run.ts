// One split of one episode, from the checks at its start to the finished document.
import { trackAi } from '@renderer/ai/tracked'
import { useAppStore } from '@renderer/store'
import { MAX_STORYBOARD_USER_PROMPT_LENGTH } from '@shared/chapters/parallel-documents'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { assertSkillSupports45Seconds } from '@shared/storyboard/skill-version'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import type { StoryboardOptions } from '@shared/storyboard/types'
import { errorMessage, trimmedText } from '@shared/values'
import type { ScriptSplitRunOptions, SplitSkill } from '../run-options'
import { startBackgroundStoryboardCheck } from '../soft-check'
import { activeScriptSplitRuns, scriptSplitTaskKey, startingScriptSplitRuns } from '../split-runs'
import { createDockText } from './dock-text'
import { createSplitDocuments } from './documents'
import { runSplitPhases } from './phases'
import type { SplitMessages } from './phases/types'
import { createSplitRequests, SPLIT_CANCELED } from './requests'
import { buildSplitContext, readPreviousEpisode, readSplitSource } from './source'
import { resolveSplitTarget } from './target'

export interface SplitRunRequest extends ScriptSplitRunOptions {
  /** Where the run tells the author how it goes. */
  message?: SplitMessages
}

interface Split extends SplitRunRequest {
  taskKey: string
  chapterId: string
  skill: SplitSkill
  modelKey: string
  /** Of an automatic storyboard. */
  options?: StoryboardOptions
}

function resolveOptions(skill: SplitSkill, given: ScriptSplitRunOptions): StoryboardOptions | undefined {
  if (!isAutomaticStoryboardSkillId(skill.id)) return undefined
  return given.storyboardOptions ?? given.softCheckDocument?.storyboardOptions ?? normalizeStoryboardOptions({})
}

async function perform(split: Split): Promise<ChapterParallelDocument> {
  const { taskKey, chapterId, skill, modelKey, options, message, resumeFineStoryboardDocument: resumed } = split
  const store = useAppStore()
  const project = split.project ?? store.currentProject
  if (project?.projectKind !== 'short-drama') throw new Error('请先打开一个短剧项目并选择分集。')

  const source = await readSplitSource(project.id, chapterId, split.sourceTextOverride)
  const previousEpisode = options && (await readPreviousEpisode(project.id, chapterId))
  const userPrompt = trimmedText(split.userPrompt || split.userContinuationPrompt, MAX_STORYBOARD_USER_PROMPT_LENGTH)
  const context = buildSplitContext(project, source, { options, userPrompt, previousEpisode })
  const check = {
    projectId: project.id,
    source: source.text,
    formalSourceHash: source.formalHash,
    context,
    modelKey,
    skill,
    message,
  }
  if (split.softCheckDocument) {
    startBackgroundStoryboardCheck({
      ...check,
      document: split.softCheckDocument,
      issue: split.repairIssue,
      segmentVideo: split.repairSegmentVideo,
    })
    return split.softCheckDocument
  }

  const documentsBefore = store.getProjectWorkspace(project.id).chapterParallelDocuments
  const target = resolveSplitTarget(documentsBefore, {
    chapterId,
    skill,
    modelKey,
    duration: options?.duration,
    resumed,
  })
  const about = { taskKey, projectId: project.id, skill, source, target, options, userPrompt, previousEpisode, resumed }
  const documents = createSplitDocuments(about)
  const dock = createDockText(taskKey)
  if (split.signal?.aborted) throw new Error(SPLIT_CANCELED)
  activeScriptSplitRuns.set(taskKey, {
    taskKey,
    projectId: project.id,
    chapterId,
    skillId: skill.id,
    skillName: skill.name,
    storyboardDuration: options?.duration,
    modelKey,
    batchId: split.batchId,
    documentId: target.replaced?.id,
  })
  const task = {
    key: taskKey,
    kind: 'chapter-draft',
    label: `拆分剧本 · ${source.chapter.title}`,
    panel: 'chapters',
    projectId: project.id,
    timeoutMs: 0,
  }

  async function work(signal: AbortSignal): Promise<ChapterParallelDocument> {
    const warn = (text: string) => message?.warning(text)
    const ask = createSplitRequests({
      taskKey,
      skillId: skill.id,
      context,
      signal,
      documents,
      onProgress: dock.noteProgress,
      warn,
    })
    dock.describe(`正在按“${skill.name}”生成`)
    dock.watch()
    split.onStart?.()
    try {
      return await runSplitPhases({
        skill,
        modelKey,
        sourceText: source.text,
        options,
        autoSoftCheck: split.storyboardAutoSoftCheckEnabled !== false,
        isRemade: target.replaced !== undefined,
        resumed,
        documents,
        message,
        describe: dock.describe,
        async ask(phase) {
          documents.noteAnswer()
          const answer = await ask(phase)
          documents.noteAnswer(answer)
          return answer
        },
      })
    } catch (error) {
      throw new Error(await documents.explainFailure(errorMessage(error)))
    } finally {
      dock.stop()
    }
  }

  const saved = await trackAi(task, ({ signal }) =>
    work(split.signal ? AbortSignal.any([signal, split.signal]) : signal),
  ).finally(() => activeScriptSplitRuns.delete(taskKey))
  if (saved.storyboardSoftCheck?.status === 'running') startBackgroundStoryboardCheck({ ...check, document: saved })
  return saved
}

/** Nothing when the run was refused, failed or was canceled: `onError` has the reason. Never rejects by itself. */
export async function runScriptSplit(
  chapter: Pick<ChapterRecord, 'id'>,
  skill: SplitSkill,
  modelKey: string,
  request: SplitRunRequest = {},
): Promise<ChapterParallelDocument | null> {
  const { message, onError } = request
  const projectId = (request.project ?? useAppStore().currentProject)?.id ?? ''
  const options = resolveOptions(skill, request)
  const taskKey = scriptSplitTaskKey(projectId, chapter.id, skill.id, options?.duration, modelKey)
  try {
    if (options?.duration === '45') assertSkillSupports45Seconds(skill.version)
    if (startingScriptSplitRuns.has(taskKey) || activeScriptSplitRuns.has(taskKey)) {
      message?.warning('这份拆分稿正在准备或生成，请等待完成后再启动。')
      return null
    }
    startingScriptSplitRuns.add(taskKey)
    return await perform({ ...request, taskKey, chapterId: chapter.id, skill, modelKey, options }).finally(() =>
      startingScriptSplitRuns.delete(taskKey),
    )
  } catch (error) {
    message?.error(errorMessage(error))
    onError?.(error)
    return null
  }
}
