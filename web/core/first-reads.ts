import { delay } from '@shared/async/waits'
import { SESSION_CHANGED } from '@shared/web-edition/session-changed'
import type { WebResult } from '../transport/http-error'

/** A backend or a connection that has just broken off is back by then. */
const PAUSES_MS = [500, 1500, 3000]

const isPassing = (answer: WebResult) =>
  !answer.ok && (answer.status === 0 || answer.status >= 500) && answer.error.code !== SESSION_CHANGED

/** For what a page reads once, when it opens, and cannot do without. */
export async function askPatiently(ask: () => Promise<WebResult>): Promise<WebResult> {
  for (const pause of PAUSES_MS) {
    const answer = await ask()
    if (!isPassing(answer)) return answer
    await delay(pause)
  }
  return ask()
}
