import type { WorkspaceMutationReceipt } from '@shared/mutations/types'
import { asRecord, asText, finiteNumber, isRecord } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { WebContext } from './core/context'
import type { MembersOf } from './members'
import { createRealtimeMembers } from './realtime'

const WORKSPACE = '/api/vq-web/workspace'

const isCount = (value: unknown) => typeof value === 'number' && Number.isSafeInteger(value) && value >= 0

function isReceipt(value: unknown): value is WorkspaceMutationReceipt {
  if (!isRecord(value) || !isCount(value.durableSequence)) return false
  const { acknowledgedMutationIds: ids } = value
  return Array.isArray(ids) && ids.every((id) => typeof id === 'string')
}

/** A signed-out answer can also come with a good status. */
function isSignedOut(status: number, ...records: unknown[]): boolean {
  const says = ({ authenticated, code }: Record<string, unknown>) =>
    authenticated === false || code === 'UNAUTHORIZED' || code === 'UNAUTHENTICATED'
  return status === 401 || records.some((record) => says(asRecord(record)))
}

export function createWritingMembers(context: WebContext): MembersOf<'writing'> {
  const { request, dataOf, failed, failure, queryString } = context
  const batches = new Set<ReturnType<typeof sendBatch>>()

  async function sendBatch({ mutations }: Parameters<MembersOf<'writing'>['mutateWorkspaceBatch']>[0]) {
    const projectIds = new Set(mutations.map(({ projectId }) => projectId.trim()))
    const [projectId = ''] = projectIds.size === 1 ? projectIds : []
    const answer = await request(WORKSPACE, 'POST', { action: 'mutateWorkspaceBatch', mutations }, projectId)
    const data = asRecord(answer.data)
    const body = asRecord(dataOf(answer.data))
    const fallback = (body.fallbackToSnapshot ?? data.fallbackToSnapshot) === true && { fallbackToSnapshot: true }
    if (answer.ok && isReceipt(body.receipt)) return { success: true as const, receipt: body.receipt, ...fallback }
    if (!answer.ok) return { ...failure(answer), ...fallback }
    return { ...failed(asText(body.error ?? data.error, 'Invalid workspace mutation receipt')), ...fallback }
  }

  return {
    ...createRealtimeMembers(context),

    async loadWorkspace(part) {
      const query = queryString({ partial: part?.partial, projectId: part?.projectId })
      const answer = await request(query ? `${WORKSPACE}?${query}` : WORKSPACE)
      const body = asRecord(dataOf(answer.data))
      if (isSignedOut(answer.status, answer.data, body)) {
        // The store takes an empty record for a workspace without works.
        return { success: true, payload: {} as WorkspacePayload, bootstrapVersion: 2, cloudSyncGeneration: 0 }
      }
      if (!answer.ok) return { ...failure(answer), payload: null }
      return {
        success: true,
        payload: asRecord('payload' in body ? body.payload : body) as unknown as WorkspacePayload,
        bootstrapVersion: body.bootstrapVersion === 1 ? 1 : 2,
        cloudSyncGeneration: finiteNumber(body.cloudSyncGeneration) ?? 0,
        patchSerial: finiteNumber(body.patchSerial),
      }
    },

    async saveWorkspace(payload) {
      const answer = await request(WORKSPACE, 'POST', { action: 'saveWorkspace', payload }, null)
      if (!answer.ok) return failure(answer)
      const body = dataOf(answer.data)
      if (!isRecord(body) || body.success !== true) return failed('Invalid workspace save response')
      const { skipped, cloudSyncGeneration, teamPublished, warning } = body
      return {
        success: true,
        skipped: skipped === true,
        cloudSyncGeneration: finiteNumber(cloudSyncGeneration) ?? 0,
        ...(typeof teamPublished === 'boolean' && { teamPublished }),
        ...(typeof warning === 'string' && { warning }),
      }
    },

    mutateWorkspaceBatch(batch) {
      if (!batch.mutations.length)
        return Promise.resolve({ success: true, receipt: { durableSequence: 0, acknowledgedMutationIds: [] } })
      const sending = sendBatch(batch).finally(() => batches.delete(sending))
      batches.add(sending)
      return sending
    },
    async flushWorkspaceMutations() {
      const answers = await Promise.all(batches)
      return answers.find(({ success }) => !success) ?? { success: true }
    },
    // It runs at every edit; the works travel with their saves.
    publishWorkspaceSync: async () => ({ success: true }),
  }
}
