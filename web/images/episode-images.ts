/*
 * Reads and changes an episode's cloud pictures through the workspace endpoint. Both members send
 * through ask, which throws on failure and gives back bare data, so their callers must catch and
 * get no envelope.
 */
import { WORKSPACE_MUTATION_SCHEMA_VERSION } from '@shared/mutations/types'
import { asList, asRecord, nowIso } from '@shared/values'
import type { WebContext } from '../core/context'
import { WORKSPACE } from '../loading'
import type { WebMembers } from '../members'
import type { WebResult } from '../transport/http-error'

/** The pictures of the team's library that an episode refers to. */
export function createEpisodeImageMembers({ request, queryString, dataOf, captureFence, assertFence }: WebContext) {
  /** Throws what the store is to tell the author. */
  async function ask(send: (fence: ReturnType<typeof captureFence>) => Promise<WebResult>): Promise<unknown> {
    const fence = captureFence()
    const answer = await send(fence)
    // Comes before the look at the outcome, so an answer that is late for its account throws here,
    // whether it succeeded or failed.
    assertFence(fence)
    if (!answer.ok) throw answer.error
    return dataOf(answer.data)
  }

  return {
    getEpisodeCloudImages(projectId, chapterId) {
      const query = queryString({ action: 'episodeCloudImages', projectId, chapterId })
      return ask((fence) => request(`${WORKSPACE}?${query}`, 'GET', undefined, projectId, fence))
    },

    async changeEpisodeCloudImage(projectId, chapterId, cloudImageChange) {
      // Each call makes a new mutationId, by which the receipt below is matched to this very
      // change.
      const mutation = {
        schemaVersion: WORKSPACE_MUTATION_SCHEMA_VERSION,
        mutationId: crypto.randomUUID(),
        projectId,
        entityType: 'chapter_asset_association',
        entityId: chapterId,
        op: 'upsert',
        createdAt: nowIso(),
        payload: { chapterId, cloudImageChange },
      }
      const body = { action: 'mutateWorkspaceBatch', mutations: [mutation] }
      const answer = await ask((fence) => request(WORKSPACE, 'POST', body, projectId, fence))
      const receipt = asRecord(asRecord(answer).receipt)
      // A successful answer is not enough: the change counts as made only when the receipt lists
      // its id.
      if (!asList(receipt.acknowledgedMutationIds).includes(mutation.mutationId))
        throw new Error('服务端未确认本集云图修改')
      return receipt
    },
  } satisfies WebMembers
}
