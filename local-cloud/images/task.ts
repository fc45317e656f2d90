import type { CloudImageOutput } from '@shared/ai/image-generation'
import type { ImageOrder } from './order'

export interface ImageTaskError {
  message: string
  httpStatus: number
  /** The model took nothing on, so the order can be sent again without a second charge. No status says so much. */
  isUntaken?: boolean
}

export type ImageTask = ImageOrder['target'] & {
  id: string
  accountId: string
  idempotencyKey: string
  status: 'processing' | 'completed' | 'failed'
  createdAt: string
  finishedAt?: string
  /** Grows in the order in which tasks complete; the cursor of the listings. */
  sequence?: number
  result?: { outputs: CloudImageOutput[]; revisedPrompt?: string; providerTrace: object }
  error?: ImageTaskError
}

/** As the studio sees it. */
export const describeImageTask = ({ accountId, idempotencyKey, sequence, ...task }: ImageTask) => ({
  ...task,
  kind: 'image',
  type: 'desktop_tansy_image',
})
