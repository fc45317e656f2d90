// The process that works on the author's own Jimeng account.
import { errorMessage } from '@shared/values'
import type { SessionCheck, SidecarRequest } from '../protocol'
import { getCredit, getTokenLiveStatusResult } from './account'
import { closeBrowserRoute } from './browser-route'
import { requestUpstreamVideoCancellation } from './cancellation'
import { downloadJimengVideoOutput, downloadOutput } from './download'
import { listenToHost, log, safeText, sendToHost } from './host'
import { registerIdempotency } from './idempotency'
import { generateImagesWithRetry } from './images'
import { listJimengModels } from './model-tables'
import { pollVideoResult } from './polling'
import { createTaskRunners } from './runners'
import { createSidecarTasks } from './tasks'
import { generateVideoWithRetry } from './videos'

// Every request brings the SessionID. Here the browser and ffprobe would inherit it.
delete process.env.JIMENG_LOCAL_SESSION_ID

/**
 * The runners get the service calls and the host channel handed in, so a change of the way to the
 * service is made here. The same cancelUpstream goes to the tasks below, so both cancel through
 * one function.
 */
const runners = createTaskRunners({
  generateImages: generateImagesWithRetry,
  generateVideo: generateVideoWithRetry,
  pollVideo: pollVideoResult,
  downloadImage: downloadOutput,
  downloadVideo: downloadJimengVideoOutput,
  cancelUpstream: requestUpstreamVideoCancellation,
  send: sendToHost,
  log,
  safeText,
})
/**
 * The runners are spread first, so a field written after them wins over a runner of the same name.
 */
const tasks = createSidecarTasks({
  ...runners,
  registerIdempotency,
  cancelUpstream: requestUpstreamVideoCancellation,
  send: sendToHost,
})

/**
 * A session that is not valid is a result with a code, not a thrown error. A missing message
 * leaves the error empty, since safeText runs only on a message that is there.
 */
async function checkSession(sessionId: string): Promise<SessionCheck> {
  const { valid, retryable, code, message } = await getTokenLiveStatusResult(sessionId)
  const error = message && safeText(message, sessionId)
  if (!valid) return { valid, retryable, errorCode: code, error }
  // The session is valid, whether or not the service says what is left on it.
  const credit = await getCredit(sessionId).catch(() => undefined)
  // When the credit lookup fails, credits is undefined and the answer still says valid.
  return { valid, retryable, credits: credit?.totalCredit }
}

/**
 * Being async, it turns even a synchronous throw into a rejection, which answer then reports.
 */
async function resultOf(request: SidecarRequest) {
  if (request.type === 'validate-session') return checkSession(request.sessionId)
  if (request.type === 'list-models') return { models: listJimengModels() }
  return tasks.take(request)
}

/**
 * A failure to close the browser is swallowed so that the process still exits. The exit does not
 * wait for running tasks.
 */
async function shutDown(): Promise<void> {
  await closeBrowserRoute().catch(() => {})
  process.exit(0)
}

/**
 * The requestId goes back with the result or the error, so the host can match them when several
 * requests overlap.
 */
function answer(message: { requestId: string } & SidecarRequest): void {
  const { requestId, sessionId } = message
  resultOf(message).then(
    (result) => sendToHost({ requestId, success: true, ...result }),
    (error) => sendToHost({ requestId, success: false, error: safeText(errorMessage(error), sessionId) }),
  )
}

// Shutdown and cancel-task get no reply from here.
listenToHost((message) => {
  if (message.type === 'shutdown') void shutDown()
  else if (message.type === 'cancel-task') tasks.cancel(message.submitId)
  else answer(message)
})
