import { createKeptList } from '@renderer/store/kept-list'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { asText } from '@shared/values'
import { computed, type Ref, ref, watch } from 'vue'

/** Storage is small, and a finished storyboard has its own. */
const MAX_WISHES = 20

const keptWishes = createKeptList('plotvane:storyboard-wishes', ({ id, words }) => ({
  id: asText(id),
  words: asText(words),
}))

/**
 * What the author asks in words. It is there again after a dialog that was closed by mistake and after a failed run, which
 * goes on only for the same words. What was asked of one episode is not asked of a batch.
 *
 * `place` names what the dialog was opened for. `replaced` answers the documents that the run would make anew, with nothing
 * for an episode that has none: as long as nobody types, they are asked for what they were made with.
 */
export function useWish(
  place: string,
  targetMode: Readonly<Ref<string>>,
  replaced: () => readonly (ChapterParallelDocument | undefined)[],
) {
  const typed = ref<string>()
  const id = computed(() => `${place}/${targetMode.value}`)
  const left = keptWishes.list()

  watch([typed, id], ([words]) => {
    if (words === undefined) return
    keptWishes.keep({ id: id.value, words })
    for (const oldest of keptWishes.list().slice(MAX_WISHES)) keptWishes.forget(oldest.id)
  })

  function findOrdered(): string {
    const [first = '', ...others] = new Set(replaced().map((document) => document?.storyboardUserPrompt ?? ''))
    return others.length > 0 ? '' : first
  }

  return computed({
    get: () => typed.value ?? left.find((kept) => kept.id === id.value)?.words ?? findOrdered(),
    set: (words) => (typed.value = words),
  })
}
