// The way from an asset that an episode lacks to the panel where it can be extracted, and back.
import { type AppStore, useAppStore } from '@renderer/store'
import { assetAutoScope } from '@renderer/store/assets/auto-import'
import { isWorkbenchPanel, type WorkbenchPanel } from '@renderer/store/places'
import { ASSET_KINDS } from '@shared/assets/kinds'
import type { AssetKind } from '@shared/episodes/types'
import { MAX_TARGET_NAME_LENGTH } from '@shared/long-text-decomposition/targeted-asset'
import { effectScope, nextTick, shallowRef, watch } from 'vue'

const EXPIRY_MS = 30_000

interface EpisodeAssetGap {
  projectId: string
  /** The episode. */
  chapterId: string
  kind: AssetKind
  name: string
}

export interface EpisodeAssetGapRequest extends EpisodeAssetGap {
  panel: WorkbenchPanel
  /** Called by the panel that takes the request, which then no longer expires. */
  accept(): void
  returnToSource(): void
}

/** The only one at a time. */
const episodeGap = shallowRef<EpisodeAssetGapRequest>()
let clearCurrent: (() => void) | undefined

const isAtEpisode = (store: AppStore, { projectId, chapterId }: EpisodeAssetGap) =>
  store.selectedProjectId === projectId &&
  store.currentProject?.id === projectId &&
  store.selectedChapterId === chapterId &&
  store.chapters.some(({ id }) => id === chapterId)

/** Shows the workbench panel of the asset's kind with the request. False when it was refused and nothing changed. */
export function openEpisodeAssetGap(gap: EpisodeAssetGap): boolean {
  const store = useAppStore()
  const name = gap.name.trim()
  const panel = ASSET_KINDS[gap.kind].folder
  const source = { view: store.currentView, panel: store.activePanel }
  if (!gap.projectId || !gap.chapterId || !name || name.length > MAX_TARGET_NAME_LENGTH) return false
  if (!isAtEpisode(store, gap) || (source.view !== 'chapter-studio' && source.view !== 'workbench')) return false

  clearCurrent?.()
  const scope = assetAutoScope.value
  const isValid = () =>
    isAtEpisode(store, gap) &&
    assetAutoScope.value === scope &&
    store.currentView === 'workbench' &&
    store.activePanel === panel
  store.setPanel(panel)
  if (!isValid()) return false

  const watching = effectScope(true)
  const expiry = setTimeout(clear, EXPIRY_MS)
  function clear(): void {
    watching.stop()
    clearTimeout(expiry)
    clearCurrent = undefined
    episodeGap.value = undefined
  }
  function returnToSource(): void {
    if (episodeGap.value !== request || !isValid()) return
    clear()
    if (source.view === 'chapter-studio') store.openChapterStudio(gap.chapterId)
    else if (isWorkbenchPanel(source.panel)) store.setPanel(source.panel)
  }
  const request = { ...gap, name, panel, accept: () => clearTimeout(expiry), returnToSource }
  watching.run(() => watch(isValid, clear, { flush: 'sync' }))
  clearCurrent = clear
  episodeGap.value = request
  return true
}

/** Takes the requests for one panel, once the panel is on screen. */
export function useEpisodeAssetGap(panel: () => WorkbenchPanel) {
  const active = shallowRef<EpisodeAssetGapRequest>()

  watch(
    episodeGap,
    async (request) => {
      active.value = undefined
      await nextTick()
      if (!request || request !== episodeGap.value || request.panel !== panel()) return
      request.accept()
      active.value = request
    },
    { immediate: true, flush: 'sync' },
  )

  return { active, close: () => active.value && clearCurrent?.() }
}
