// Turns an episode's screenplay into a director script, which replaces the episode's text.
import { isAiCanceled, streamAi } from '@renderer/ai/client'
import { storyMaterialAround } from '@renderer/ai/context/story-material'
import { trackAi } from '@renderer/ai/tracked'
import type { AppStore } from '@renderer/store'
import {
  asDirectorScriptRun,
  directorScriptTaskKey,
  isBecomingDirectorScript,
} from '@renderer/store/director-script-runs'
import { replaceBody } from '@renderer/store/write-body'
import { doubtAboutConversion } from '@shared/ai/doubtful-text'
import { withFate } from '@shared/ai/fate'
import { refusedBy } from '@shared/ai/refusal'
import type { DirectorScriptContext } from '@shared/ai/tasks/storyboard'
import { splitWritingStyle } from '@shared/ai/writing-styles'
import { type ChapterAddress, chapterKey } from '@shared/chapters/chapter-key'
import { neighboursOf } from '@shared/chapters/conflict-copy'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord } from '@shared/chapters/types'
import { toldPlot } from '@shared/episodes/told-plot'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import type { SkillDefinition } from '@shared/skills/types'
import { describePreviousEpisode } from '@shared/storyboard/episode-context'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { trimmedText } from '@shared/values'
import { normalizeDirectorScriptText } from './director-script-text'
import { directorScripts } from './made'

const PREVIOUS_ENDING_LENGTH = 1200
const MAX_REQUEST_LENGTH = 4000
const TIME_LIMIT_MS = 660_000
const REQUEST_TIMEOUT_SECONDS = 600
/** By then every late report of the editor has come. */
const SETTLE_MS = [750, 120]

const WORDS = {
  overtaken: '正文在转化期间有改动，导演剧本没有写入',
  gone: '当前分集已不存在。',
  unsaved: '导演剧本已生成，但正文保存失败：',
  lost: '导演剧本已生成，但正式正文写回校验失败，原正文未覆盖。',
}

const conversionCanceled = () => new Error('导演剧本转化已取消。')

export interface DirectorScriptChoices {
  skill: Pick<SkillDefinition, 'id'>
  modelKey: string
  userPrompt?: string
}

interface DirectorScriptOrder extends DirectorScriptChoices, ChapterAddress {}

/** With a refusal, nothing was started. */
type Conversion = Partial<Record<'script' | 'title' | 'refusal', string>>

/** The text on disk together with the author's last words. */
async function readEpisode(store: AppStore, { projectId, chapterId }: ChapterAddress) {
  await store.reloadChapterFromDb(chapterId, projectId)
  store.flushEditorContent()
  const chapter = await store.readChapterWithBody(chapterId, projectId)
  return chapter && { ...chapter, text: getPlainTextFromEditorContent(chapter.content) }
}

type Episode = ChapterRecord & { text: string }

export function contextOf(store: AppStore, order: DirectorScriptOrder, episode: Episode, previousText: string) {
  const { projectId, chapterId, skill, userPrompt } = order
  const project = store.projects.find(({ id }) => id === projectId)
  const workspace = store.getProjectWorkspace(projectId)
  const otherSkills = project?.projectSkills.filter(({ id }) => id !== skill.id) ?? []
  return {
    projectId,
    projectTitle: project?.title,
    projectGenre: project?.genre,
    projectKind: 'short-drama',
    dramaMode: project?.dramaMode === 'overseas' ? 'overseas' : 'domestic',
    dramaLanguage: project?.dramaLanguage || 'zh-CN',
    // The host refuses a required skill that the list lacks.
    projectSkills: [...otherSkills.map(({ id, enabled }) => ({ id, enabled })), { id: skill.id, enabled: true }],
    chapterId,
    chapterTitle: episode.title,
    chapterIndex: workspace.chapters.findIndex(({ id }) => id === chapterId) + 1,
    chapterContentSnapshot: episode.text,
    chapterOutline: toldPlot(workspace, episode, episode.text),
    previousEpisodeEnding: previousText.slice(-PREVIOUS_ENDING_LENGTH),
    characters: storyMaterialAround(workspace, [episode.text], chapterId).characters,
    writingWishes: splitWritingStyle(project).writingWishes,
    userPrompt: trimmedText(userPrompt, MAX_REQUEST_LENGTH) || undefined,
  } satisfies DirectorScriptContext
}

