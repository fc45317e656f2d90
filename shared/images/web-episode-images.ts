import { asRecord } from '@shared/values'
import { normalizeCloudAssetRefs } from './associations'
import type { WebEpisodeCloudImages } from './types'

/** The whole row or nothing: saving a row that lost a reference here would remove it for the team. */
export function parseWebEpisodeCloudImages(
  value: unknown,
  projectId: string,
  chapterId: string,
): WebEpisodeCloudImages | null {
  const row = asRecord(value)
  const { associationRevision, webEnabled } = row
  if (row.projectId !== projectId || row.chapterId !== chapterId || typeof webEnabled !== 'boolean') return null
  if (typeof associationRevision !== 'number' || !Number.isSafeInteger(associationRevision)) return null
  if (associationRevision < 0 || !Array.isArray(row.cloudAssetRefs)) return null

  const cloudAssetRefs = normalizeCloudAssetRefs(row.cloudAssetRefs)
  if (cloudAssetRefs.length < row.cloudAssetRefs.length) return null
  return { projectId, chapterId, cloudAssetRefs, associationRevision, webEnabled }
}

/** Answers can overtake each other. Of two rows with the same revision the later answer holds. */
export function newerWebEpisodeCloudImages(
  held: WebEpisodeCloudImages | null,
  read: WebEpisodeCloudImages,
): WebEpisodeCloudImages {
  const isSameEpisode = held?.projectId === read.projectId && held.chapterId === read.chapterId
  return isSameEpisode && held.associationRevision > read.associationRevision ? held : read
}
