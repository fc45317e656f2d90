/*
 * Drives extraction runs from a page: commands go to a worker, the states it saves go to the
 * backend, and a loop asks the model for step after step. Commands for one run pass through a
 * serial queue, so loading, changing and saving never interleave for it. Before a command, refresh
 * brings the worker up to the backend's state unless a loop here is driving the run; commit then
 * saves what the command produced. Starting or resuming sets off a loop that feeds its own
 * commands into the same queue. A fence taken at the call ties the work to its session.
 */
import { createLinePause } from '@shared/ai/line-pause'
import type { AiSettingsInput } from '@shared/ai/types'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { abortable } from '@shared/async/waits'
import type { AnswerOf, RequestOf } from '@shared/channels'
import { MAX_EXTRACTION_RETRIES } from '@shared/extraction/retry'
import { assetExtractionTypes } from '@shared/extraction/types'
import type { AssetExtractionCommand, AssetExtractionKey, AssetExtractionView } from '@shared/extraction/view'
import { asRecord, asText, errorMessage, isOneOf } from '@shared/values'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'
import { sessionChangedError } from '../transport/http-error'
import {
  type Checkpoint,
  CheckpointConflictError,
  CONFLICT_MESSAGE,
  createCheckpoints,
  isAbandoned,
  whileDriving,
} from './checkpoints'
import type { WorkerAnswer, WorkerCommand, WorkerRequest } from './commands'
import { runExtractionStep } from './step'
import { createExtractionTransport, type ExtractionTransport } from './transport'

type View = AssetExtractionView | null | undefined

interface RunKey extends AssetExtractionKey {
  text: string
}

/** What one command, and the loop that it may start, run under. */
interface Order {
  key: RunKey
  fence: Fence
}

const WORKER_REPLACED = '提取 Worker 已停止，请重新读取云端进度'

/**
 * Throws on a missing project or an unknown type before anything is queued. The text, such as
 * "p1:characters", keys the queue and the maps below.
 */
function keyOf(command: WorkerCommand): RunKey {
  const { projectId, assetType } = asRecord(command.operation === 'start' ? command.input : command)
  if (!asText(projectId) || !isOneOf(assetType, assetExtractionTypes)) throw new Error('提取项目或类型无效')
  return { projectId: asText(projectId), assetType, text: `${projectId}:${assetType}` }
}

/**
 * Takes the chapters out of the two commands that can have them, so that the rest is small enough
 * to copy by way of JSON.
 */
function withoutChapters(command: AssetExtractionCommand): WorkerRequest {
  if (command.operation === 'start') {
    const { chapters, ...input } = command.input
    return { command: { ...command, input }, chapters }
  }
  if (command.operation !== 'resume') return { command }
  const { chapters, ...rest } = command
  return { command: rest, chapters }
}

/** Pages hand over their own reactive records, which no worker takes. The texts of a novel need no copy for that. */
function plain(command: AssetExtractionCommand): WorkerRequest {
  const request = withoutChapters(command)
  return {
    command: JSON.parse(JSON.stringify(request.command)),
    chapters: request.chapters?.map((chapter) => ({ ...chapter })),
  }
}

/**
 * Shown when even the failure of a step could not be recorded; it is built from the view with
 * which the loop began.
 */
const withoutLoop = (view: AssetExtractionView, failure: unknown): AssetExtractionView => ({
  ...view,
  status: 'paused',
  // No stored state: whoever shows it reads the run anew.
  revision: -1,
  reviewPending: false,
  description: '提取存储异常',
  error: `进度保存失败：${errorMessage(failure)}`,
})

/**
 * Extraction runs in a browser. The engine works in a page worker, the model is asked through the backend, and every
 * state goes there as a checkpoint, so that another page can go on with the run, and no two pages do so at once.
 */
