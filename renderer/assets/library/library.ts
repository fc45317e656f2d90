import { useAssetViewMode } from '@renderer/images/preferences'
import { useFocusTarget } from '@renderer/workbench/use-focus-target'
import type { AssetRecord } from '@shared/assets/kinds'
import { normalizeQuery } from '@shared/text/search'
import { computed, proxyRefs, ref, shallowRef, watch } from 'vue'
import type { AssetKit } from '../kit'
import { type DeletionRules, useRecordDeletion } from './record-deletion'

interface LibraryRules<Entity> extends DeletionRules {
  /** What the list shows before any search, in its order. */
  records(): readonly Entity[]
  searchTexts(record: Entity): (string | undefined)[]
}

export type AssetLibrary = ReturnType<typeof useAssetLibrary<AssetRecord>>

/** The list of a panel: search, view, selection and the deletion of records. */
export function useAssetLibrary<Entity extends AssetRecord>(kit: AssetKit, rules: LibraryRules<Entity>) {
  const query = ref('')
  const isSelecting = ref(false)
  const selectedIds = shallowRef<ReadonlySet<string>>(new Set())
  const focusedId = useFocusTarget(kit.panel)
  /** Shown with whatever the search finds, until the next one. */
  const pointedId = ref('')
  watch(focusedId, (id) => id && (pointedId.value = id))
  watch(query, () => (pointedId.value = ''))

  // Records are replaced, never changed, so a record's text holds as long as the record.
  const searchTexts = new WeakMap<Entity, string>()
  function searchTextOf(record: Entity): string {
    const text = searchTexts.get(record) ?? normalizeQuery(rules.searchTexts(record).join(' '))
    searchTexts.set(record, text)
    return text
  }

  const search = computed(() => normalizeQuery(query.value))
  const isFound = (record: Entity) => record.id === pointedId.value || searchTextOf(record).includes(search.value)
  const shown = computed(() => (search.value ? rules.records().filter(isFound) : rules.records()))
  const areAllShownSelected = computed(
    () => shown.value.length > 0 && shown.value.every(({ id }) => selectedIds.value.has(id)),
  )

  const countSelected = (records: readonly { id: string }[]) =>
    records.filter(({ id }) => selectedIds.value.has(id)).length
  const selectedCount = computed(() => countSelected(kit.records()))

  function select(ids: readonly string[], isSelected: boolean): void {
    const next = new Set(selectedIds.value)
    for (const id of ids) next[isSelected ? 'add' : 'delete'](id)
    selectedIds.value = next
  }

  function stopSelecting(): void {
    isSelecting.value = false
    selectedIds.value = new Set()
  }

  return proxyRefs({
    kit,
    query,
    isSearching: computed(() => search.value !== ''),
    viewMode: useAssetViewMode(kit.panel),
    shown,
    focusedId,
    isSelecting,
    selectedIds,
    selectedCount,
    hiddenSelectedCount: computed(() => selectedCount.value - countSelected(shown.value)),
    areAllShownSelected,
    startSelecting: () => void (isSelecting.value = true),
    stopSelecting,
    toggle: (id: string) => select([id], !selectedIds.value.has(id)),
    /** What the search hides stays as it is. */
    toggleShown: () =>
      select(
        shown.value.map(({ id }) => id),
        !areAllShownSelected.value,
      ),
    ...useRecordDeletion(kit, rules, stopSelecting),
  })
}
