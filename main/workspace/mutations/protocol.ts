import type { WorkspaceMutation, WorkspaceMutationReceipt } from '@shared/mutations/types'

export interface BatchRequest {
  id: string
  mutations: WorkspaceMutation[]
}

export type BatchAnswer =
  | { type?: undefined; id: string; success: true; receipt: WorkspaceMutationReceipt }
  | { type?: undefined; id: string; success: false; error: string; code: string }

export type WorkerMessage = { type: 'ready' } | { type: 'startup-error'; error: string } | BatchAnswer
