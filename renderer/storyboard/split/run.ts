// One split of one episode, from the checks at its start to the finished document.
import { openKeptRun } from '@renderer/ai/kept-run'
import { trackAi } from '@renderer/ai/tracked'
import { useAppStore } from '@renderer/store'
import { isBecomingDirectorScript } from '@renderer/store/director-script-runs'
import {
  activeScriptSplitRuns,
  findActiveScriptSplitRun,
  scriptSplitTaskKey,
  startingScriptSplitRuns,
} from '@renderer/store/split-runs'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import { renamedIn } from '@shared/episodes/name-index'
import type { ProjectRecord } from '@shared/projects/types'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { MAX_STORYBOARD_USER_PROMPT_LENGTH } from '@shared/storyboard/parallel-documents'
import { askForCuts } from '@shared/storyboard/script-changes'
import { assertSkillSupports45Seconds } from '@shared/storyboard/skill-version'
import { joinSections } from '@shared/storyboard/split-notices'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import { resolveSplitTarget, type SplitSkill } from '@shared/storyboard/split-target'
import type { StoryboardOptions } from '@shared/storyboard/types'
import { errorMessage, trimmedText } from '@shared/values'
import type { ScriptSplitRunOptions } from '../run-options'
import { startBackgroundStoryboardCheck } from '../soft-check'
import { createDockText } from './dock-text'
import { createSplitDocuments, type SplitAnswer } from './documents'
import { runSplitPhases } from './phases'
import type { SplitMessages } from './phases/types'
import { createSplitRequests, SPLIT_CANCELED } from './requests'
import { buildSplitContext, readPreviousEpisode, readSplitSource } from './source'
import { keepStanding } from './standing'

