import { relayAs, type WebBackend, type WebFamily, type WebHandler } from './backend'
import { realtimeRoute } from './realtime'

const loadWorkspace: WebHandler = ({ relay, request: { query } }) =>
  relay('loadWorkspace', { partial: query.get('partial') === 'true', projectId: query.get('projectId') ?? undefined })

export function writingFamily(backend: WebBackend): WebFamily {
  return {
    routes: [{ method: 'GET', path: '/workspace', handle: loadWorkspace }, realtimeRoute(backend)],
    actions: {
      '/workspace': {
        saveWorkspace: relayAs('saveWorkspace'),
        mutateWorkspaceBatch: relayAs('mutateWorkspaceBatch'),
      },
    },
  }
}
