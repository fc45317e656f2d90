// What the requests to all of the author's models have in common, whether these write, draw, speak or film.
import { discardBody, readComplaint, readRetryAfterMs } from '@main/cloud/answers'
import { isUntakenStatus } from '@shared/ai/line-faults'
import { delay } from '@shared/async/waits'
import { sanitizeLog, withoutSecret } from '@shared/logging/redact'
import { asRecord, errorCode, errorMessage } from '@shared/values'
import { Refusal } from './http'
import { explainComplaint, explainConnectionFailure, type ServiceKind } from './writing/complaints'
import { type UpstreamOptions, WRITING_SETTINGS } from './writing/upstream-options'

const MAX_WAITS = 3
const FIRST_WAIT_MS = 2000
const LONGEST_WAIT_MS = 30_000

/** Asks again later while the server is over its rate limit or still loading the model: that has cost nothing. */
export async function askUntilTaken(ask: () => Promise<Response>, signal: AbortSignal): Promise<Response> {
  for (let waits = 0; ; waits++) {
    const response = await ask()
    const waitMs = readRetryAfterMs(response) ?? FIRST_WAIT_MS * 2 ** waits
    if (!isUntakenStatus(response.status) || waits === MAX_WAITS || waitMs > LONGEST_WAIT_MS) return response
    await discardBody(response)
    await delay(waitMs, signal)
  }
}

interface Refused {
  /** What it says, where that was read already. */
  said?: string
  lacksTools?: boolean
}

/** Words the failures of a model so that the author can help, and keeps its key out of them. */
export function createFailureWords({ url, key, settings = WRITING_SETTINGS }: UpstreamOptions, kind: ServiceKind) {
  const withoutKey = (text: string) => sanitizeLog(withoutSecret(text, key))

  return {
    /** For an answer that refuses the request. */
    async refusalOf(response: Response, endpoint: string, refused: Refused = {}): Promise<Refusal> {
      const said = refused.said ?? (await readComplaint(response))
      const complaint = {
        ...refused,
        status: response.status,
        said,
        endpoint,
        retryAfterMs: readRetryAfterMs(response),
      }
      const { status, message } = explainComplaint(complaint, settings, kind)
      const retryAfter = response.headers.get('retry-after')
      return new Refusal(status, withoutKey(message), undefined, retryAfter ? { 'retry-after': retryAfter } : undefined)
    },
    /** For a request that got no answer, or one that broke off or reports an error. */
    toRefusal(error: unknown): Refusal {
      if (error instanceof Refusal) return error
      const cause = asRecord(asRecord(error).cause)
      const failure = explainConnectionFailure(errorCode(cause), url, settings, kind)
      if (failure) return new Refusal(failure.status, failure.message)
      const said = errorMessage(cause) || errorMessage(error)
      const { status, message } = explainComplaint({ status: 200, said, endpoint: url }, settings, kind)
      return new Refusal(status, withoutKey(message))
    },
  }
}
