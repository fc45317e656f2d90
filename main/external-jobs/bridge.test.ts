import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { abortable, deferred } from '@shared/async/waits'
import { OUTPUT_WAITS, type PlanABridgeEvent, type PlanAExternalJobRequest } from '@shared/external-jobs/types'
import { waitFor } from '@tests/waits'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createPlanASidecarBridge } from './bridge'
import type {
  PlanACollector,
  PlanACollectorTable,
  PlanAExecutor,
  PlanAExecutorResult,
  PlanAExecutorTable,
  PreparePlanAInputs,
} from './types'

const BASE = 'http://127.0.0.1:4100'
const PNG = {
  format: { format_name: 'png_pipe' },
  streams: [{ codec_name: 'png', codec_type: 'video', width: 1, height: 1 }],
}

const request = (jobId = 'job-1', fields: Partial<PlanAExternalJobRequest> = {}): PlanAExternalJobRequest => ({
  projectId: 'p1',
  nodeId: 'n1',
  operationId: `operation of ${jobId}`,
  inputPayload: { prompt: 'x' },
  executionMode: 'ffmpeg_local',
  job: { jobId, fencingToken: 7, leaseUntil: new Date(Date.now() + 3_600_000).toISOString() },
  ...fields,
})

type Answer = () => Response | Promise<Response>

/** An answer that waits until the test gives it. */
function heldAnswer() {
  const asked = deferred()
  const reply = deferred<Response>()
  const answer = () => {
    asked.resolve()
    return reply.promise
  }
  return { asked: asked.promise, reply, answer }
}

/** A studio with a backend that answers as told, and otherwise well. */
function startStudio(folder = temporaryDirectory(), collectors?: PlanACollectorTable) {
  const outputsFolder = join(folder, 'outputs')
  const paidOutputsFolder = join(folder, 'paid')
  const outboxPath = join(folder, 'outbox.json')
  mkdirSync(outputsFolder, { recursive: true })
  const answers: Partial<Record<string, Answer[]>> = {}
  const sent: { action: string; fields: Record<string, unknown> }[] = []
  const events: PlanABridgeEvent[] = []
  const outputPath = join(outputsFolder, 'out.png')
  const executor = vi.fn<PlanAExecutor>(async () => {
    writeFileSync(outputPath, 'picture')
    return { outputPath, mimeType: 'image/wrong', upstreamTaskId: 'task-9' }
  })
  const executors: PlanAExecutorTable = { ffmpeg_local: executor }
  const prepareInputs = vi.fn<PreparePlanAInputs>(async (inputPayload) => ({ inputs: [], inputPayload }))
  const bridge = createPlanASidecarBridge({
    baseUrl: BASE,
    allowLoopbackHttp: true,
    ...{ outboxPath, outputsFolder, paidOutputsFolder, executors, collectors, prepareInputs },
    onEvent: (event) => events.push(event),
    headers: async () => ({ origin: BASE }),
    async fetchImpl(_, { body, signal } = {}) {
      const fields =
        body instanceof FormData ? { action: 'upload', ...Object.fromEntries(body) } : JSON.parse(String(body))
      sent.push({ action: fields.action, fields })
      const answer = answers[fields.action]?.shift()
      signal?.throwIfAborted()
      return answer
        ? abortable(Promise.resolve(answer()), signal ?? undefined)
        : Response.json({ result: { mediaId: 'm1', cancelled: true } })
    },
    env: {},
    ffprobe: async () => PNG,
    files: {
      sha256: async (path) => createHash('sha256').update(readFileSync(path)).digest('hex'),
      writeJournal: (path, journal) => writeFile(path, JSON.stringify(journal)),
    },
  })
  return {
    ...{ folder, outboxPath, outputPath, answers, sent, events, executor, prepareInputs, bridge },
    actions: () => sent.map(({ action }) => action),
    journal: () => JSON.parse(readFileSync(outboxPath, 'utf8')),
    outcomes: () => events.flatMap((event) => (event.type === 'external-job' ? [event.state] : [])),
  }
}

