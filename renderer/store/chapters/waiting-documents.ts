import { platformApi } from '@renderer/platform/api'
import type { WaitingDocument } from '@shared/cloud-sync/document-status'
import { shallowRef } from 'vue'
import type { StoreCore } from '../core'
import { followProjectSync } from '../project-sync'

/** Which split documents of the open project the cloud has not got yet. */
export function createWaitingDocuments({ state, resets }: StoreCore) {
  const waitingDocuments = shallowRef<ReadonlyMap<string, WaitingDocument['state']>>(new Map())
  let reading = 0

  async function refresh(projectId: string): Promise<void> {
    const own = ++reading
    const answer = projectId ? await platformApi.listWaitingDocuments({ projectId }).catch(() => undefined) : undefined
    if (own !== reading) return
    const waiting = answer?.success ? answer.result : []
    if (waiting.length === 0 && waitingDocuments.value.size === 0) return
    waitingDocuments.value = new Map(waiting.map(({ documentId, state }) => [documentId, state]))
  }

  resets.add(() => {
    reading++
    waitingDocuments.value = new Map()
  })
  followProjectSync({ state }, refresh)
  return { waitingDocuments }
}
