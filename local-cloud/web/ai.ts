import type { RequestMember } from '@shared/channels'
import { asText } from '@shared/values'
import { createAiStreams } from './ai-streams'
import { handledTaskOf, runSpiral, runTask } from './ai-tasks'
import { whileAwaited } from './awaited-task'
import { relayQuery, type WebBackend, type WebFamily, type WebHandler, webRoute } from './backend'
import { PICTURE_TASKS } from './media'
import { askModel } from './prepared-prompt'

const BAD_GATEWAY = 502
const SPIRAL = 'spiral-bootstrap'

const generate: WebHandler = (request) => {
  const { fields } = request
  const name = asText(fields.task)
  if (name === SPIRAL) return runSpiral(request)
  if (Object.hasOwn(PICTURE_TASKS, name)) return PICTURE_TASKS[name]!(request)
  const task = handledTaskOf(fields)
  return (task ? runTask(task) : askModel)(request)
}

/** The payload's fields, without the name that the page's action has. */
const relayFields =
  (member: RequestMember): WebHandler =>
  ({ relay, fields: { action: _, ...payload } }) =>
    relay(member, payload)

const humanize: WebHandler = async (request) => {
  const { fields, call, answer } = request
  const { answer: reply } = await whileAwaited(request, (clientTaskId) =>
    call('humanizeTextCloud', { ...fields, text: asText(fields.text), clientTaskId }),
  )
  if (reply.success) return answer.json(reply)
  await answer.json(reply, reply.status || BAD_GATEWAY)
}

export function aiFamily(backend: WebBackend): WebFamily {
  const streams = createAiStreams(backend)

  /** Whatever it was, it does not run any more: the page may have left it a moment ago, which has stopped it too. */
  const cancel: WebHandler = async (request) => {
    const { fields, call, answer } = request
    const { clientTaskId, streamId, task } = fields
    if (task === SPIRAL) await call('cancelSpiralBootstrap', undefined)
    else if (streamId) await streams.stop(request)
    else await call('cancelAiTask', asText(clientTaskId))
    await answer.json({ success: true, result: {} })
  }

  return {
    routes: [
      webRoute('POST', '/ai/generate', generate),
      webRoute('POST', '/ai/stream', streams.open),
      webRoute('POST', '/ai/cancel', cancel),
      webRoute('POST', '/api/desktop/humanize', humanize),
      webRoute('GET', '/story-state', ({ relay, request: { query } }) =>
        relay('readStoryState', query.get('projectId')),
      ),
      webRoute('GET', '/storyboard-emotions', relayQuery('listStoryboardEmotionProfiles')),
    ],
    actions: {
      '/story-state': { backfill: relayFields('backfillProjectState') },
      '/storyboard-emotions': {
        list: relayFields('listStoryboardEmotionProfiles'),
        save: relayFields('saveStoryboardEmotionProfiles'),
        invalidate: relayFields('invalidateStoryboardEmotionProfiles'),
        retry: relayFields('retryStoryboardEmotionProfiles'),
      },
    },
  }
}