it('runs a job, commits its output and keeps no file', async () => {
  const { bridge, sent, events, outputPath, journal, prepareInputs } = startStudio()
  const cleanup = vi.fn(async () => {})
  prepareInputs.mockImplementationOnce(async (inputPayload) => ({ inputs: [], inputPayload, cleanup }))

  const result = await bridge.executeExternalJob(request())

  const operationId = 'operation of job-1'
  expect(result).toEqual({ state: 'committed', mediaId: 'm1', operationId, result: { mediaId: 'm1', cancelled: true } })
  expect(sent[0]!.fields).toMatchObject({ projectId: 'p1', mimeType: 'image/png', kind: 'image', operationId })
  expect(sent[0]!.fields.file).toMatchObject({ name: 'out.png', size: 7, type: 'image/png' })
  const ids = { projectId: 'p1', nodeId: 'n1', jobId: 'job-1' }
  expect(sent[1]!.fields).toEqual({ action: 'commit', ...ids, fencingToken: 7, operationId, mediaId: 'm1' })
  expect(events.map((event) => (event.type === 'outbox' ? event.entry.state : event.type))).toEqual([
    'pending_upload',
    'uploaded_pending_commit',
    'committed',
    'external-job',
  ])
  expect(journal().entries).toMatchObject([{ state: 'committed', upstreamTaskId: 'task-9' }])
  expect(cleanup).toHaveBeenCalledOnce()
  expect(existsSync(outputPath)).toBe(false)
  // The page learns nothing of the files on this machine.
  expect(JSON.stringify(await bridge.listUploadOutbox())).not.toContain(outputPath)
})

it('uploads after a restart what the backend did not take before', async () => {
  const before = startStudio()
  before.answers.upload = [() => new Response('busy', { status: 503 }), () => new Response('busy', { status: 503 })]
  await expect(before.bridge.executeExternalJob(request())).rejects.toThrow('HTTP 503')
  await expect(before.bridge.executeExternalJob(request('job-2'))).rejects.toThrow('HTTP 503')
  expect(before.outcomes()).toEqual(['failed', 'failed'])
  // Both jobs wrote the same file in this test; the entries tell them apart.
  const journal = before.journal()
  const [first, second] = journal.entries
  const changed = join(before.folder, 'changed.png')
  writeFileSync(changed, 'pictur3')
  writeFileSync(before.outboxPath, JSON.stringify({ ...journal, entries: [first, { ...second, outputPath: changed }] }))

  const after = startStudio(before.folder)
  expect(await after.bridge.retryUploadOutbox()).toEqual([
    expect.objectContaining({ state: 'committed', operationId: 'operation of job-1' }),
    { entryId: second.entryId, state: 'failed_permanent', error: 'Pending upload output changed or is unavailable' },
  ])
  expect(after.actions().filter((action) => action !== 'heartbeat')).toEqual(['upload', 'commit'])
  expect(await after.bridge.retryUploadOutbox()).toEqual([])
  expect(await after.bridge.retryUploadOutbox(second.entryId)).toMatchObject([{ state: 'failed_permanent' }])
})

it('gives an output to no other account, and commits it when its own is back', async () => {
  const { bridge, answers, actions } = startStudio()
  answers.upload = [() => new Response('busy', { status: 503 })]
  await expect(bridge.executeExternalJob(request())).rejects.toThrow('HTTP 503')
  answers.heartbeat = [() => Response.json({ message: '没有这个任务' }, { status: 404 })]
  const error = 'The job is not one of the account that is signed in'
  expect(await bridge.retryUploadOutbox()).toMatchObject([{ state: 'pending_upload', error }])
  expect(actions()).toEqual(['upload', 'heartbeat'])
  expect(await bridge.retryUploadOutbox()).toMatchObject([{ state: 'committed' }])
})

