import { asText } from '@shared/values'
import { Refusal } from '../http'
import type { WebBackend, WebFamily } from './backend'
import { PICTURE_TASKS } from './media'

export function aiFamily(_backend: WebBackend): WebFamily {
  return {
    routes: [
      {
        method: 'POST',
        path: '/ai/cancel',
        handle: ({ relay, fields }) => relay('cancelAiTask', asText(fields.clientTaskId)),
      },
      {
        method: 'POST',
        path: '/ai/generate',
        async handle(request) {
          const task = asText(request.fields.task)
          if (!Object.hasOwn(PICTURE_TASKS, task)) throw new Refusal(400, '网页版没有这个任务')
          await PICTURE_TASKS[task]?.(request)
        },
      },
    ],
  }
}
