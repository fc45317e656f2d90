import type { CloudImageOutput } from '@shared/ai/image-generation'
import type { ImageOrder } from './order'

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
  error?: { message: string; httpStatus: number }
}

/** As the studio sees it. */
export const describeImageTask = ({ accountId, idempotencyKey, sequence, ...task }: ImageTask) => ({
  ...task,
  kind: 'image',
  type: 'desktop_tansy_image',
})
