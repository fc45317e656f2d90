import { useAppStore } from '@renderer/store'
import { nameEpisodes } from '@renderer/storyboard/episode-batch'
import { OF_EQUAL_ORDER, OF_OTHER_SETTINGS } from '@renderer/storyboard/made'
import { findDirectorScripts } from '@renderer/storyboard/made-director-scripts'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { clamp, finiteNumber, groupBy } from '@shared/values'
import { computed, ref, shallowRef, watch } from 'vue'
import { type ConfigMode, isScreenplayWorkflow } from './skills'

export const MAX_CONCURRENCY = 5
const SUGGESTED_EPISODES = 5
const IS_DIRECTOR_SCRIPT = '已转成导演剧本'

/** The open episode, or a run of episodes from there. */
export function useEpisodeRange(mode: Readonly<{ value: ConfigMode }>) {
  const store = useAppStore()
  const chosenTarget = ref<'current' | 'batch'>('current')
  const canBatch = computed(() => !isScreenplayWorkflow(mode.value))
  const targetMode = computed({
    get: () => (canBatch.value ? chosenTarget.value : 'current'),
    set: (value) => (chosenTarget.value = value),
  })
  const concurrency = ref<number | null>(MAX_CONCURRENCY)

  const following = computed(() => {
    const chapters = chaptersOfBook(store.chapters, store.selectedChapterId)
    const open = chapters.findIndex(({ id }) => id === store.selectedChapterId)
    return open < 0 ? [] : chapters.slice(open)
  })
  const requestedTaskCount = ref<number | null>(clamp(following.value.length, 1, SUGGESTED_EPISODES))
  const requested = computed(() =>
    following.value.slice(0, targetMode.value === 'current' ? 1 : (requestedTaskCount.value ?? 1)),
  )

  const batch = computed(() => (targetMode.value === 'batch' ? requested.value : []))
  const bodies = shallowRef<ReadonlyMap<string, string>>(new Map())
  async function readBatch(): Promise<void> {
    const { value: episodes } = batch
    const found = new Map<string, string>()
    for (const chapter of episodes) {
      found.set(chapter.id, (await store.peekChapterBody(chapter)) ?? '')
      if (episodes !== batch.value) return
    }
    bodies.value = found
  }
  watch(batch, readBatch, { immediate: true })

  /** Why a batch need not make an episode again. */
  const reasons = shallowRef<ReadonlyMap<string, string>>(new Map())
  if (mode.value === 'director')
    void findDirectorScripts(store, store.selectedProjectId).then(
      (ids) => (reasons.value = new Map([...ids].map((id) => [id, IS_DIRECTOR_SCRIPT]))),
    )
  const reasonOf = ({ id }: { id: string }) => (targetMode.value === 'batch' && reasons.value.get(id)) || ''
  const made = computed(() =>
    [...groupBy(requested.value, reasonOf)].flatMap(([reason, alike]) => {
      const names = nameEpisodes(requested.value, new Set(alike.map(({ id }) => id)))
      return reason ? { reason, text: `跳过${reason}的 ${alike.length} 集：${names}` } : []
    }),
  )

  const chosenReasons = shallowRef<string[]>()
  const skipped = computed({
    get() {
      if (chosenReasons.value) return chosenReasons.value
      // Where nothing else is left to do, other settings are meant for those that have been made.
      const isAllMade = requested.value.every((each) => reasonOf(each) || !store.getChapterWordCount(each.id))
      return [IS_DIRECTOR_SCRIPT, OF_EQUAL_ORDER, ...(isAllMade ? [] : [OF_OTHER_SETTINGS])]
    },
    set: (chosen) => (chosenReasons.value = chosen),
  })
  const episodes = computed(() => requested.value.filter((each) => !skipped.value.includes(reasonOf(each))))

  return {
    ...{ canBatch, targetMode, requestedTaskCount, concurrency, following },
    ...{ requested, episodes, bodies, reasons, made, skipped },
    /** Blank episodes among them are skipped by the run. */
    targetIds: () =>
      episodes.value.some(({ id }) => store.getChapterWordCount(id)) ? episodes.value.map(({ id }) => id) : [],
    effectiveConcurrency: () => clamp(Math.floor(finiteNumber(concurrency.value) || 1), 1, MAX_CONCURRENCY),
  }
}
