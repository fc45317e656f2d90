import { performanceCountBucket } from '@shared/diagnostics/performance'
import type { WorkspaceMutation } from '@shared/mutations/types'
import { asText } from '@shared/values'
import { recordRendererPerformance } from './performance'

/** Starts the clock for one round of chapter saves; the function that it answers stops it. */
export function measureMutationFlush(mutations: readonly WorkspaceMutation[]): (status: 'ok' | 'error') => void {
  const startedAt = performance.now()
  return (status) => {
    if (mutations.length === 0) return
    const texts = mutations.flatMap(({ payload }) => Object.values(payload).map((value) => asText(value)))
    recordRendererPerformance('workspace.mutation.flush', performance.now() - startedAt, {
      payloadBytes: texts.reduce((bytes, text) => bytes + text.length * 2, 0),
      entityCountBucket: performanceCountBucket(mutations.length),
      status,
    })
  }
}
