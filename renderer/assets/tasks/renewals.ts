// What a batch was to draw anew and has not: all of it has pictures, so filling the gaps would never find it.
import { useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import { assetImagesOf } from '@shared/assets/kinds'
import { asText, recordList, trimmedList } from '@shared/values'
import type { AssetKit } from '../kit'
import type { EarlierImages } from './new-covers'

interface Renewal {
  /** One for each panel of a work. */
  id: string
  projectId: string
  /** With the pictures from before the batch. */
  ordered: { id: string; images: string[] }[]
}

/** From the start of the batch on, since the author may close the studio over it. */
const keptRenewals = createKeptList('plotvane:renewals', ({ id, projectId, ordered }): Renewal | undefined => {
  if (!useAppStore().projects.some((project) => project.id === projectId)) return undefined
  const entities = recordList(ordered).map((one) => ({ id: asText(one.id), images: trimmedList(one.images) }))
  return { id: asText(id), projectId: asText(projectId), ordered: entities }
})

const renewalId = ({ panel }: AssetKit, projectId: string) => `${projectId}:${panel}`

export function noteRenewal(kit: AssetKit, projectId: string, earlier: EarlierImages): void {
  const ordered = [...earlier].map(([id, images]) => ({ id, images: [...images] }))
  keptRenewals.keep({ id: renewalId(kit, projectId), projectId, ordered })
}

/** The ids of those that have got no picture since, also none that came late. */
export function findUndrawn(kit: AssetKit, projectId: string): string[] {
  const renewal = keptRenewals.list().find(({ id }) => id === renewalId(kit, projectId))
  return (renewal?.ordered ?? [])
    .filter(({ id, images }) => {
      const record = kit.recordOf(kit.ownerOf(id, projectId))
      return record && assetImagesOf(record).every((image) => images.includes(image))
    })
    .map(({ id }) => id)
}

export const forgetRenewal = (kit: AssetKit, projectId: string): void => keptRenewals.forget(renewalId(kit, projectId))