/** One tracked task, so a batch must not wrap it in a second one of the same key. */
async function requestScript(key: string, context: ReturnType<typeof contextOf>, order: DirectorScriptOrder) {
  const task = {
    key,
    kind: 'director-script',
    label: '导演剧本转化',
    description: `正在转化《${context.chapterTitle}》，完成后自动覆盖正式正文`,
    panel: 'chapters',
    projectId: order.projectId,
    timeoutMs: TIME_LIMIT_MS,
  }
  const request = {
    task: 'short-drama-director-script' as const,
    clientKey: key,
    context,
    skillExecutionPolicy: { mode: 'required' as const, requiredSkillIds: [order.skill.id] },
    settings: {
      provider: CLOUD_PROVIDER,
      model: order.modelKey,
      modelSelectionMode: 'manual' as const,
      aiTimeoutSeconds: REQUEST_TIMEOUT_SECONDS,
    },
    failureText: '导演剧本转化失败',
  }
  const { result, text } = await trackAi(task, ({ signal }) => streamAi(request, { signal, agent: true }))
  if (result?.refusal) throw refusedBy(result.refusal)
  if (result?.truncated) throw new Error('导演剧本没有写完，正文没有改动，请重试。')
  const script = normalizeDirectorScriptText(result?.content ?? text)
  if (!script) throw new Error('导演剧本返回为空。')
  const { chapterContentSnapshot: replaced, userPrompt: wishes } = context
  const doubt = doubtAboutConversion(script, replaced, wishes)
  if (doubt) throw withFate('unusable', new Error(`${doubt}，原正文未覆盖。AI 写的在“AI 调用记录”里。`))
  return script
}

/** Fails with a sentence for the author. The signal also ends a run that is still being prepared. */
export async function convertToDirectorScript(
  store: AppStore,
  order: DirectorScriptOrder,
  signal?: AbortSignal,
): Promise<Conversion> {
  const { projectId, chapterId } = order
  const key = directorScriptTaskKey(projectId, chapterId)
  const { chapters = [] } = store.projectWorkspaces[projectId] ?? {}
  const { previous: before } = neighboursOf(chapters, chapterId)
  const previous = before && (await readEpisode(store, { projectId, chapterId: before.id }))
  // Read last, so that nobody can type between this and the lock.
  const episode = await readEpisode(store, order)
  if (!episode) throw new Error(WORDS.gone)
  const { title, text: converted } = episode
  if (!converted) return { refusal: `《${title}》没有可转化的正文。` }
  if (isBecomingDirectorScript(projectId, chapterId)) return { refusal: `《${title}》的导演剧本正在转化。` }
  if (signal?.aborted) throw conversionCanceled()

  const cancel = () => store.cancelAiTask(key)
  signal?.addEventListener('abort', cancel)
  try {
    return await asDirectorScriptRun(key, async () => {
      const ending = describePreviousEpisode(previous, episode)?.sourceText ?? ''
      const script = await requestScript(key, contextOf(store, order, episode, ending), order)
      if (signal?.aborted) throw conversionCanceled()
      const replaced = { given: converted, titleAsked: title, words: WORDS, looksAgainAfterMs: SETTLE_MS }
      await replaceBody(store, order, { html: serializePlainTextToHtml(script), ...replaced })
      directorScripts.keep(projectId, [[chapterKey(projectId, chapterId), sourceMarkOf(converted)]])
      return { script, title }
    })
  } catch (error) {
    throw isAiCanceled(error) ? conversionCanceled() : error
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
}
