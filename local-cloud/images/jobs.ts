import { randomUUID } from 'node:crypto'
import { sniffImageMime } from '@main/support/media-types'
import type { CloudImageOutput } from '@shared/ai/image-generation'
import { isUntakenStatus } from '@shared/ai/line-faults'
import { tellsOfBalance } from '@shared/cloud/balance'
import { errorMessage, nowIso } from '@shared/values'
import type { Handover } from '../handover'
import { createHold } from '../hold'
import { Refusal } from '../http'
import type { TaskEvents } from '../task-events'
import type { ImageOrder } from './order'
import type { Painter, Painting } from './painter'
import type { ImageTask, ImageTaskError } from './task'
import type { ImageTaskStore } from './task-store'

interface ImageOutcome {
  /** The task fails with this message. */
  error?: string
  /** How many pictures it makes; one by default. */
  outputs?: number
  /** Stands in for what the painter would draw. */
  picture?: Buffer
  revisedPrompt?: string
}

export type ImageJobs = ReturnType<typeof createImageJobs>

/** What becomes of a task. */
type Ending = Pick<ImageTask, 'status' | 'finishedAt' | 'result' | 'error'>

const failed = (error: ImageTaskError): Ending => ({ status: 'failed', error, finishedAt: nowIso() })

/** Carries out image orders as tasks that outlive the request that made them, and a restart of the cloud. */
export function createImageJobs(store: ImageTaskStore, painter: Painter, events: TaskEvents, handover: Handover) {
  const outcomes: ImageOutcome[] = []
  const running = new Map<string, Promise<void>>()
  const stopping = new AbortController()
  const { hold, passed } = createHold()

  const switches = {
    /** 'task' answers 202 and finishes by an event; 'now' answers with the picture, 'address' with where it lies. */
    delivery: 'task' as 'task' | 'now' | 'address',
    /** How many orders were really carried out: what the maker's cloud would bill. */
    billed: 0,
    /** Decides how the next order ends. */
    queueOutcome: (outcome: ImageOutcome) => void outcomes.push(outcome),
    hold,
  }

  async function paint(task: ImageTask, order: ImageOrder, outcome: ImageOutcome): Promise<ImageTask['result']> {
    await passed(stopping.signal)
    if (outcome.error) throw new Refusal(502, outcome.error)
    const outputs: CloudImageOutput[] = []
    let { revisedPrompt } = outcome
    for (let index = 0; index < (outcome.outputs ?? 1); index++) {
      const picture: Painting = outcome.picture
        ? { bytes: outcome.picture }
        : await painter.paint(order, stopping.signal)
      await store.writePicture(task, index, picture.bytes, stopping.signal)
      outputs.push({ index, mimeType: sniffImageMime(picture.bytes) ?? 'image/png', sizeBytes: picture.bytes.length })
      revisedPrompt ??= picture.revisedPrompt
    }
    const referenceCount = order.references.length
    const providerTrace = { mode: referenceCount ? 'edit' : 'generate', referenceCount, model: painter.name }
    return { outputs, revisedPrompt, providerTrace }
  }

  async function carryOut(task: ImageTask, order: ImageOrder): Promise<Ending> {
    const outcome = outcomes.shift() ?? {}
    switches.billed++
    try {
      await store.add(task)
      return { status: 'completed', result: await paint(task, order, outcome), finishedAt: nowIso() }
    } catch (error) {
      stopping.signal.throwIfAborted()
      const message = errorMessage(error)
      if (!(error instanceof Refusal)) return failed({ message, httpStatus: 500 })
      const isUntaken = isUntakenStatus(error.status) && !tellsOfBalance(message)
      return failed({ message, httpStatus: error.status, isUntaken })
    }
  }

  async function end(task: ImageTask, ending: Ending): Promise<void> {
    Object.assign(task, ending)
    if (task.status === 'completed') task.sequence = store.nextSequence()
    await store
      .save()
      .then(() => handover.forget(task.id))
      .catch((error) => console.warn('[local-cloud] image task not saved:', errorMessage(error)))
    events.send(task.accountId, 'task', { taskId: task.id, kind: 'image', projectId: task.projectId })
    events.send(task.accountId, 'balance', {})
  }

  function follow(task: ImageTask, making: Promise<Ending | undefined>): void {
    const work = making
      // What a stop has cut off is the next cloud's to end.
      .then((ending) => ending && end(task, ending))
      .catch((error) => {
        if (!stopping.signal.aborted) console.warn('[local-cloud] image task not ended:', errorMessage(error))
      })
      .finally(() => running.delete(task.id))
    running.set(task.id, work)
  }

  /** An order that repeats the idempotency key of an earlier one is given that task, and costs nothing. */
  function submit(accountId: string, order: ImageOrder): ImageTask {
    const { idempotencyKey, target } = order
    const earlier = store.ofAccount(accountId).find((task) => idempotencyKey && task.idempotencyKey === idempotencyKey)
    if (earlier) return earlier
    const id = `image-${randomUUID()}`
    const task: ImageTask = { ...target, id, accountId, idempotencyKey, status: 'processing', createdAt: nowIso() }
    follow(
      task,
      handover.make(id, () => carryOut(task, order), stopping.signal),
    )
    return task
  }

  return {
    switches,
    submit,
    ended: async ({ id }: ImageTask) => running.get(id),
    /** Ends the tasks that the last cloud has left. */
    resume(): void {
      const lost = () => failed({ message: '本地云在图片完成前已停止，请重新生成', httpStatus: 500 })
      for (const task of store.unfinished())
        follow(
          task,
          handover.take<Ending>(task.id, stopping.signal).then((ending) => ending ?? lost()),
        )
    },
    async stop(): Promise<void> {
      stopping.abort()
      await Promise.all([...running.values(), painter.close?.()])
    },
  }
}
