import { saveCoverAsset } from '@renderer/images/cover-asset'
import { platformApi } from '@renderer/platform/api'

/** Lets the author choose a picture and stores it with the project's files. Answers its path; nothing when canceled. */
export async function pickProjectCover(projectId: string): Promise<string | undefined> {
  const picked = await platformApi.pickCoverImage()
  if (picked.canceled) return undefined
  if (!picked.success) throw new Error(picked.error)
  return saveCoverAsset({
    dataUrl: picked.dataUrl,
    projectId,
    kind: 'cover',
    fileName: `picked-cover-${Date.now()}.png`,
  })
}
