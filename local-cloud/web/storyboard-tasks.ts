import { textRevision } from '@main/support/text-revision'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { supportsWritingModelImageInput } from '@shared/cloud/writing-runtime'
import { STORYBOARD_DURATIONS } from '@shared/storyboard/catalog'
import { STORYBOARD_PROTOCOL, storyboardMutationSchema } from '@shared/storyboard-tasks/protocol'
import {
  isActiveStoryboardTask,
  type StoryboardMutation,
  type StoryboardMutationOf,
  type StoryboardOverview,
} from '@shared/storyboard-tasks/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asText, isSameValue, nowIso } from '@shared/values'
import { Refusal } from '../http'
import type { Account } from '../state'
import { type WebBackend, type WebHandler, type WebRoute, webRoute } from './backend'
import { createStoryboardRuns, type StoredStoryboard } from './storyboard-runs'

export function storyboardRoutes(backend: WebBackend): WebRoute[] {
  const { ask, findSkill, find, list, save, start } = createStoryboardRuns(backend)
  // An operation that is sent twice must find what the first sending has done.
  const turns = createKeyedSerialQueue()

  async function readEpisode(account: Account, episode: ChapterAddress) {
    const read = await ask(account, 'readChapterFromDb', episode).catch((error) => {
      if (error instanceof Refusal) return undefined
      throw error
    })
    if (!read) return null
    const { id, title, content } = read.result
    return { id, title, revision: textRevision(getPlainTextFromEditorContent(content)) }
  }

  const ofEpisode = (account: Account, { projectId, chapterId }: ChapterAddress) =>
    list(account, projectId).filter(({ task }) => task.chapterId === chapterId)

  async function overviewOf(account: Account, episode: ChapterAddress): Promise<StoryboardOverview> {
    const [chapter, skill, { result }] = await Promise.all([
      readEpisode(account, episode),
      findSkill(account, episode.projectId),
      ask(account, 'fetchDuskmereModels', undefined),
    ])
    return {
      protocol: STORYBOARD_PROTOCOL,
      enabled: result.models.length > 0,
      supportedDurations: STORYBOARD_DURATIONS.map(Number),
      chapter,
      // The host makes a storyboard without pictures.
      images: [],
      skill: skill ? { id: skill.id, version: skill.version } : null,
      models: result.models.map(({ value, label, writing, capabilities }) => ({
        modelKey: value,
        name: label,
        supportsImages: !!writing && supportsWritingModelImageInput({ ...writing, capabilities }),
      })),
      // The newest first. Their texts come with the tasks themselves.
      tasks: ofEpisode(account, episode)
        .map(({ task: { content: _, ...task } }) => task)
        .sort((a, b) => b.createdAt.localeCompare(a.createdAt)),
    }
  }

  async function begin(account: Account, mutation: StoryboardMutationOf<'start'>): Promise<StoredStoryboard> {
    const { projectId, chapterId, operationId, revision, images, skillVersion, model, options } = mutation
    const { chapter, skill, images: current } = await overviewOf(account, mutation)
    if (chapter?.revision !== revision) throw new Refusal(409, '本集正文已有改动，请刷新后重新开始。')
    if (skill?.version !== skillVersion) throw new Refusal(409, '云端分镜 Skill 版本已变更，请刷新配置后重试。')
    if (!isSameValue(images, current)) throw new Refusal(409, '本集图片已有改动，请刷新后重新开始。')
    if (!STORYBOARD_DURATIONS.map(Number).includes(options.duration)) throw new Refusal(422, '不支持这个分镜时长。')
    // Both would write the same document.
    const isUnderWay = ofEpisode(account, mutation).some(
      ({ task, options: { duration } }) =>
        isActiveStoryboardTask(task) && task.model === model && duration === options.duration,
    )
    if (isUnderWay) throw new Refusal(409, '这份分镜正在生成，请等它结束或先取消。')
    return start(account, projectId, {
      task: {
        protocol: STORYBOARD_PROTOCOL,
        id: operationId,
        chapterId,
        operationId,
        lastOperationId: operationId,
        status: 'running',
        completed: 0,
        total: options.segments,
        model,
        createdAt: nowIso(),
        retryable: false,
      },
      options,
      runId: operationId,
    })
  }

  function retry(account: Account, { projectId, operationId }: StoryboardMutation, stored: StoredStoryboard) {
    const { protocol, id, chapterId, operationId: firstId, model, createdAt, retryable } = stored.task
    if (!retryable) throw new Refusal(409, '这个分镜任务不能重试。')
    const task = { protocol, id, chapterId, operationId: firstId, total: stored.options.segments, model, createdAt }
    return start(account, projectId, {
      ...stored,
      task: { ...task, lastOperationId: operationId, status: 'running', completed: 0, retryable: false },
      runId: operationId,
    })
  }

  async function cancel(account: Account, { projectId, operationId }: StoryboardMutation, stored: StoredStoryboard) {
    if (!isActiveStoryboardTask(stored.task)) throw new Refusal(409, '分镜任务已经结束。')
    const task = { ...stored.task, lastOperationId: operationId, status: 'canceled' as const, retryable: true }
    const canceled = save(account, projectId, { ...stored, task })
    // A host that has not come that far, or has died, runs nothing of it.
    await ask(account, 'cancelAiTask', stored.runId).catch(() => {})
    return canceled
  }

  async function mutate(account: Account, mutation: StoryboardMutation): Promise<StoredStoryboard> {
    const { projectId, chapterId, operationId } = mutation
    const held = find(account, projectId, mutation.action === 'start' ? operationId : mutation.taskId)
    if (held && [held.task.operationId, held.task.lastOperationId].includes(operationId)) return held
    if (mutation.action === 'start') return begin(account, mutation)
    if (held?.task.chapterId !== chapterId) throw new Refusal(409, '分镜任务已不存在。')
    return mutation.action === 'retry' ? retry(account, mutation, held) : cancel(account, mutation, held)
  }

  const read: WebHandler = async ({ account, request: { query }, answer }) => {
    const episode = { projectId: asText(query.get('projectId')), chapterId: asText(query.get('chapterId')) }
    const taskId = query.get('taskId')
    if (!taskId) return answer.json({ success: true, result: await overviewOf(account, episode) })
    const stored = find(account, episode.projectId, taskId)
    if (!stored) throw new Refusal(409, '分镜任务已不存在。')
    await answer.json({ success: true, result: stored.task })
  }

  const write: WebHandler = async ({ account, fields, answer }) => {
    const { data: mutation } = storyboardMutationSchema.safeParse(fields)
    if (!mutation) throw new Refusal(400, '分镜请求无效。')
    const { task } = await turns.run(`${account.id}:${mutation.projectId}`, () => mutate(account, mutation))
    await answer.json({ success: true, result: task })
  }

  return [webRoute('GET', '/storyboards', read), webRoute('POST', '/storyboards', write)]
}
