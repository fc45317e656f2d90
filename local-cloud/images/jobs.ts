import { randomUUID } from 'node:crypto'
import { sniffImageMime } from '@main/support/media-types'
import type { CloudImageOutput } from '@shared/ai/image-generation'
import { abortable, deferred } from '@shared/async/waits'
import { errorMessage, nowIso } from '@shared/values'
import { Refusal } from '../http'
import type { TaskEvents } from '../task-events'
import type { ImageOrder } from './order'
import type { Painter, Painting } from './painter'
import type { ImageTask } from './task'
import type { ImageTaskStore } from './task-store'

export interface ImageOutcome {
  /** The task fails with this message. */
  error?: string
  /** How many pictures it makes; one by default. */
  outputs?: number
  /** Stands in for what the painter would draw. */
  picture?: Buffer
  revisedPrompt?: string
}

export interface ImageSwitches {
  /** 'task' answers 202 and finishes by an event; 'now' answers with the picture, 'address' with where it lies. */
  delivery: 'task' | 'now' | 'address'
  /** How many orders were really carried out: what the maker's cloud would bill. */
  billed: number
  /** Decides how the next order ends. */
  queueOutcome(outcome: ImageOutcome): void
  /** Keeps the orders that arrive from now on unfinished, until the returned function is called. */
  hold(): () => void
}

export type ImageJobs = ReturnType<typeof createImageJobs>

/** Carries out image orders as tasks that outlive the request that made them. */
export function createImageJobs(store: ImageTaskStore, painter: Painter, events: TaskEvents) {
  const outcomes: ImageOutcome[] = []
  const running = new Map<string, Promise<void>>()
  const stopping = new AbortController()
  let held = Promise.resolve()

  const switches: ImageSwitches = {
    delivery: 'task',
    billed: 0,
    queueOutcome: (outcome) => void outcomes.push(outcome),
    hold() {
      const { promise, resolve } = deferred()
      held = promise
      return resolve
    },
  }

  async function paint(task: ImageTask, order: ImageOrder, outcome: ImageOutcome): Promise<ImageTask['result']> {
    await abortable(held, stopping.signal)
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

  async function run(task: ImageTask, order: ImageOrder): Promise<void> {
    const outcome = outcomes.shift() ?? {}
    switches.billed++
    try {
      await store.add(task)
      task.result = await paint(task, order, outcome)
      task.status = 'completed'
      task.sequence = store.nextSequence()
    } catch (error) {
      // The next start tells why a task that was under way has failed.
      if (stopping.signal.aborted) return
      task.status = 'failed'
      task.error = { message: errorMessage(error), httpStatus: error instanceof Refusal ? error.status : 500 }
    }
    task.finishedAt = nowIso()
    await store.save().catch((error) => console.warn('[local-cloud] image task not saved:', errorMessage(error)))
    events.send(task.accountId, 'task', { taskId: task.id, kind: 'image', projectId: task.projectId })
    events.send(task.accountId, 'balance', {})
  }

  /** An order that repeats the idempotency key of an earlier one is given that task, and costs nothing. */
  function submit(accountId: string, order: ImageOrder): ImageTask {
    const { idempotencyKey, target } = order
    const earlier = store.ofAccount(accountId).find((task) => idempotencyKey && task.idempotencyKey === idempotencyKey)
    if (earlier) return earlier
    const id = `image-${randomUUID()}`
    const task: ImageTask = { ...target, id, accountId, idempotencyKey, status: 'processing', createdAt: nowIso() }
    const work = run(task, order).finally(() => running.delete(id))
    running.set(id, work)
    return task
  }

  return {
    switches,
    submit,
    ended: async ({ id }: ImageTask) => running.get(id),
    async stop(): Promise<void> {
      stopping.abort()
      await Promise.all([...running.values(), painter.close?.()])
    },
  }
}
