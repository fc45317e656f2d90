import { fromActionBody } from '@shared/web-edition/action-body'
import type { WebFamily, WebHandler } from './backend'

const saveWorkspace: WebHandler = ({ relay, request }) => relay('saveWorkspace', fromActionBody(request.body))
const mutateWorkspaceBatch: WebHandler = ({ relay, request }) =>
  relay('mutateWorkspaceBatch', fromActionBody(request.body))

export function writingFamily(): WebFamily {
  return {
    routes: [{ method: 'GET', path: '/workspace', handle: ({ relay }) => relay('loadWorkspace', undefined) }],
    actions: { '/workspace': { saveWorkspace, mutateWorkspaceBatch } },
  }
}