it.each([
  [500, {}, 'commit_outcome_unknown', 'uploaded_pending_commit'],
  [200, 'no JSON', 'commit_outcome_unknown', 'uploaded_pending_commit'],
  [401, {}, 'failed', 'uploaded_pending_commit'],
  [422, {}, 'failed_permanent', 'failed_permanent'],
  [409, { code: 'LEASE_SUPERSEDED' }, 'superseded_media_preserved', 'superseded_media_preserved'],
])('a commit answered %s %j ends as %s', async (status, body, outcome, state) => {
  const { bridge, answers, outcomes, journal } = startStudio()
  answers.commit = [() => new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })]
  const ended = await bridge.executeExternalJob(request()).catch((error) => error.diagnostic.terminalState)
  expect(ended).toEqual(state === 'superseded_media_preserved' ? expect.objectContaining({ state }) : outcome)
  expect(outcomes()).toEqual([outcome])
  expect(journal().entries[0].state).toBe(state)
})

it('cancels until the commit is on its way', async () => {
  const { bridge, answers, outcomes, actions, executor, outputPath } = startStudio()
  const commit = heldAnswer()
  answers.commit = [commit.answer]
  const committed = bridge.executeExternalJob(request())
  await commit.asked
  expect(await bridge.cancelExternalJob(' job-1 ')).toEqual({
    cancelled: false,
    jobId: 'job-1',
    state: 'commit_pending',
  })
  commit.reply.resolve(Response.json({}))
  await committed
  expect(await bridge.cancelExternalJob('job-1')).toEqual({ cancelled: false, jobId: 'job-1' })
  expect(actions()).toEqual(['upload', 'commit'])

  const upload = heldAnswer()
  answers.upload = [upload.answer]
  const uploaded = bridge.executeExternalJob(request('job-2'))
  const refused = expect(uploaded).rejects.toMatchObject({ code: 'CANCELLED' })
  await upload.asked
  expect(await bridge.cancelExternalJob('job-2')).toMatchObject({ cancelled: true })
  await refused

  executor.mockImplementationOnce(async ({ signal }) => {
    writeFileSync(outputPath, 'unwanted')
    void bridge.cancelExternalJob('job-3')
    await new Promise((resolve) => signal.addEventListener('abort', resolve))
    return { outputPath }
  })
  await expect(bridge.executeExternalJob(request('job-3'))).rejects.toThrow('External job was cancelled')
  expect(existsSync(outputPath)).toBe(false)
  await waitFor(() => expect(outcomes()).toEqual(['committed', 'cancelled', 'cancelled']))
  expect(await bridge.retryUploadOutbox()).toEqual([])
})

it('tells of a failure with all that is known of it', async () => {
  const { bridge, events, executor, prepareInputs } = startStudio()
  executor.mockRejectedValueOnce(Object.assign(new Error('token=abc broke'), { exitCode: 1, upstreamTaskId: 'u1' }))
  await expect(bridge.executeExternalJob(request())).rejects.toThrow('token=[REDACTED] broke')
  const inputs = [{ index: 0, status: 'failed', mediaId: 'm' }]
  prepareInputs.mockRejectedValueOnce(Object.assign(new Error('no input'), { inputs }))
  await expect(bridge.executeExternalJob(request())).rejects.toThrow('no input')
  expect(events).toMatchObject([
    {
      state: 'failed',
      diagnostic: { phase: 'local_exec', processOutcome: { exitCode: 1 }, remoteIds: { upstreamTaskId: 'u1' } },
    },
    { state: 'failed', diagnostic: { phase: 'claim', inputs } },
  ])
})

