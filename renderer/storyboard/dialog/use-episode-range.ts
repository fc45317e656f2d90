import { useAppStore } from '@renderer/store'
import { clamp, finiteNumber } from '@shared/values'
import { computed, ref } from 'vue'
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
    const open = store.chapters.findIndex(({ id }) => id === store.selectedChapterId)
    return open < 0 ? [] : store.chapters.slice(open)
  })
  const requestedTaskCount = ref<number | null>(clamp(following.value.length, 1, SUGGESTED_EPISODES))
  const episodes = computed(() =>
    following.value.slice(0, targetMode.value === 'current' ? 1 : (requestedTaskCount.value ?? 1)),
  )

  return {
    ...{ canBatch, targetMode, requestedTaskCount, concurrency, following, episodes },
    /** Blank episodes among them are skipped by the run. */
    targetIds: () =>
      episodes.value.some(({ id }) => store.getChapterWordCount(id)) ? episodes.value.map(({ id }) => id) : [],
    effectiveConcurrency: () => clamp(Math.floor(finiteNumber(concurrency.value) || 1), 1, MAX_CONCURRENCY),
  }
}
