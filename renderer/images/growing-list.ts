import { useNearView } from '@renderer/images/visibility'
import { computed, type Ref, ref, watch } from 'vue'

/**
 * The head of a long list, which grows whenever `end` comes near the view, and reaches at least to `wantedIndex`.
 * Key `end` by the length of the head: it is then observed anew after each step.
 */
export function useGrowingList<Item>(
  items: () => readonly Item[],
  end: Readonly<Ref<Element | null>>,
  wantedIndex = () => -1,
  step = 48,
) {
  const length = ref(step)
  watch(useNearView(end), (isNear) => isNear && (length.value += step))
  watch(wantedIndex, (index) => (length.value = Math.max(length.value, index + step / 2)), { immediate: true })
  return {
    head: computed(() => items().slice(0, length.value)),
    hasMore: computed(() => items().length > length.value),
  }
}
