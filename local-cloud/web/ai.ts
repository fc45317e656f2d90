import { asText } from '@shared/values'
import type { WebBackend, WebFamily } from './backend'
import { PICTURE_TASKS } from './media'
import { askModel } from './prepared-prompt'

export function aiFamily(_backend: WebBackend): WebFamily {
  return {
    routes: [
      {
        method: 'POST',
        path: '/ai/generate',
        async handle(request) {
          const task = asText(request.fields.task)
          const draw = Object.hasOwn(PICTURE_TASKS, task) ? PICTURE_TASKS[task] : undefined
          await (draw ?? askModel)(request)
        },
      },
    ],
  }
}
