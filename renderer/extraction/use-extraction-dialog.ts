import { useAppStore } from '@renderer/store'
import type { AssetExtractionMode, ExtractionChapter } from '@shared/extraction/view'
import { errorMessage } from '@shared/values'
import { computed, type Ref, ref, shallowRef, watch } from 'vue'
import type { AssetExtraction } from './use-asset-extraction'

/** The checks before a start. Each opening is one load, and what an earlier one answers late is dropped. */
export function useExtractionDialog({ assetType, job, review, start }: AssetExtraction, show: Ref<boolean>) {
  const store = useAppStore()
  const mode = ref<AssetExtractionMode>('full')
  const chapters = shallowRef<ExtractionChapter[]>([])
  const isLoading = ref(false)
  const isSubmitting = ref(false)
  const loadError = ref('')
  const startError = ref('')
  let generation = 0

  async function load(): Promise<void> {
    const loading = ++generation
    chapters.value = []
    loadError.value = startError.value = ''
    isSubmitting.value = false
    isLoading.value = show.value
    if (!show.value) return
    try {
      const [saved] = await Promise.all([job.chapters(), review.ensureLoaded()])
      if (loading !== generation) return
      chapters.value = saved
      if (!saved.length) loadError.value = '当前项目还没有已保存的正文。'
    } catch (error) {
      if (loading !== generation) return
      loadError.value = errorMessage(error, '无法读取正文')
    }
    isLoading.value = false
  }

  const canStart = computed(
    () => chapters.value.length > 0 && !isSubmitting.value && !review.isWaiting.value && !job.busy.value,
  )

  async function submit(): Promise<void> {
    if (!canStart.value) return
    const submitting = generation
    isSubmitting.value = true
    startError.value = ''
    try {
      if ((await start(mode.value)) && submitting === generation) show.value = false
    } catch (error) {
      if (submitting === generation) startError.value = errorMessage(error, '提取任务操作失败')
    }
    if (submitting === generation) isSubmitting.value = false
  }

  function openReview(): void {
    show.value = false
    review.open()
  }

  watch(show, load, { immediate: true })
  watch(mode, () => (startError.value = ''))
  watch(
    () => store.selectedProjectId,
    () => {
      show.value = false
      mode.value = 'full'
    },
  )

  const changed = computed(() => store.getPendingAssetExtractionChapters(assetType, chapters.value))
  return { mode, chapters, changed, isLoading, isSubmitting, loadError, startError, canStart, load, submit, openReview }
}
