import { useAppStore } from '@renderer/store'
import {
  type AssetImageResolution,
  clearAssetImageCache,
  getAssetImageResolution,
  getCachedAssetImage,
  markAssetImageLoadFailed,
  requiresVerifiedRead,
  resetAssetImageFailure,
  resolveAssetImage,
} from '@renderer/store/images/asset-image-cache'
import type { AssetImageVariant } from '@shared/images/types'
import { isImageCover } from '@shared/projects/cover-display'
import { computed, onActivated, onScopeDispose, onWatcherCleanup, ref, shallowRef, watch } from 'vue'

const LEAST_VALIDITY_MS = 3_600_000

/**
 * One stored image for one view. The view keeps what it shows, also when the cache lets it go.
 * It is read only while `isWanted`. A failure is tried again only when the connection may be back.
 */
export function useAssetImage(reference: () => string, variant: AssetImageVariant, isWanted = () => true) {
  /** Empty while it loads, after a failure, and for a value that is no picture. */
  const source = ref('')
  const resolution = shallowRef<AssetImageResolution>({ status: 'idle' })
  const loading = computed(() => resolution.value.status === 'loading')
  const error = computed(() => (resolution.value.status === 'error' ? resolution.value.error : ''))
  const attempt = ref(0)
  let renewedAt = -Infinity

  function show(value: string): void {
    resolution.value = getAssetImageResolution(reference(), { variant })
    // What a stored image resolves to can be shown, also an address of the backend. Another value may be a colour.
    source.value = requiresVerifiedRead(reference()) || isImageCover(value) ? value : ''
  }

  watch(
    [reference, attempt, isWanted],
    ([path, tried, wanted], [pathBefore, triedBefore]) => {
      if (path === pathBefore && tried === triedBefore && (source.value || error.value)) return
      const leaving = new AbortController()
      onWatcherCleanup(() => leaving.abort())
      if (wanted) {
        void resolveAssetImage(path, { variant, signal: leaving.signal }).then((value) => {
          if (!leaving.signal.aborted) show(value)
        })
      }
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
    const shown = source.value
    const hasLapsed = shown && !shown.startsWith('data:') && shown !== getCachedAssetImage(reference(), { variant })
    // An address that was read yesterday is read anew. Where the clock is wrong, each one looks so.
    if (hasLapsed && performance.now() - renewedAt > LEAST_VALIDITY_MS) {
      renewedAt = performance.now()
      retry()
    } else {
      markAssetImageLoadFailed(reference(), { variant })
      show('')
    }
  }

  const retryFailed = () => {
    if (error.value) retry()
  }
  // A kept page that is opened again asks like a new one.
  onActivated(retryFailed)
  window.addEventListener('online', retryFailed)
  onScopeDispose(() => window.removeEventListener('online', retryFailed))
  onScopeDispose(
    useAppStore().onWorkspaceImagesArrived((paths) => {
      if (!error.value || !paths.includes(reference())) return
      resetAssetImageFailure(reference())
      attempt.value++
    }),
  )

  return { source, resolution, loading, error, retry, markFailed }
}
