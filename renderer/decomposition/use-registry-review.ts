// The author's edits of the name list. Nothing is sent before the list is confirmed.
import {
  INCOMPATIBLE_MERGE,
  mergeRegistryEntries,
  namesOf,
  registryEntriesCanMerge,
  splitRegistryEntry,
  withNameIndex,
} from '@shared/decomposition/registry-edits'
import type { AssetRegistry, AssetRegistryEntry, AssetTopic } from '@shared/decomposition/types'
import { ASSET_TOPICS, byTopic } from '@shared/decomposition/units'
import { computed, type Ref, reactive, ref, shallowRef } from 'vue'

interface RegistryRow {
  topic: AssetTopic
  entry: AssetRegistryEntry
}

export function useRegistryReview(registry: Ref<AssetRegistry>) {
  const selectedIds = reactive(new Set<string>())
  const query = ref('')
  const all = computed(() => ASSET_TOPICS.flatMap((topic) => registry.value[topic].map((entry) => ({ topic, entry }))))
  const selected = computed(() => all.value.filter(({ entry }) => selectedIds.has(entry.id)))

  const mergeRefusal = computed(() => {
    const rows = selected.value
    if (rows.length < 2) return '勾选同一对象的两个或更多条目，即可合并'
    if (new Set(rows.map(({ topic }) => topic)).size > 1) return '只能合并同一类别的条目'
    return registryEntriesCanMerge(rows.map(({ entry }) => entry)) ? '' : INCOMPATIBLE_MERGE
  })

  /** Two who were merged by mistake don't come apart by a split, which gives an entry for each mention of either. */
  const earlier = shallowRef<readonly AssetRegistry[]>([])

  function setLists(lists: Partial<Record<AssetTopic, AssetRegistryEntry[]>>): void {
    earlier.value = [...earlier.value, registry.value]
    registry.value = withNameIndex({ ...registry.value, ...lists })
  }

  function replace({ topic, entry }: RegistryRow, entries: AssetRegistryEntry[]): void {
    setLists({ [topic]: registry.value[topic].flatMap((held) => (held.id === entry.id ? entries : held)) })
  }

  return {
    query,
    selectedIds,
    mergeRefusal,
    rows: computed(() =>
      all.value.filter(({ entry }) => namesOf(entry).some((name) => name.includes(query.value.trim()))),
    ),
    select: (id: string, isSelected: boolean) => void (isSelected ? selectedIds.add(id) : selectedIds.delete(id)),
    change: (row: RegistryRow, fields: Pick<AssetRegistryEntry, 'tier' | 'ignored'>) =>
      replace(row, [{ ...row.entry, ...fields }]),
    deleted: computed(() => all.value.filter(({ entry }) => entry.wasDeleted && entry.ignored)),
    takeBackDeleted(): void {
      const takenBack = (entry: AssetRegistryEntry) => (entry.wasDeleted ? { ...entry, ignored: false } : entry)
      setLists(byTopic((topic) => registry.value[topic].map(takenBack)))
    },
    merge(): void {
      const topic = selected.value[0]?.topic
      if (!topic || mergeRefusal.value) return
      setLists({ [topic]: mergeRegistryEntries(registry.value[topic], [...selectedIds]) })
      selectedIds.clear()
    },
    split(row: RegistryRow): void {
      replace(
        row,
        splitRegistryEntry(row.topic, row.entry, (mention) => mention.aliases),
      )
      selectedIds.clear()
    },
    canUndo: computed(() => earlier.value.length > 0),
    undo(): void {
      registry.value = earlier.value.at(-1) ?? registry.value
      earlier.value = earlier.value.slice(0, -1)
      selectedIds.clear()
    },
  }
}
