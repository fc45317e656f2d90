import { delay } from '@shared/async/waits'
import type {
  LongTextAttemptRecord,
  LongTextEventRecord,
  LongTextJobSummary,
  LongTextPage,
  LongTextResultRef,
  LongTextSourceIndex,
} from '@shared/long-text-decomposition/records'
import { groupBy } from '@shared/values'
import { computed, onScopeDispose, type Ref, ref, watch } from 'vue'
import { listLongTextResults, listLongTextUnits, longTextCommand, readAllPages, readLongTextSource } from '../client'
import { accessOf } from '../jobs'
import type { Units } from '../units'
import { useLatest } from './use-latest'

const REFRESH_PAUSE_MS = 2000
const WHOLE_PAGE = 200

type TaskTab = 'units' | 'results' | 'events'

export type Pages<Item> = ReturnType<typeof usePages<Item>>

function usePages<Item>(read: (cursor: number) => Promise<LongTextPage<Item>>) {
  const page = useLatest<LongTextPage<Item>>()
  /** Of every page up to the one that is shown. */
  const cursors = ref([0])
  const load = () => page.load(() => read(cursors.value.at(-1) ?? 0))

  function turn(next: number[]): void {
    if (page.isLoading) return
    cursors.value = next
    void load()
  }

  return {
    page,
    load,
    number: computed(() => cursors.value.length),
    back: () => turn(cursors.value.slice(0, -1)),
    forward: () => turn([...cursors.value, page.value?.nextCursor ?? 0]),
  }
}

/** All that the panel lists of one job. It follows the job's summary, one read at a time and with pauses between. */
export function useTaskLists(job: Readonly<Ref<LongTextJobSummary>>) {
  const access = accessOf(job.value)
  const activeTab = ref<TaskTab>('units')
  const tables = useLatest<{ source: LongTextSourceIndex; units: Units; attempts: LongTextAttemptRecord[] }>()
  let isOpen = true
  let isWanted = false
  let isFollowing = false

  const results = usePages<LongTextResultRef>((cursor) => listLongTextResults(access, cursor, 30))
  const events = usePages<LongTextEventRecord>(async (afterSequence) => {
    const page = await longTextCommand({ operation: 'events', ...access, afterSequence, limit: 100 })
    return { ...page, nextCursor: page.nextCursor ?? page.items.at(-1)?.sequence }
  })
  const loadPage = () => ({ units: undefined, results, events })[activeTab.value]?.load()

  async function readTables() {
    const source = tables.value?.source ?? (await readLongTextSource(access))
    const units = await readAllPages(
      (cursor) => listLongTextUnits(access, cursor, WHOLE_PAGE),
      () => isOpen,
    )
    const attempts = await readAllPages(
      (cursor) => longTextCommand({ operation: 'attempts', ...access, cursor, limit: WHOLE_PAGE }),
      () => isOpen,
    )
    return { source, attempts, units: new Map(units.map((unit) => [unit.id, unit])) }
  }

  async function refresh(): Promise<void> {
    isWanted = true
    if (isFollowing) return
    isFollowing = true
    while (isWanted && isOpen) {
      isWanted = false
      await Promise.all([tables.load(readTables), loadPage()])
      await delay(REFRESH_PAUSE_MS)
    }
    isFollowing = false
  }

  // After a failed read, each poll of the job is a reason to try again.
  const version = () => (tables.error ? job.value : `${job.value.revision}:${job.value.lastSequence}`)
  watch(version, refresh, { immediate: true })
  watch(activeTab, loadPage)
  onScopeDispose(() => (isOpen = false))

  return {
    activeTab,
    results,
    events,
    sourceIndex: computed(() => tables.value?.source),
    units: computed((): Units => tables.value?.units ?? new Map()),
    attempts: computed(() => groupBy(tables.value?.attempts ?? [], ({ unitId }) => unitId)),
    error: computed(() => tables.error),
  }
}
