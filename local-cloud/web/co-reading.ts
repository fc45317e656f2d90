import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { CO_READING_PROTOCOL, coReadingMutationSchema } from '@shared/co-reading/protocol'
import type { CoReadingMutation, CoReadingOverview, CoReadingTask } from '@shared/co-reading/types'
import { canRetryCoReading } from '@shared/co-reading/types'
import { asText, nowIso } from '@shared/values'
import { Refusal } from '../http'
import type { Account } from '../state'
import { type WebBackend, type WebHandler, type WebRoute, webRoute } from './backend'
import { createCoReadingRuns } from './co-reading-run'
import { createCoReadingTasks, isActive, newCoReading, type StoredCoReading } from './co-reading-tasks'

type MutationOf<Action> = Extract<CoReadingMutation, { action: Action }>

/** Reads chapters with the host's extraction, and writes what the author approves of. */
export function coReadingRoutes(backend: WebBackend): WebRoute[] {
  const tasks = createCoReadingTasks(backend)
  const { ask, start, stop } = createCoReadingRuns(backend, tasks)
  // An operation that is sent twice must find what the first sending has done.
  const turns = createKeyedSerialQueue()

  const readSource = async (account: Account, projectId: string) =>
    (await ask(account, 'readCoReadingSource', { projectId })).result

  async function shown(account: Account, projectId: string, { task }: StoredCoReading): Promise<CoReadingTask> {
    if (task.status !== 'review') return task
    return { ...task, existingAssets: (await readSource(account, projectId)).assets }
  }

  async function overviewOf(account: Account, projectId: string): Promise<CoReadingOverview> {
    const [{ chapters }, { result: catalog }] = await Promise.all([
      readSource(account, projectId),
      ask(account, 'fetchDuskmereModels', undefined),
    ])
    return {
      protocol: CO_READING_PROTOCOL,
      enabled: catalog.models.length > 0,
      models: catalog.models.map(({ value, label }) => ({ modelKey: value, name: label })),
      chapters,
      // Their candidates come with the task itself.
      tasks: tasks.list(account, projectId).map(({ task: { candidates, ...task } }) => task),
    }
  }

  function require(account: Account, { projectId, taskId }: MutationOf<'approve' | 'cancel' | 'retry'>) {
    const stored = tasks.find(account, projectId, taskId)
    if (!stored) throw new Refusal(409, '共读任务已不存在')
    return stored
  }

  /** With the operation noted, by which a page recognises that it was applied. */
  function apply(account: Account, { projectId, operationId }: CoReadingMutation, stored: StoredCoReading) {
    return (changes: Partial<CoReadingTask>) => {
      const applied = [...(stored.task.appliedOperationIds ?? []), operationId]
      const task = { ...stored.task, lastOperationId: operationId, appliedOperationIds: applied, ...changes }
      return tasks.save(account, projectId, { ...stored, task })
    }
  }

  async function begin(account: Account, mutation: MutationOf<'start'>): Promise<StoredCoReading> {
    const { projectId, operationId, mode, kinds, model, target } = mutation
    const isSearch = mode === 'gap-fill'
    if (isSearch && (!target || kinds.length !== 1)) throw new Refusal(400, '补漏需要一个名称和一种资产')
    if (tasks.list(account, projectId).some(({ task }) => isActive(task)))
      throw new Refusal(409, '这部作品正在共读，请等它结束或先取消')
    const { chapters: current } = await readSource(account, projectId)
    const wanted = new Map(mutation.chapters.map(({ id, revision }) => [id, revision]))
    const chapters = current.filter(({ id, revision }) => wanted.get(id) === revision)
    if (chapters.length !== wanted.size) throw new Refusal(409, '所选章节已有改动，请刷新后重新选择')
    const task: CoReadingTask = {
      protocol: CO_READING_PROTOCOL,
      id: operationId,
      operationId,
      lastOperationId: operationId,
      status: 'running',
      ...{ mode, kinds, model },
      createdAt: nowIso(),
      ...{ completed: 0, total: 0, chapterCount: chapters.length },
    }
    const stored = newCoReading({
      task,
      chapters: chapters.map(({ id, title }) => ({ id, title })),
      target: isSearch ? target : undefined,
    })
    tasks.save(account, projectId, stored)
    start({ account, projectId, taskId: operationId })
    return stored
  }

  async function approve(account: Account, mutation: MutationOf<'approve'>): Promise<StoredCoReading> {
    const { projectId, taskId, operationId, candidateIds, reuse, finalize } = mutation
    const stored = require(account, mutation)
    const { candidates = [], status } = stored.task
    const approved = new Set(candidateIds)
    const known = new Set(candidates.map(({ id }) => id))
    if (status !== 'review' || candidateIds.some((id) => !known.has(id)))
      throw new Refusal(409, '候选已有变化，请刷新后重新审核')
    const left = candidates.filter(({ id }) => !approved.has(id))
    const isOver = finalize || (!left.length && !stored.task.retryable)
    const cards = {
      projectId,
      taskId,
      startedAt: stored.task.createdAt,
      found: stored.found,
      processedChapters: stored.chapters.map(({ id, title }) => ({ chapterId: id, chapterTitle: title })),
      candidateIds,
      reuse,
      read: isOver ? stored.read : undefined,
    }
    const written = approved.size || isOver ? await ask(account, 'writeCoReadingCards', cards) : undefined
    const held = { ...stored, approved: [...(stored.approved ?? []), ...candidateIds] }
    return apply(
      account,
      mutation,
      held,
    )({
      status: isOver ? 'approved' : 'review',
      candidates: left,
      receipt: { operationId, assetIds: written?.result.assetIds ?? [] },
    })
  }

  async function cancel(account: Account, mutation: MutationOf<'cancel'>): Promise<StoredCoReading> {
    const stored = require(account, mutation)
    const { task } = stored
    if (!isActive(task) && task.status !== 'review') throw new Refusal(409, '共读任务已经结束')
    if (!isActive(task)) return apply(account, mutation, stored)({ status: 'canceled' })
    apply(account, mutation, { ...stored, isStopping: true })({})
    await stop(account, mutation.projectId, task.kinds)
    return require(account, mutation)
  }

  function retry(account: Account, mutation: MutationOf<'retry'>): StoredCoReading {
    const { projectId, taskId } = mutation
    const stored = require(account, mutation)
    if (!canRetryCoReading(stored.task)) throw new Refusal(409, '只有失败的共读任务可以重试')
    if (tasks.list(account, projectId).some(({ task }) => isActive(task)))
      throw new Refusal(409, '这部作品正在共读，请等它结束或先取消')
    const running = apply(account, mutation, stored)({ status: 'running', error: undefined, retryable: undefined })
    start({ account, projectId, taskId })
    return running
  }

  async function mutate(account: Account, mutation: CoReadingMutation): Promise<StoredCoReading> {
    const { projectId, operationId } = mutation
    const taskId = mutation.action === 'start' ? operationId : mutation.taskId
    const held = tasks.find(account, projectId, taskId)
    const isApplied = held && [held.task.operationId, ...(held.task.appliedOperationIds ?? [])].includes(operationId)
    if (isApplied) return held
    if (mutation.action === 'start') return begin(account, mutation)
    if (mutation.action === 'approve') return approve(account, mutation)
    return mutation.action === 'cancel' ? cancel(account, mutation) : retry(account, mutation)
  }

  const read: WebHandler = async ({ account, request: { query }, answer }) => {
    const projectId = asText(query.get('projectId'))
    const taskId = query.get('taskId')
    const stored = taskId ? tasks.find(account, projectId, taskId) : undefined
    if (taskId && !stored) throw new Refusal(409, '共读任务已不存在')
    const result = stored ? await shown(account, projectId, stored) : await overviewOf(account, projectId)
    await answer.json({ success: true, result })
  }

  const write: WebHandler = async ({ account, fields, answer }) => {
    const { data: mutation } = coReadingMutationSchema.safeParse(fields)
    if (!mutation) throw new Refusal(400, '共读请求无效')
    const { projectId } = mutation
    const stored = await turns.run(`${account.id}:${projectId}`, () => mutate(account, mutation))
    await answer.json({ success: true, result: await shown(account, projectId, stored) })
  }

  return [webRoute('GET', '/co-reading', read), webRoute('POST', '/co-reading', write)]
}
