import type { ChapterCloudAssetRef } from '@shared/images/types'
import { matchesQuery, normalizeQuery } from '@shared/text/search'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref } from 'vue'
import { type EpisodeCloudLibraryRow, episodeCloudLibraryRows } from '../cloud-library'
import type { EpisodeAssets } from './use-episode-assets'

const MAX_EPISODE_CLOUD_IMAGES = 100

/** In a browser: which pictures of the team's library the episode takes as references. */
export function useCloudLibrary(assets: EpisodeAssets) {
  const { store, message } = assets
  const query = ref('')
  /** The medium whose choice is on its way. */
  const savingId = ref('')

  const library = computed(() => episodeCloudLibraryRows(store.currentCloudAssetLibrarySnapshot))
  const episode = computed(() => {
    const images = store.webEpisodeCloudImages
    const isOpen = images?.projectId === store.selectedProjectId && images.chapterId === store.selectedChapterId
    return isOpen ? images : undefined
  })
  const selected = computed(() => episode.value?.cloudAssetRefs ?? [])
  const selectedIds = computed(() => new Set(selected.value.map(({ cloudMediaId }) => cloudMediaId)))
  const isLocked = computed(
    () =>
      assets.isReadonly ||
      !episode.value?.webEnabled ||
      store.webEpisodeCloudImagesSaving ||
      !store.currentCloudAssetLibrarySnapshot?.cloudProjectId,
  )
  const rows = computed(() => {
    const wanted = normalizeQuery(query.value)
    return library.value
      .filter(({ name, kindLabel }) => matchesQuery(wanted, name, kindLabel))
      .map((row) => {
        const isSelected = selectedIds.value.has(row.id)
        const isFull = !isSelected && selected.value.length >= MAX_EPISODE_CLOUD_IMAGES
        return { row, isSelected, isDisabled: isLocked.value || isFull }
      })
  })
  /** Chosen earlier; the library no longer shows them. */
  const missing = computed(() => {
    const shown = new Set(library.value.map(({ id }) => id))
    return selected.value.filter(({ cloudMediaId }) => !shown.has(cloudMediaId))
  })

  async function saveCloudLibraryMedia(mediaId: string, reference: ChapterCloudAssetRef | null): Promise<void> {
    const { selectedProjectId, selectedChapterId, currentCloudAssetLibrarySnapshot } = store
    const cloudProjectId = currentCloudAssetLibrarySnapshot?.cloudProjectId
    if (isLocked.value || !cloudProjectId) return
    savingId.value = mediaId
    try {
      await store.setWebEpisodeCloudImage(selectedProjectId, selectedChapterId, { cloudProjectId, mediaId, reference })
    } catch (error) {
      message.error(errorMessage(error, '本集选图保存失败'))
    } finally {
      savingId.value = ''
    }
  }

  function referenceOf({ id, nodeId, entityId, kind, sha256, revision, name }: EpisodeCloudLibraryRow) {
    return {
      cloudProjectId: store.currentCloudAssetLibrarySnapshot?.cloudProjectId ?? '',
      cloudNodeId: nodeId,
      cloudMediaId: id,
      sha256,
      revision,
      graphEntityType: kind,
      graphEntityId: entityId,
      label: name,
    }
  }

  const remove = (mediaId: string) => saveCloudLibraryMedia(mediaId, null)
  const toggleCloudLibraryMedia = (row: EpisodeCloudLibraryRow) =>
    selectedIds.value.has(row.id) ? remove(row.id) : saveCloudLibraryMedia(row.id, referenceOf(row))

  return proxyRefs({ query, savingId, library, selected, rows, missing, isLocked, remove, toggleCloudLibraryMedia })
}
