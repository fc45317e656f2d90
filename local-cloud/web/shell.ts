import type { WebFamily } from './backend'

export function shellFamily(): WebFamily {
  return {
    routes: [
      {
        method: 'POST',
        path: '/telemetry/renderer-error',
        handle: ({ relay, fields }) => relay('reportRendererError', fields),
      },
    ],
  }
}
