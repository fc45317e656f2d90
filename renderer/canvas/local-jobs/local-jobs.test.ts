/*
 * Drives useLocalJobs with a fake desktop and a fake backend to see which job a run belongs to:
 * the same one after a lost connection or a closed page, a new one after a known end. The backend
 * makes job and operation from the nodeId, so equal operationIds mean an unchanged form.
 * Executions stay pending until a test rejects them, and events are sent by hand. localStorage
 * carries the forms from one openPage to the next.
 */
import { registerWebPlatformAdapter } from '@renderer/platform/api'
import { deferred } from '@shared/async/waits'
import type { VqDesktopBridge } from '@shared/external-jobs/desktop-bridge'
import {
  OUTPUT_WAITS,
  type PlanABridgeEvent,
  type PlanADiagnostic,
  type PlanAExternalJobRequest,
} from '@shared/external-jobs/types'
import type { ExternalJobNode, ExternalJobState } from '@shared/web-edition/external-jobs'
import { waitFor } from '@tests/waits'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { useLocalJobs } from './use-local-jobs'

const EPISODE = { projectId: 'p1', chapterId: 'c1' }
const medium = { mediaId: 'm2', mimeType: 'video/mp4' }
const diagnostic = { phase: 'local_exec', sanitizedDetail: 'no room left' } as PlanADiagnostic
/**
 * It is not stopped between pages, but every openPage has its own listeners, so an event reaches
 * that page alone.
 */
const scope = effectScope()

/** A page on a desktop that offers Jimeng. The backend gives every node one job. */
function openPage() {
  const listeners = new Set<(event: PlanABridgeEvent) => void>()
  const executions: PlanAExternalJobRequest[] = []
  const outcomes: ReturnType<typeof deferred<never>>[] = []
  const desktop = {
    capabilities: { jimengLocal: true },
    executeExternalJob(request: PlanAExternalJobRequest) {
      const outcome = deferred<never>()
      executions.push(request)
      outcomes.push(outcome)
      return outcome.promise
    },
    cancelExternalJob: vi.fn(async () => ({ cancelled: true })),
    onExternalJobEvent(listener: (event: PlanABridgeEvent) => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  vi.stubGlobal('vqDesktopBridge', desktop)
  const jobs = scope.run(() => useLocalJobs(EPISODE, desktop as unknown as VqDesktopBridge))!

  // jobs.run() is not awaited, as it stays pending with the execution. The request arrives only
  // after the look at the earlier job and the claim, hence the wait.
  async function run() {
    const count = executions.length
    void jobs.run()
    await waitFor(() => expect(executions).toHaveLength(count + 1))
    return executions[count]!
  }
  function tell(
    state: Extract<PlanABridgeEvent, { type: 'external-job' }>['state'],
    result?: unknown,
    sanitizedDetail = diagnostic.sanitizedDetail,
  ) {
    // Taken at the moment of the call, so tell needs a job that is still running; otherwise the id
    // is empty.
    const jobId = jobs.running.value?.jobId ?? ''
    const told = { ...diagnostic, sanitizedDetail }
    for (const listener of listeners) listener({ type: 'external-job', jobId, state, diagnostic: told, result })
  }
  // After an end that was told, running no longer holds the job, so run() drops this rejection
  // without a second note.
  const fail = () => outcomes.at(-1)!.reject(new Error('no room left'))
  return { jobs, executions, run, tell, fail }
}

/**
 * Read anew at each call of readExternalJob, so a test can change it between two pages.
 */
let found: ExternalJobState | null = null

beforeEach(() => {
  found = null
  localStorage.clear()
  registerWebPlatformAdapter({
    claimExternalJob: async ({ nodeId }: ExternalJobNode) => ({
      ...{ jobId: `job of ${nodeId}`, operationId: nodeId },
      ...{ fencingToken: 't', leaseUntil: '' },
    }),
    readExternalJob: async () => found,
  })
})

afterEach(() => vi.unstubAllGlobals())

it('goes on with the job that a closing studio or a lost connection has left, and with no other', async () => {
  const first = openPage()
  // No tool was chosen, so the first one offered, image, is used. Its prompt must be filled, or
  // run() stops at the obstacle.
  first.jobs.setValue('prompt', '雨停了')
  const { operationId } = await first.run()
  // At its end the studio rejects, and tells nothing more.
  first.fail()
  // An untold end clears running but keeps the nodeId, which the next page reads from the storage.
  await waitFor(() => expect(first.jobs.running.value).toBeUndefined())

  const { jobs, run, tell, fail } = openPage()
  expect(await run()).toMatchObject({ operationId, inputPayload: { type: 'image', prompt: '雨停了' } })
  tell('failed')
  fail()
  expect(jobs.notes.value[0]).toMatchObject({ text: '任务失败', detail: 'no room left' })
  // The failure that was told has ended the job, and end() gave the form a new nodeId.
  const again = await run()
  expect(again.operationId).not.toBe(operationId)
  await jobs.cancel()
  expect(jobs.running.value).toBeUndefined()

  const outOfTouch = await run()
  expect(outOfTouch.operationId).not.toBe(again.operationId)
  // endsJob is false for an expired lease: running is cleared, the nodeId stays, and the next run
  // takes up the same operation.
  tell('lease_expired')
  expect((await run()).operationId).toBe(outOfTouch.operationId)
  // A detail that starts with OUTPUT_WAITS does not end the job either, although its state is
  // failed.
  tell('failed', undefined, OUTPUT_WAITS)
  fail()
  expect((await run()).operationId).toBe(outOfTouch.operationId)
})

it('finds the job that was started before the page was opened, running or done', async () => {
  // Open with 60 seconds of lease left, so it counts as running, and the next look is due one
  // second after the lease.
  found = { jobId: 'j1', state: 'open', leaseUntil: new Date(Date.now() + 60_000).toISOString() }
  const { jobs, tell } = openPage()
  await waitFor(() => expect(jobs.running.value?.jobId).toBe('j1'))
  // mediumOf reads the member result of the event's result, so the medium lies one level down.
  tell('committed', { state: 'committed', result: medium })
  expect([jobs.running.value, jobs.medium.value]).toEqual([undefined, medium])

  found = { ...found, state: 'committed', medium }
  const later = openPage()
  await waitFor(() => expect(later.jobs.medium.value).toEqual(medium))
  expect(later.jobs.running.value).toBeUndefined()

  // Whoever is faster than the look at it gets the same, and orders nothing anew.
  later.jobs.setValue('prompt', '雨停了')
  const hasty = openPage()
  // run() notes the nodeId and then waits for the look at the earlier job. That finds it committed
  // and changes the nodeId, so run() returns before it claims anything. The prompt was filled
  // above, so a blank field is not what stops it.
  void hasty.jobs.run()
  await waitFor(() => expect(hasty.jobs.medium.value).toEqual(medium))
  expect(hasty.executions).toEqual([])
})