export function createWebAssetExtraction(context: WebContext, connect = createExtractionTransport) {
  const { captureFence, assertFence, isFenceValid, notify, ok, failed, onSessionReset } = context
  const checkpoints = createCheckpoints(context)
  let commands = createKeyedSerialQueue()
  // Connected on first use, and again after the worker was lost or the session reset.
  let transport: ExtractionTransport | undefined
  /** Which state of a run the worker holds, and the backend as well. */
  const held = new Map<string, { runId: string; revision: number }>()
  // A key in here means that this page drives the run. The entry goes as soon as the loop is
  // stopped, though its last call may still be ending.
  const loops = new Map<string, AbortController>()
  /** Why a loop was stopped from outside. The next reading of the run tells it, once. */
  const stopReasons = new Map<string, string>()
  /** Those who read a run at the same time share the answer: none may miss what is told once. */
  const reads = new Map<string, Promise<View>>()

  const tell = (view: View, fence: Fence) => {
    if (view) notify('onAssetExtractionProgress', view, fence)
  }

  function stopLoop(key: string, reason: Error): void {
    loops.get(key)?.abort(reason)
    loops.delete(key)
  }

  // A new worker knows no runs, so what was held is forgotten and the next command hydrates it
  // again. Loops end, and leave the reason for the next reading.
  function loseWorker(error: Error): void {
    transport = undefined
    held.clear()
    for (const key of [...loops.keys()]) {
      stopReasons.set(key, error.message)
      stopLoop(key, error)
    }
  }

  onSessionReset(() => {
    const error = sessionChangedError()
    for (const key of [...loops.keys()]) stopLoop(key, error)
    // A new queue, so that commands of the next session do not wait behind those of the last one.
    commands = createKeyedSerialQueue()
    held.clear()
    reads.clear()
    // Reasons and shared reads of the old session must not reach the next one.
    stopReasons.clear()
    transport?.close(error)
    transport = undefined
  })

  // Sends one request and makes sure that the answer still counts: the session must be the same
  // and the worker must not have been replaced meanwhile. The check is handed back for callers
  // that wait again before they use the answer.
  async function askWorker(input: WorkerRequest, fence: Fence) {
    transport ??= connect(loseWorker)
    const asked = transport
    const assertHeld = () => {
      assertFence(fence)
      if (transport !== asked) throw new Error(WORKER_REPLACED)
    }
    const answer = await asked.request(input)
    assertHeld()
    return { answer, assertHeld }
  }

  async function evict({ key, fence }: Order): Promise<void> {
    // Forgotten before the worker is asked, so the next refresh loads the run anew even if this
    // request fails.
    held.delete(key.text)
    await askWorker({ command: { operation: 'evict', ...key } }, fence)
  }

  async function viewOf({ key, fence }: Order): Promise<View> {
    return (await askWorker({ command: { operation: 'get', ...key } }, fence)).answer.view
  }

  /** Brings the backend's state into the worker. */
  async function refresh(order: Order): Promise<Checkpoint | undefined> {
    const { key, fence } = order
    const known = held.get(key.text)
    // The chapters are asked for at once when nothing is held, as the worker then has no copy to
    // fall back on.
    let run = await checkpoints.read(key, !known, fence)
    // Another run has taken the place of the held one, and its chapters were not asked for. A
    // second reading fetches them.
    if (run && run.id !== known?.runId && !run.chapters) run = await checkpoints.read(key, true, fence)
    if (!run) {
      // The backend no longer has the run, so the worker's copy goes too.
      if (known) await evict(order)
      return undefined
    }
    // With the same id and revision on both sides the worker is left as it is, which spares
    // sending the run to it again.
    if (run.id !== known?.runId || run.revision !== known.revision) {
      const { answer } = await askWorker({ command: { operation: 'hydrate', ...key, run } }, fence)
      if (answer.error) throw new Error(answer.error)
      held.set(key.text, { runId: run.id, revision: run.revision })
    }
    return run
  }

  // Stores the states strictly in order, since each expects the revision before it. The check is
  // repeated around every save because the session or worker may change while one is under way.
  async function saveStates(order: Order, request: WorkerRequest): Promise<WorkerAnswer> {
    const { key, fence } = order
    const { answer, assertHeld } = await askWorker(request, fence)
    for (const run of answer.saved) {
      assertHeld()
      // A new run cannot be held yet. Later states of the same start find it, as the first save
      // has entered it.
      const isNew = request.command.operation === 'start' && run.revision === 1
      if (!isNew && held.get(key.text)?.runId !== run.id) throw new Error('缺少提取任务的云端版本')
      await checkpoints.save(run, fence)
      assertHeld()
      // Entered only after the save, so the map never names a state that the backend did not take.
      held.set(key.text, { runId: run.id, revision: run.revision })
    }
    return answer
  }

  /** Another page was faster: this one stops, and shows what that page has saved. */
  async function takeOthersState(order: Order, { operation }: WorkerCommand): Promise<void> {
    const { key, fence } = order
    // The loop ends silently once it is aborted, so this reason is how the next reading learns of
    // the conflict.
    if (loops.has(key.text) && operation !== 'pause' && operation !== 'acknowledge')
      stopReasons.set(key.text, CONFLICT_MESSAGE)
    stopLoop(key.text, new CheckpointConflictError())
    try {
      // The worker's state was refused, so it is dropped before the other page's state is loaded.
      await evict(order)
      await refresh(order)
      tell(await viewOf(order), fence)
    } catch (error) {
      // After a change of session that error goes out instead of the conflict.
      assertFence(fence)
      throw new CheckpointConflictError(`${CONFLICT_MESSAGE}（无法读取最新进度：${errorMessage(error)}）`)
    }
  }

  /** Runs a command in the worker and stores every state that it has saved. */
  async function commit(order: Order, request: WorkerRequest): Promise<WorkerAnswer> {
    let answer: WorkerAnswer
    try {
      answer = await saveStates(order, request)
    } catch (error) {
      if (error instanceof CheckpointConflictError) await takeOthersState(order, request.command)
      // The next command reads what the backend has.
      else if (isFenceValid(order.fence)) await evict(order).catch(() => {})
      throw error
    }
    // Thrown only here, when the states saved before the failure are already in the backend.
    if (answer.error) throw new Error(answer.error)
    return answer
  }

  // Takes a step, asks the model, hands in the payload and begins again, until no step is left,
  // the run is paused or the loop is stopped. A failure is recorded in the run by a "fail"
  // command.
  async function runLoop(order: Order, started: AssetExtractionView, settings: AiSettingsInput, signal: AbortSignal) {
    const { key, fence } = order
    const isOver = () => signal.aborted || !isFenceValid(fence)
    const inTurn = (command: WorkerCommand) =>
      commands.run(key.text, async () => {
        // Checked when the turn comes, not when the command is queued: a pause may have stopped
        // the loop in between.
        if (isOver()) return undefined
        const answer = await commit(order, { command })
        tell(answer.view, fence)
        return answer
      })

    // Kept outside the try so that the "fail" command can name the step. It stays undefined if the
    // first "next" fails.
    let stepId: string | undefined
    try {
      for (;;) {
        const { step, view } = (await inTurn({ operation: 'next', ...key })) ?? {}
        if (!step || !view || isOver()) return
        stepId = step.id
        // The note is only shown, never saved: it changes the description in a copy of the view,
        // as in "· 第 1/…".
        const onRetry = (attempt: number) => {
          const note = ` · 第 ${attempt}/${MAX_EXTRACTION_RETRIES} 次自动重试`
          tell({ ...view, description: view.description + note }, fence)
        }
        // A call without a text puts the view's own description back.
        const line = createLinePause((description = view.description) => tell({ ...view, description }, fence))
        const run = { step, projectId: key.projectId, settings, fence, signal, onRetry, line }
        // The model is asked outside the queue, so a pause for this run takes its turn at once
        // instead of waiting for the answer.
        const payload = await abortable(runExtractionStep(context, run), signal)
        const accepted = await inTurn({ operation: 'accept', ...key, stepId, payload })
        if (!accepted || accepted.view?.status === 'paused') return
      }
    } catch (error) {
      if (isOver()) return
      // If this cannot be saved either, the page is shown a paused view instead of one that runs
      // for ever.
      await inTurn({ operation: 'fail', ...key, message: errorMessage(error, String(error)), stepId }).catch(
        (failure) => isOver() || tell(withoutLoop(started, failure), fence),
      )
    }
  }

  function startLoop(order: Order, view: AssetExtractionView, settings: AiSettingsInput): void {
    const { text } = order.key
    const controller = new AbortController()
    // Entered before the loop runs, so the next command in the queue already finds the run driven.
    loops.set(text, controller)
    // Not awaited: the command that starts the loop answers while the loop goes on.
    void whileDriving(order.key, () => runLoop(order, view, settings, controller.signal)).finally(() => {
      // A stopped loop may end after a new one has begun for the same run, and must not remove
      // that one's entry.
      if (loops.get(text) === controller) loops.delete(text)
    })
  }

  async function readRun(order: Order): Promise<View> {
    const { key } = order
    // A loop here keeps the worker and the backend in step, so the backend is read only without
    // one.
    const run = loops.has(key.text) ? undefined : await refresh(order)
    const reason = stopReasons.get(key.text)
    stopReasons.delete(key.text)
    // Thrown after the refresh, so the worker has the latest state by the time the page reads
    // again.
    if (reason) throw new Error(reason)
    // A run marked as running that nobody drives any more is saved as paused, from where it can be
    // resumed.
    if (run?.status === 'running' && (await isAbandoned(run)))
      return (await commit(order, { command: { operation: 'recover', ...key } })).view
    return viewOf(order)
  }

  async function execute(order: Order, request: WorkerRequest, settings: AiSettingsInput): Promise<View> {
    const { key, fence } = order
    const { operation } = request.command
    // The session may have changed while the command waited in the queue.
    assertFence(fence)
    if (operation === 'get') return readRun(order)
    const isDriven = loops.has(key.text)
    // A second loop would ask for the same steps again, so the page just gets the current view.
    if (operation === 'resume' && isDriven) return viewOf(order)
    if (operation === 'start' && isDriven) throw new Error('该项目的同类提取正在运行')
    if (operation !== 'start' && !isDriven) await refresh(order)
    // Stopped before the command is sent, so that an answer still on its way is not accepted after
    // the pause.
    if (operation === 'pause') stopLoop(key.text, new Error('提取已暂停'))
    stopReasons.delete(key.text)
    const { view } = await commit(order, request)
    // The state is saved by now, so the loop begins from something another page could take up as
    // well.
    if (view?.status === 'running' && isOneOf(operation, ['start', 'resume'])) startLoop(order, view, settings)
    tell(view, fence)
    return view
  }

  function run(order: Order, request: WorkerRequest, settings: AiSettingsInput): Promise<View> {
    const { text } = order.key
    const isRead = request.command.operation === 'get'
    const underWay = isRead && reads.get(text)
    if (underWay) return underWay
    // A read queued before this command would show the state before it. With get, pause, get, the
    // second get therefore queues anew.
    reads.delete(text)
    const answer = commands.run(text, () => execute(order, request, settings))
    if (!isRead) return answer
    // Another read may have taken the entry by now; only its own is removed.
    const read = answer.finally(() => reads.get(text) === read && reads.delete(text))
    reads.set(text, read)
    return read
  }

  return async (request: RequestOf<'assetExtraction'>): Promise<AnswerOf<'assetExtraction'>> => {
    // Taken at the call, before any waiting, so a command belongs to the session in which it was
    // given.
    const fence = captureFence()
    try {
      // Pages hand over their own reactive records, which no worker takes.
      const sent = plain(request.command)
      const settings: AiSettingsInput = JSON.parse(JSON.stringify(request.settings ?? {}))
      return ok((await run({ key: keyOf(sent.command), fence }, sent, settings)) ?? null)
    } catch (error) {
      return failed(error)
    }
  }
}
