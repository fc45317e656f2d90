import { useAppStore } from '@renderer/store'
import { nameEpisodes } from '@renderer/storyboard/episode-batch'
import { IS_DIRECTOR_SCRIPT, OF_EQUAL_ORDER, OF_OTHER_SETTINGS } from '@renderer/storyboard/made'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { clamp, finiteNumber, groupBy } from '@shared/values'
import { computed, ref, shallowRef, watch } from 'vue'
import { type ConfigMode, isScreenplayWorkflow } from './skills'

export const MAX_CONCURRENCY = 5
const SUGGESTED_EPISODES = 5

/** The open episode, or a run of episodes from there. `whyKept` tells why a batch need not make one again, or ''. */
export function useEpisodeRange(mode: Readonly<{ value: ConfigMode }>, whyKept: (chapterId: string) => string) {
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

  const texts = shallowRef<ReadonlyMap<string, string>>(new Map())
  async function readTexts(): Promise<void> {
    const { value: episodes } = requested
    const found = new Map<string, string>()
    for (const chapter of episodes) {
      found.set(chapter.id, getPlainTextFromEditorContent(await store.peekChapterBody(chapter)))
      if (episodes !== requested.value) return
    }
    texts.value = found
  }
  watch(requested, readTexts, { immediate: true })

  const reasonOf = ({ id }: { id: string }) => (targetMode.value === 'batch' ? whyKept(id) : '')
  const made = computed(() =>
    [...groupBy(requested.value, reasonOf)].flatMap(([reason, alike]) => {
      const text = `跳过${reason}的 ${alike.length} 集：${nameEpisodes(requested.value, alike)}`
      return reason ? { reason, text } : []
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
  const written = computed(() => episodes.value.filter(({ id }) => store.getChapterWordCount(id)))

  return {
    ...{ canBatch, targetMode, requestedTaskCount, concurrency, following },
    ...{ requested, episodes, written, texts, made, skipped },
    /** Before that, nobody knows what may stay. */
    readTexts,
    targetIds: () => written.value.map(({ id }) => id),
    effectiveConcurrency: () => clamp(Math.floor(finiteNumber(concurrency.value) || 1), 1, MAX_CONCURRENCY),
  }
}
