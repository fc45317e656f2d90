import type { PlatformApi } from '@shared/channels'
import { answerTo } from './core/actions'
import type { WebContext } from './core/context'
import { createReads } from './core/reads'
import { createFeishuMembers } from './feishu'
import { createMarketMembers } from './market'
import type { WebMembers } from './members'
import { createVideoAnalysisMembers } from './video-analysis'

export function createServiceMembers(
  context: WebContext,
  { flushWorkspaceMutations }: Pick<PlatformApi, 'flushWorkspaceMutations'>,
) {
  const { request, required, captureFence, isFenceValid, staleResult } = context
  const { read } = createReads(context)
  const needs = ['projectId']
  const readSync = (action: string, fields: object) => ({ path: '/workspace', fields: { action, ...fields } })
  const readBoard = (action: string, fields: object) => ({
    path: '/team-production',
    fields: { action, ...fields },
    needs,
  })

  return {
    ...createVideoAnalysisMembers(context),
    ...createFeishuMembers(context),
    ...createMarketMembers(context),

    getWorkspaceCloudProjectHistories: ({ projectId, cloudProjectId }) =>
      read(readSync('histories', { projectId, cloudProjectId })),
    getWorkspaceCloudConflicts: ({ projectId }) => read({ ...readSync('conflicts', { projectId }), needs }),
    getWorkspaceCloudSyncLogs: ({ projectId, limit }) => read({ ...readSync('syncLogs', { projectId, limit }), needs }),
    /** Only what the backend has can go to the team. */
    async pushWorkspaceCloudPatches({ projectId }) {
      if (!projectId) return required('projectId')
      const fence = captureFence()
      const flushed = await flushWorkspaceMutations()
      if (!flushed.success) return flushed
      if (!isFenceValid(fence)) return staleResult()
      const body = { action: 'pushPatches', projectId }
      return answerTo<'pushWorkspaceCloudPatches'>(
        context,
        await request('/api/vq-web/workspace', 'POST', body, projectId, fence),
      )
    },

    teamProductionBoard: ({ projectId }) => read(readBoard('board', { projectId })),
    teamProductionComments: ({ projectId, revisionId }) => read(readBoard('comments', { projectId, revisionId })),
    teamProductionMembers: ({ projectId }) => read(readBoard('members', { projectId })),
  } satisfies WebMembers
}
