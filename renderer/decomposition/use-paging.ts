import { computed, reactive, ref } from 'vue'

const PAGE_SIZE = 50

/** A long book has thousands of rows. When the list shrinks, its last page is shown. */
export function usePaging<Row>(rows: () => readonly Row[]) {
  const asked = ref(1)
  const count = computed(() => Math.max(1, Math.ceil(rows().length / PAGE_SIZE)))
  const page = computed({ get: () => Math.min(asked.value, count.value), set: (next) => (asked.value = next) })
  const shown = computed(() => rows().slice((page.value - 1) * PAGE_SIZE, page.value * PAGE_SIZE))
  return { shown, pages: reactive({ page, count }) }
}
