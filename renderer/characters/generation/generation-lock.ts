import type { ImageOwner } from '@renderer/store/images/image-lists'

// Not the panel's: a batch goes on when the panel is left, and still holds its characters when it is opened again.
const locked = new Set<string>()
const keyOf = ({ projectId, entityId }: ImageOwner) => `${projectId}:${entityId}`

/** One picture of a batch or a variant per character at a time. Throws `refusal` while another is being made. */
export async function withGenerationLock<Result>(
  owner: ImageOwner,
  refusal: Error,
  work: () => Promise<Result>,
): Promise<Result> {
  const key = keyOf(owner)
  if (locked.has(key)) throw refusal
  locked.add(key)
  try {
    return await work()
  } finally {
    locked.delete(key)
  }
}
