// Which pictures go with the script split of an episode. They are kept as paths, so that adding, deleting or
// reordering an asset's pictures never makes a choice mean another picture.
import { accountResets } from '@renderer/store/account-resets'
import { MAX_SCRIPT_SPLIT_ASSET_IMAGES } from '@shared/storyboard/split-context'
import { shallowReactive } from 'vue'

/** By asset key (`character:<id>`, `scene:<id>`, `prop:<id>`, `temporary:<id>`), the chosen paths in order. */
type ChosenImages = Readonly<Record<string, readonly string[]>>

const chosenByEpisode = shallowReactive(new Map<string, ChosenImages>())
accountResets.add(() => chosenByEpisode.clear())
const episodeKey = (projectId: string, chapterId: string) => `${projectId}:${chapterId}`

export const chosenImagesOf = (projectId: string, chapterId: string): ChosenImages =>
  chosenByEpisode.get(episodeKey(projectId, chapterId)) ?? {}

export function setChosenImages(projectId: string, chapterId: string, chosen: ChosenImages): void {
  const kept = Object.entries(chosen).flatMap(([key, paths]) => {
    const own = [...new Set(paths)].slice(0, MAX_SCRIPT_SPLIT_ASSET_IMAGES)
    return key.trim() && own.length > 0 ? [[key, own] as const] : []
  })
  const entry = episodeKey(projectId, chapterId)
  if (kept.length > 0) chosenByEpisode.set(entry, Object.fromEntries(kept))
  else chosenByEpisode.delete(entry)
}

/** The choice as asset keys and positions in the lists that the assets have now. */
export function chosenImagePositions(chosen: ChosenImages, imagesOf: (assetKey: string) => readonly string[]) {
  const indexes = Object.entries(chosen).flatMap(([key, paths]) => {
    const images = imagesOf(key)
    const own = paths.map((path) => images.indexOf(path)).filter((index) => index >= 0)
    return own.length > 0 ? [[key, own] as const] : []
  })
  return { assetKeys: indexes.map(([key]) => key), imageIndexes: Object.fromEntries(indexes) }
}
