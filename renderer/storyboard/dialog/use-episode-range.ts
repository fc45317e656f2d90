import { useAppStore } from '@renderer/store'
import { nameEpisodes } from '@renderer/storyboard/episode-batch'
import { findDirectorScripts } from '@renderer/storyboard/made-director-scripts'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { clamp, finiteNumber } from '@shared/values'
import { computed, ref, shallowRef } from 'vue'
import { type ConfigMode, isScreenplayWorkflow } from './skills'

export const MAX_CONCURRENCY = 5
const SUGGESTED_EPISODES = 5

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

  /** Of a batch of director scripts, those that an earlier one has made. */
  const directorScripts = shallowRef<ReadonlySet<string>>(new Set())
  if (mode.value === 'director')
    void findDirectorScripts(store, store.selectedProjectId).then((ids) => (directorScripts.value = ids))
  const skipsMade = ref(true)
  const made = computed(() => {
    const isMade = ({ id }: { id: string }) => targetMode.value === 'batch' && directorScripts.value.has(id)
    return requested.value.filter(isMade)
  })
  const madeNames = computed(() => nameEpisodes(requested.value, new Set(made.value.map(({ id }) => id))))
  const episodes = computed(() =>
    skipsMade.value ? requested.value.filter((episode) => !made.value.includes(episode)) : requested.value,
  )

  /** Some episodes in between are left out. */
  const isParted = computed(() => episodes.value.length < requested.value.length)

  return {
    ...{ canBatch, targetMode, requestedTaskCount, concurrency, following },
    ...{ requested, episodes, made, madeNames, skipsMade, isParted },
    /** Blank episodes among them are skipped by the run. */
    targetIds: () =>
      episodes.value.some(({ id }) => store.getChapterWordCount(id)) ? episodes.value.map(({ id }) => id) : [],
    effectiveConcurrency: () => clamp(Math.floor(finiteNumber(concurrency.value) || 1), 1, MAX_CONCURRENCY),
  }
}
