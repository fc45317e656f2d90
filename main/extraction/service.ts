import { withOnePayer } from '@main/cloud/payer'
import type { WorkerClient } from '@main/support/workers'
import { fateOf } from '@shared/ai/fate'
import { createLinePause } from '@shared/ai/line-pause'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { abortable, delay } from '@shared/async/waits'
import { emptyExtractionPayload } from '@shared/extraction/candidates'
import { extractionRetryDelay, isRetryableExtractionError, MAX_EXTRACTION_RETRIES } from '@shared/extraction/retry'
import type { AssetExtractionResult, AssetExtractionStep } from '@shared/extraction/run/types'
import { assetExtractionTypes } from '@shared/extraction/types'
import type { AssetExtractionCommand, AssetExtractionKey, AssetExtractionView } from '@shared/extraction/view'
import { getErrorMessage } from '@shared/logging/error-message'
import { whenDiskAllows } from '@shared/workspace/patient-writes'
import type { AssetExtractionStore } from './store'

const DISK_PAUSE_MS = 1000
const MAX_DISK_PAUSES = 5

export type Generate = (step: AssetExtractionStep, signal: AbortSignal) => Promise<AssetExtractionResult>

interface ServiceOptions {
  call: WorkerClient<AssetExtractionStore>['call']
  emit(view: AssetExtractionView): void
  wait?: typeof delay
}

const textOf = ({ projectId, assetType }: AssetExtractionKey) => `${projectId}:${assetType}`

function storageFailureView({ projectId, assetType }: AssetExtractionKey, error: unknown): AssetExtractionView {
  return {
    id: '',
    projectId,
    assetType,
    mode: 'full',
    status: 'paused',
    revision: -1,
    success: 0,
    failed: 0,
    pending: 0,
    total: 0,
    description: '提取存储异常',
    error: `进度保存失败：${getErrorMessage(error)}。请重试读取已保存进度。`,
    payload: emptyExtractionPayload(),
    rawPropCount: 0,
    reviewPending: false,
    processedChapters: [],
  }
}

/** Takes the commands of a project and asset type one by one, and keeps at most one loop of steps running for them. */
export function createAssetExtractionService({ call, emit, wait = delay }: ServiceOptions) {
  const commands = createKeyedSerialQueue()
  const loops = new Map<string, { controller: AbortController; ended: Promise<void> }>()

  function told(view: AssetExtractionView): AssetExtractionView {
    emit(view)
    return view
  }

  async function withRetries<T>(attempt: () => Promise<T>, view: AssetExtractionView, signal: AbortSignal): Promise<T> {
    for (let retry = 1; ; retry++) {
      signal.throwIfAborted()
      try {
        return await abortable(attempt(), signal)
      } catch (error) {
        if (signal.aborted || retry > MAX_EXTRACTION_RETRIES || !isRetryableExtractionError(error)) throw error
        emit({ ...view, description: `${view.description} · 第 ${retry}/${MAX_EXTRACTION_RETRIES} 次自动重试` })
        await wait(extractionRetryDelay(retry, error), signal)
      }
    }
  }

  function throughOutages<T>(attempt: () => Promise<T>, view: AssetExtractionView, signal: AbortSignal): Promise<T> {
    const line = createLinePause((description = view.description) => emit({ ...view, description }))
    return line.repeat(() => withRetries(attempt, view, signal), { isStopped: () => signal.aborted })
  }

  async function loop(started: AssetExtractionView, generate: Generate, signal: AbortSignal): Promise<void> {
    const { projectId, assetType } = started
    let stepId: string | undefined
    let view: AssetExtractionView | null | undefined = started
    const waitForDisk = (description: string, attempt: number) => {
      if (view) emit({ ...view, description })
      return wait(DISK_PAUSE_MS * Math.min(attempt, MAX_DISK_PAUSES), signal)
    }
    try {
      for (;;) {
        signal.throwIfAborted()
        const step = await whenDiskAllows(() => call('next', projectId, assetType), waitForDisk)
        view = await whenDiskAllows(() => call('get', projectId, assetType), waitForDisk)
        if (view) emit(view)
        if (!step || !view) return
        stepId = step.id
        const result = await throughOutages(() => generate(step, signal), view, signal)
        const accept = () => call('accept', projectId, assetType, step.id, result)
        view = await whenDiskAllows(accept, waitForDisk)
        if (told(view).status === 'paused') return
      }
    } catch (error) {
      // The step that another account or team would pay for has not failed.
      const failedStep = fateOf(error) === 'disowned' ? '' : stepId
      const paused = signal.aborted
        ? call('pause', projectId, assetType)
        : call('pause', projectId, assetType, getErrorMessage(error), failedStep)
      emit(await paused.catch((failure) => storageFailureView(started, failure)))
    }
  }

  async function stopLoop(key: string, reason: string): Promise<void> {
    const active = loops.get(key)
    active?.controller.abort(new Error(reason))
    await active?.ended
  }

  async function handle(key: AssetExtractionKey, command: AssetExtractionCommand, generate: Generate) {
    const { projectId, assetType } = key
    const isRunning = loops.has(textOf(key))
    if (command.operation === 'acknowledge') {
      return told(await call('acknowledge', projectId, assetType, command.runId, command.revision))
    }
    if (command.operation === 'pause') {
      await stopLoop(textOf(key), '提取已暂停')
      return told(await call('pause', projectId, assetType))
    }
    if (command.operation === 'start' && isRunning) throw new Error('该项目的同类提取正在运行')
    if (command.operation === 'start') return runOn(await call('start', command.input), generate)
    if (command.operation !== 'resume' || isRunning) return call('get', projectId, assetType)
    const { chapters, skips, renamed } = command
    return runOn(await call('resume', projectId, assetType, chapters, skips, renamed), generate)
  }

  function runOn(view: AssetExtractionView, generate: Generate): AssetExtractionView {
    if (view.status === 'completed') return view
    const controller = new AbortController()
    const ended = withOnePayer(() => loop(view, generate, controller.signal)).finally(() => loops.delete(textOf(view)))
    loops.set(textOf(view), { controller, ended })
    return told(view)
  }

  /** Resolves when the runs are saved as paused: those of one project, or all. */
  async function stop(reason: string, projectId?: string): Promise<void> {
    await commands.settled()
    const keys = projectId ? assetExtractionTypes.map((assetType) => textOf({ projectId, assetType })) : loops.keys()
    await Promise.all([...keys].map((key) => stopLoop(key, reason)))
  }

  return {
    command: (key: AssetExtractionKey, command: AssetExtractionCommand, generate: Generate) =>
      commands.run(textOf(key), () => handle(key, command, generate)),
    stop,
  }
}
