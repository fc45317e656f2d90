import { longTextCommand, plainChapters } from '@renderer/long-text-decomposition/client'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import type { TargetedAssetLocation, TargetedAssetRequest } from '@shared/long-text-decomposition/targeted-asset'
import { errorMessage, uniqueTrimmedList } from '@shared/values'
import { computed, reactive, ref, shallowRef, watch } from 'vue'

const emptyForm = () => ({ name: '', aliases: '', excerpt: '', chapterIds: [] as string[], scanAll: false })

export type TargetSearch = ReturnType<typeof useTargetSearch>

/** The asset that a gap fill is after, and where it stands in the text. Any change drops the place that was found. */
export function useTargetSearch(projectId: () => string, chapters: () => readonly LongTextSourceChapter[]) {
  const form = reactive(emptyForm())
  const location = shallowRef<TargetedAssetLocation>()
  const isSearching = ref(false)
  const error = ref('')
  let generation = 0

  const request = computed(
    (): TargetedAssetRequest => ({
      name: form.name.trim(),
      aliases: uniqueTrimmedList(form.aliases.split(/[，,、；;/／\r\n]/)),
      excerpt: form.excerpt.trim(),
      chapterIds: form.chapterIds.filter((id) => chapters().some((chapter) => chapter.id === id)),
      scanAll: form.scanAll,
    }),
  )
  const canLocate = computed(() => request.value.name !== '' && chapters().length > 0 && !isSearching.value)

  function forget(): void {
    generation++
    location.value = undefined
    isSearching.value = false
    error.value = ''
  }

  async function locate(): Promise<void> {
    if (!canLocate.value) return
    forget()
    const search = generation
    isSearching.value = true
    try {
      const source = { projectId: projectId(), chapters: plainChapters(chapters()) }
      const found = await longTextCommand({ operation: 'locate-assets', ...source, request: request.value })
      if (search === generation) location.value = found
    } catch (failure) {
      if (search === generation) error.value = errorMessage(failure)
    }
    if (search === generation) isSearching.value = false
  }

  watch([request, chapters], forget, { flush: 'sync' })
  return {
    form,
    request,
    location,
    isSearching,
    error,
    canLocate,
    locate,
    reset: () => Object.assign(form, emptyForm()),
  }
}
