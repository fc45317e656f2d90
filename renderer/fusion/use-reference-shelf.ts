import { useAppStore } from '@renderer/store'
import { type FusionSourceAsset, resolveFusionSourceAssets } from '@shared/fusion/source-assets'
import { computed, ref } from 'vue'
import { useFusionBoard } from './use-fusion-board'

/** The reference works that have plot material, and which of them this board uses. */
export function useReferenceShelf() {
  const store = useAppStore()
  const studio = useFusionBoard()
  const activeId = ref(studio.board?.selectedReferenceWorkIds[0] ?? '')
  // Those that the board had when it was opened come first. Afterwards no row moves under the mouse.
  const chosenBefore = new Set(studio.board?.selectedReferenceWorkIds)
  const isChosenBefore = ({ work }: FusionSourceAsset) => Number(chosenBefore.has(work.id))
  const assets = computed(() =>
    resolveFusionSourceAssets(store.referenceWorks, store.knowledgeDocuments).sort(
      (a, b) => isChosenBefore(b) - isChosenBefore(a),
    ),
  )
  const selectedIds = computed(() => new Set(studio.board?.selectedReferenceWorkIds))

  function selectIds(change: (ids: string[]) => string[]): void {
    studio.updateState((board) => ({ ...board, selectedReferenceWorkIds: change(board.selectedReferenceWorkIds) }), {
      history: false,
    })
  }

  function selectAsset({ work }: FusionSourceAsset): void {
    activeId.value = work.id
    if (!selectedIds.value.has(work.id)) selectIds((ids) => [...new Set([...ids, work.id])])
  }

  function deselectAsset({ work }: FusionSourceAsset): void {
    if (activeId.value === work.id) activeId.value = ''
    selectIds((ids) => ids.filter((id) => id !== work.id))
  }

  return {
    assets,
    selectedIds,
    active: computed(() => assets.value.find(({ work }) => work.id === activeId.value)),
    usable: () => assets.value.filter(({ work, ten }) => selectedIds.value.has(work.id) && ten.length > 0),
    selectAsset,
    deselectAsset,
  }
}
