import { useAppStore } from '@renderer/store'
import type { AssetImageVariant } from '@shared/images/types'
import { isImageCover } from '@shared/projects/cover-display'
import { onScopeDispose, onWatcherCleanup, ref, watch } from 'vue'
import {
  clearAssetImageCache,
  getAssetImageResolution,
  getCachedAssetImage,
  markAssetImageLoadFailed,
  resetAssetImageFailure,
  resolveAssetImage,
} from './asset-image-cache'

/** One stored image for one view. The view keeps what it shows, also when the cache lets it go. */
export function useAssetImage(reference: () => string, variant: AssetImageVariant) {
  /** Empty while it loads, after a failure, and for a value that is no picture. */
  const source = ref('')
  const loading = ref(false)
  const error = ref('')
  const attempt = ref(0)

  function show(value: string): void {
    const resolution = getAssetImageResolution(reference(), { variant })
    source.value = isImageCover(value) ? value : ''
    loading.value = resolution.status === 'loading'
    error.value = resolution.status === 'error' ? resolution.error : ''
  }

  watch(
    [reference, attempt],
    ([path]) => {
      const leaving = new AbortController()
      onWatcherCleanup(() => leaving.abort())
      void resolveAssetImage(path, { variant, signal: leaving.signal }).then((value) => {
        if (!leaving.signal.aborted) show(value)
      })
      show(getCachedAssetImage(path, { variant }))
    },
    { immediate: true },
  )

  function retry(): void {
    clearAssetImageCache(reference(), { variant })
    attempt.value++
  }

  /** For the `error` event of the element that shows it. */
  function markFailed(): void {
    markAssetImageLoadFailed(reference(), { variant })
    show('')
  }

  onScopeDispose(
    useAppStore().onWorkspaceImagesArrived((paths) => {
      if (!error.value || !paths.includes(reference())) return
      resetAssetImageFailure(reference())
      attempt.value++
    }),
  )

  return { source, loading, error, retry, markFailed }
}
