import { watch } from 'node:fs'
import { join } from 'node:path'
import { deferred, delay } from '@shared/async/waits'
import { errorMessage } from '@shared/values'
import type { Studio } from '../harness/studio'
import { isExtracted } from './ai-steps'
import type { Desk } from './desk'
import { faultsInPage, readFacts, unsoundness } from './inspection'
import { createLedger } from './ledger'
import { createRandom, type Random } from './random'
import { STEPS } from './steps'

export interface RoundReport {
  /** The steps in their order, and then the kill. */
  story: string[]
  faults: string[]
  acknowledged: number
  /** Edits that were on their way at the kill. */
  open: number
}

const MOMENTS = ['at any time', 'in a write', 'in a write', 'at an acknowledgement'] as const

function nextStep(desk: Desk) {
  const possible = STEPS.filter((step) => step.isPossible?.(desk) ?? true)
  return desk.random.pick(possible.flatMap((step) => Array.from({ length: step.weight }, () => step)))
}

/** Chance alone would seldom hit the few milliseconds that matter, so most kills are aimed at them. */
async function untilMoment(moment: (typeof MOMENTS)[number], desk: Desk, random: Random, signal: AbortSignal) {
  if (moment === 'at any time') return delay(random.between(0, 2500), signal)
  const reached = deferred<void>()
  let toPass = random.between(0, 2)
  if (moment === 'at an acknowledgement') desk.ledger.onAcknowledged(() => reached.resolve())
  else {
    let lastWrite = 0
    watch(join(desk.studio.userDataDir, 'data'), { signal }, (_, file) => {
      if (file !== 'workspace.db-wal') return
      // A transaction comes as a burst of writes, and counts once.
      if (performance.now() - lastWrite > 20 && toPass-- === 0) reached.resolve()
      lastWrite = performance.now()
    })
  }
  await reached.promise
}

/** Some steps, a kill in the midst of those that follow, a new start, and a look at what is left. */
export async function playRound(studio: Studio, name: string): Promise<RoundReport> {
  const desk: Desk = {
    studio,
    ledger: createLedger(readFacts(studio), isExtracted),
    random: createRandom(`${name}/steps`),
    lateAnswers: [],
  }
  const fate = createRandom(`${name}/kill`)
  const [victim, moment, calmSteps] = [fate.pick(['host', 'browser']), fate.pick(MOMENTS), fate.between(0, 6)]
  const story: string[] = []
  const faults: string[] = []
  const killed = new AbortController()
  const knownErrors = studio.pageErrors.length

  // Few kills can follow an acknowledgement closely enough to expose one that came early, so each is checked at once.
  desk.ledger.onAcknowledged(() => {
    if (killed.signal.aborted) return
    faults.push(...desk.ledger.faultsIn(readFacts(studio)).map((fault) => `acknowledged too early: ${fault}`))
  })

  async function work(steps: number): Promise<void> {
    try {
      for (let done = 0; done < steps && !killed.signal.aborted && faults.length === 0; done++) {
        const step = nextStep(desk)
        story.push(step.name)
        await step.run(desk)
      }
    } catch (error) {
      if (!killed.signal.aborted) faults.push(`"${story.at(-1)}" failed: ${errorMessage(error)}`)
    }
  }

  await studio.page.setViewportSize({ width: 1440, height: 900 })
  await work(calmSteps)
  const working = work(Number.POSITIVE_INFINITY)
  await Promise.race([working, untilMoment(moment, desk, fate, killed.signal).catch(() => {})])
  if (victim === 'browser') studio.killBrowser()
  const ended = victim === 'host' ? studio.killHost() : studio.ended()
  killed.abort()
  for (const { release } of desk.lateAnswers) release()
  faults.push(...studio.pageErrors.slice(knownErrors).map((error) => `error in the page: ${error}`))
  story.push(`kill the ${victim}`, `kill ${moment}`)

  try {
    await Promise.all([working, ended])
    await studio.start()
    const found = readFacts(studio)
    faults.push(...unsoundness(studio), ...desk.ledger.faultsIn(found), ...(await faultsInPage(studio, found)))
    // The look has brought all works, and an author has seldom opened more than a few.
    await studio.reload()
  } catch (error) {
    faults.push(`the restart failed: ${errorMessage(error)}`)
  }
  return { story, faults, ...desk.ledger.counts() }
}