it('stops the executor when somebody else has the job, and tells once', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { bridge, answers, events, executor } = startStudio()
  answers.heartbeat = [() => Response.json({ code: 'LEASE_SUPERSEDED', message: 'taken' }, { status: 409 })]
  const started = deferred()
  executor.mockImplementationOnce(({ signal }) => {
    started.resolve()
    return abortable(deferred<never>().promise, signal)
  })
  const told = deferred<PlanABridgeEvent>()
  bridge.onExternalJobEvent(told.resolve)
  const refused = expect(bridge.executeExternalJob(request())).rejects.toThrow('taken')
  await started.promise
  await vi.advanceTimersByTimeAsync(15_000)
  await Promise.all([refused, told.promise])
  await bridge.dispose()
  expect(events).toMatchObject([
    { state: 'lease_superseded', diagnostic: { failureClassification: 'confirmed_lease_superseded' } },
  ])
})

it('brings what was paid for by a job that has lost touch, also after a restart, and however its form has changed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const made = deferred<PlanAExecutorResult>()
  const collect = vi.fn<PlanACollector>((_, signal) => abortable(made.promise, signal))
  const { bridge, executor, journal, folder } = startStudio(undefined, { ffmpeg_local: collect })
  async function loseTouch(): Promise<void> {
    const started = deferred()
    executor.mockImplementationOnce(async ({ signal, trace, leaveTrace }) => {
      if (!trace) await leaveTrace('node 7')
      started.resolve()
      return abortable(deferred<never>().promise, signal)
    })
    const refused = expect(bridge.executeExternalJob(request())).rejects.toThrow('lease expired')
    await started.promise
    await vi.advanceTimersByTimeAsync(3_610_000)
    await refused
  }
  await loseTouch()
  // When it runs again, it finds the order by itself.
  await loseTouch()
  expect(collect.mock.calls.map(([{ trace }, { aborted }]) => [trace, aborted])).toEqual([
    ['node 7', true],
    ['node 7', false],
  ])
  expect(executor.mock.lastCall?.[0].trace).toBe('node 7')
  await bridge.dispose()
  expect(journal()).toMatchObject({ entries: [], orders: [{ jobId: 'job-1', trace: 'node 7' }] })

  vi.useRealTimers()
  const next = startStudio(folder, { ffmpeg_local: collect })
  await next.bridge.collectOrders()
  writeFileSync(next.outputPath, 'paid for')
  made.resolve({ outputPath: next.outputPath })
  await waitFor(() => expect(next.journal()).toMatchObject({ entries: [{ state: 'committed' }], orders: [] }))
})

it('goes on with a job whose output is made and was not fetched, also after a start without a connection', async () => {
  const waiting = new Error(`${OUTPUT_WAITS}: fetch failed`)
  const collect = vi.fn<PlanACollector>().mockRejectedValue(waiting)
  const { bridge, executor, folder } = startStudio(undefined, { ffmpeg_local: collect })
  executor.mockImplementationOnce(async ({ leaveTrace }) => {
    await leaveTrace('node 7')
    throw waiting
  })
  await expect(bridge.executeExternalJob(request())).rejects.toThrow(waiting.message)
  await waitFor(() => expect(collect).toHaveBeenCalledOnce())
  await bridge.dispose()

  const next = startStudio(folder, { ffmpeg_local: collect })
  await next.bridge.collectOrders()
  await waitFor(() => expect(collect).toHaveBeenCalledTimes(2))
  await next.bridge.executeExternalJob(request())
  expect([next.executor.mock.lastCall?.[0].trace, next.journal().orders]).toEqual(['node 7', []])
})