interface SplitRunRequest extends ScriptSplitRunOptions {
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

/** The author was asked and has left it at that. */
class SplitDeclined extends Error {}

/** It would be paid for, and show a text that is gone by then. */
const TEXT_GIVES_WAY = '本集正在转化为导演剧本，请等它完成后再拆分。'
const ALREADY_UNDER_WAY = '这份拆分稿正在准备或生成，请等待完成后再启动。'

function resolveOptions(skill: SplitSkill, given: ScriptSplitRunOptions): StoryboardOptions | undefined {
  if (!isAutomaticStoryboardSkillId(skill.id)) return undefined
  return given.storyboardOptions ?? given.softCheckDocument?.storyboardOptions ?? normalizeStoryboardOptions({})
}

/** A continued run still follows what its author had asked of the first one, as far as his latest words leave room. */
function wishesOf({ userPrompt, userContinuationPrompt, resumeFineStoryboardDocument: resumed }: Split): string {
  const [first = '', words = ''] = [resumed?.storyboardUserPrompt, userPrompt || userContinuationPrompt]
  if (first.includes(words)) return first
  const room = MAX_STORYBOARD_USER_PROMPT_LENGTH - joinSections('', words).length - '\n\n'.length
  return joinSections(trimmedText(first, Math.max(0, room)), words)
}

/** What every request says, and what a check of the finished storyboard starts with. */
async function prepare(split: Split, project: ProjectRecord) {
  const { chapterId, options, skill, modelKey, message } = split
  const source = await readSplitSource(project.id, chapterId, split.sourceTextOverride)
  const previousEpisode = options && (await readPreviousEpisode(project.id, chapterId))
  const userPrompt = wishesOf(split)
  const context = buildSplitContext(project, source, { options, userPrompt, previousEpisode })
  const texts = { source: source.text, formalSourceHash: source.formalHash }
  const check = { projectId: project.id, ...texts, context, modelKey, skill, message }
  return { source, previousEpisode, userPrompt, context, check }
}

async function generate(
  split: Split,
  project: ProjectRecord,
  { source, previousEpisode, userPrompt, context }: Awaited<ReturnType<typeof prepare>>,
): Promise<ChapterParallelDocument> {
  const { taskKey, chapterId, skill, modelKey, options, message, resumeFineStoryboardDocument: resumed } = split
  const projectId = project.id
  const orderFor = (...version: string[]) => [sourceMarkOf(source.text), skill.id, ...version, options, userPrompt]
  const kept = openKeptRun(taskKey, orderFor(), orderFor(skill.version))
  if (!resumed && !(await kept.begin(split.askToContinue))) throw new SplitDeclined()

  const workspace = useAppStore().getProjectWorkspace(projectId)
  const { chapterParallelDocuments } = workspace
  const target = resolveSplitTarget(chapterParallelDocuments, {
    chapterId,
    skill,
    modelKey,
    duration: options?.duration,
    resumed,
  })
  // Two automatic skills share the storyboard of a duration and model.
  if (findActiveScriptSplitRun(({ documentId }) => documentId === target.documentId)) throw new Error(ALREADY_UNDER_WAY)
  const order = { skillId: skill.id, modelKey, storyboardUserPrompt: userPrompt, storyboardOptions: options }
  const held = split.orderedDocuments ?? chapterParallelDocuments
  const episode = { ...target, projectId, chapterId, script: source.text, documents: held }
  const documents = createSplitDocuments({
    taskKey,
    projectId,
    skill,
    source,
    target,
    options,
    userPrompt,
    previousEpisode,
    visualStyle: context.scriptSplitVisualStyle,
    resumed,
    ordered: split.orderedDocuments,
  })
  const dock = createDockText(taskKey)
  const cuts = target.replaced ? askForCuts(target.replaced, source.text, renamedIn(workspace)) : ''

  async function work(signal: AbortSignal): Promise<ChapterParallelDocument> {
    const ask = createSplitRequests({
      taskKey,
      skillId: skill.id,
      context: { ...context, scriptSplitUserPrompt: joinSections(userPrompt, cuts) },
      signal,
      documents,
      onProgress: dock.noteProgress,
      warn: (text) => message?.warning(text),
    })
    dock.describe(`正在按“${skill.name}”生成`)
    dock.watch()
    split.onStart?.()
    const isContinued = !resumed && kept.isContinued()
    if (isContinued) message?.info('正在接着上次的进度生成，已收到的部分不再计费。')
    /** A phase may refuse its answer, and ask once more. What it accepts is followed by a checkpoint. */
    let latest: SplitAnswer | undefined
    let accepted = 0
    try {
      const saved = await runSplitPhases({
        skill,
        modelKey,
        sourceText: source.text,
        options,
        autoSoftCheck: split.storyboardAutoSoftCheckEnabled !== false,
        isRemade: target.replaced !== undefined,
        keepStanding: (storyboard) => keepStanding(storyboard, order, episode),
        resumed,
        documents: {
          ...documents,
          saveCheckpoint(text, author) {
            documents.saveCheckpoint(text, author)
            if (latest && !resumed) kept.keep(accepted++, latest)
            latest = undefined
          },
        },
        message,
        describe: dock.describe,
        async ask(phase) {
          documents.noteAnswer()
          if (latest) kept.drop(accepted)
          latest = (resumed ? undefined : (kept.get(accepted) as SplitAnswer | undefined)) ?? (await ask(phase))
          documents.noteAnswer(latest)
          return latest
        },
      })
      kept.forget()
      return saved
    } catch (error) {
      // Its parts don't fit together, however often the next one is paid for. Where nobody is asked, all begins anew.
      if (latest && isContinued && !split.askToContinue) kept.forget()
      throw new Error(await documents.explainFailure(errorMessage(error)), { cause: error })
    } finally {
      dock.stop()
    }
  }

  activeScriptSplitRuns.set(taskKey, {
    taskKey,
    projectId,
    chapterId,
    skillId: skill.id,
    skillName: skill.name,
    storyboardDuration: options?.duration,
    modelKey,
    batchId: split.batchId,
    documentId: target.replaced?.id,
    copyIds: documents.copyIds,
  })
  const label = `拆分剧本 · ${source.chapter.title}`
  const task = { key: taskKey, kind: 'chapter-draft', label, panel: 'chapters', projectId, timeoutMs: 0 }
  try {
    return await trackAi(task, ({ signal }) => work(split.signal ? AbortSignal.any([signal, split.signal]) : signal))
  } finally {
    activeScriptSplitRuns.delete(taskKey)
  }
}

async function perform(split: Split): Promise<ChapterParallelDocument> {
  const project = split.project ?? useAppStore().currentProject
  if (project?.projectKind !== 'short-drama') throw new Error('请先打开一个短剧项目并选择分集。')
  const material = await prepare(split, project)
  if (split.signal?.aborted) throw new Error(SPLIT_CANCELED)
  const { softCheckDocument: document, repairIssue: issue, repairSegmentVideo: segmentVideo } = split
  if (document) {
    const { askToUse, onError } = split
    startBackgroundStoryboardCheck({ ...material.check, document, issue, segmentVideo, askToUse, onError })
    return document
  }
  if (!split.sourceTextOverride && isBecomingDirectorScript(project.id, split.chapterId))
    throw new Error(TEXT_GIVES_WAY)
  const saved = await generate(split, project, material)
  // A check keeps away from a document that a run still holds.
  if (saved.storyboardSoftCheck?.status === 'running') {
    startBackgroundStoryboardCheck({ ...material.check, document: saved })
  }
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
      message?.warning(ALREADY_UNDER_WAY)
      return null
    }
    startingScriptSplitRuns.add(taskKey)
    return await perform({ ...request, taskKey, chapterId: chapter.id, skill, modelKey, options }).finally(() =>
      startingScriptSplitRuns.delete(taskKey),
    )
  } catch (error) {
    if (error instanceof SplitDeclined) return null
    message?.error(errorMessage(error))
    onError?.(error)
    return null
  }
}
