import { NotAcceptedError } from '@main/ai/model/relay/patient-fetch'
import { createGate, type Gate } from '@shared/async/gate'
import type { LongTextClaim } from '@shared/long-text-decomposition/records'
import { errorMessage } from '@shared/values'
import { FinalDispatchError } from '../../agent/request'
import { type Attempt, UnrecordedError } from '../attempt'

/** Takes a slot of whichever gate has one first, and answers the function that gives it back. */
async function acquireEither(gates: Gate[], signal: AbortSignal): Promise<() => void> {
  const decided = new AbortController()
  const waits = gates.map((gate) => gate.acquire(AbortSignal.any([signal, decided.signal])))
  const taken = await Promise.race(waits)
  decided.abort()
  const giveBack = (release: () => void) => release !== taken && release()
  for (const wait of waits) wait.then(giveBack, () => {})
  return taken
}

export async function runCoordinator(attempt: Attempt, runChild: (claim: LongTextClaim) => Promise<void>) {
  const { context, access, fence, signal, unit } = attempt
  const { store } = context
  // The coordinator sends nothing while its children run, so one of them can use its slot.
  const ownSlot = createGate(1)
  /** No further child can come to anything. */
  let obstacle: NotAcceptedError | UnrecordedError | undefined

  async function claimAndRun(childId: string): Promise<void> {
    if (context.isCutOff()) obstacle ??= new NotAcceptedError('线路连续中断多个请求')
    if (obstacle) throw new FinalDispatchError(obstacle.message)
    const claim = await store('claimDispatchedUnit', { ...fence, childId }).catch((error) => {
      throw new FinalDispatchError(errorMessage(error))
    })
    if (!claim) return
    await runChild(claim).catch((error) => {
      obstacle ??= new UnrecordedError(errorMessage(error))
      throw new FinalDispatchError(obstacle.message)
    })
    const child = await store('getUnit', { ...access, unitId: childId })
    if (child.status === 'done' && child.resultId) return
    const message = child.error || '子任务缺少持久化回执'
    if (child.status === 'interrupted') obstacle ??= new NotAcceptedError(message)
    throw child.status === 'pending' && !obstacle ? new Error(message) : new FinalDispatchError(message)
  }

  async function run(childId: string): Promise<void> {
    const release = await acquireEither([ownSlot, context.slots], signal)
    await claimAndRun(childId).finally(release)
  }

  const prompt = { system: '', user: `请执行「${unit.title}」：一次派发全部单元，再按回执核对。` }
  const completed = await attempt
    .coordinate(prompt, { assignments: unit.input?.assignments ?? [], run })
    .catch((error) => {
      // What stopped a child without costing it an attempt costs its coordinator none either.
      throw obstacle ?? error
    })
  await attempt.save({ type: 'coordinator', completed })
}