it('refuses what it cannot run before anything starts', async () => {
  const { bridge, executor, outboxPath, events } = startStudio()
  const execute = (given: unknown) => bridge.executeExternalJob(given)
  await expect(execute(undefined)).rejects.toThrow('Plan A job request is invalid: projectId')
  await expect(execute({ ...request(), job: { jobId: 'x', fencingToken: 1.5 } })).rejects.toThrow('job.fencingToken')
  await expect(execute(request('j', { executionMode: 'libtv_cli' }))).rejects.toThrow('No local executor for libtv_cli')
  expect(bridge.getCapabilities()).toMatchObject({ ffmpeg_local: true, libtv_cli: false })
  expect(executor).not.toHaveBeenCalled()

  const held = deferred<never>()
  executor.mockReturnValue(held.promise)
  const running = Array.from({ length: 100 }, (_, index) => execute(request(`job-${index}`)).catch(() => {}))
  await waitFor(() => expect(executor).toHaveBeenCalledTimes(100))
  await expect(execute(request('job-5'))).rejects.toThrow('External job is already running')
  await expect(execute(request('one-more'))).rejects.toMatchObject({ code: 'OUTBOX_FULL' })
  expect(executor).toHaveBeenCalledTimes(100)
  expect(existsSync(outboxPath)).toBe(false)
  expect(events).toEqual([])
  held.reject(new Error('end'))
  await Promise.all(running)
})

it('leaves what is under way to the next start when the studio closes', async () => {
  const { bridge, answers, executor, journal, events, outputPath, folder } = startStudio()
  const upload = heldAnswer()
  answers.upload = [upload.answer]
  const first = bridge.executeExternalJob(request()).catch(() => {})
  await upload.asked
  const reasons: unknown[] = []
  const started = deferred()
  executor.mockImplementationOnce(async ({ signal }) => {
    started.resolve()
    await new Promise((resolve) => signal.addEventListener('abort', resolve))
    reasons.push(signal.reason)
    const late = join(outputPath, '../late.png')
    writeFileSync(late, 'paid for')
    return { outputPath: late }
  })
  const second = bridge.executeExternalJob(request('job-2')).catch(() => {})
  await started.promise

  await bridge.dispose()
  await Promise.all([first, second])

  expect(reasons).toMatchObject([{ kind: 'closing' }])
  expect(journal()).toMatchObject({
    entries: [{ state: 'pending_upload' }, { state: 'pending_upload' }],
    diagnostics: [],
  })
  expect(events.some(({ type }) => type === 'external-job')).toBe(false)
  await expect(bridge.executeExternalJob(request())).rejects.toThrow('closing')
  expect(await startStudio(folder).bridge.retryUploadOutbox()).toMatchObject([
    { state: 'committed' },
    { state: 'committed' },
  ])
})

it('sets a broken journal aside, skips broken entries and forgets the oldest that are done', async () => {
  const { bridge, answers, journal, folder, outboxPath } = startStudio()
  answers.commit = [() => new Response('', { status: 500 })]
  await bridge.executeExternalJob(request()).catch(() => {})
  const written = journal()
  const [open] = written.entries
  const recover = async (entries: object[], version = 1) => {
    writeFileSync(outboxPath, JSON.stringify({ ...written, version, entries }))
    const studio = startStudio(folder)
    const [listed] = await Promise.all([studio.bridge.listUploadOutbox(), studio.bridge.listUploadOutbox()])
    const told = studio.events.map((event) => event.type === 'diagnostic' && event.diagnostic.terminalState)
    return { ids: listed.map(({ entryId }) => entryId), told }
  }

  const { mediaId, ...withoutMedia } = open
  expect(await recover([withoutMedia, { ...open, entryId: 'good' }])).toEqual({
    ids: ['good'],
    told: ['journal_entry_skipped'],
  })
  const done = Array.from({ length: 203 }, (_, index) => ({
    ...open,
    entryId: `${index}`,
    state: 'committed',
    updatedAt: new Date(1e12 - index).toISOString(),
  }))
  const { ids } = await recover([...done, open])
  expect(ids).toEqual([...done.slice(0, 200).map(({ entryId }) => entryId), open.entryId])
  expect(journal().entries).toHaveLength(201)

  expect(await recover([open], 2)).toEqual({ ids: [], told: ['journal_quarantined'] })
  expect(readdirSync(folder).filter((name) => /^outbox\.json\.corrupt\.\d+$/.test(name))).toHaveLength(1)
  expect(journal().diagnostics).toHaveLength(1)
})
