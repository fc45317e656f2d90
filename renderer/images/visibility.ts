import { onWatcherCleanup, type Ref, ref, watch } from 'vue'

const MARGIN = '160px'

const listeners = new Map<Element, (isVisible: boolean) => void>()
let observer: IntersectionObserver | undefined

/** Tells whenever the element comes near the view or leaves it. One observer serves the whole page. */
function observeAssetImageVisibility(element: Element, listener: (isVisible: boolean) => void): () => void {
  // Panels scroll inside the page, and the root's margin does not reach into them.
  const margins = { rootMargin: MARGIN, scrollMargin: MARGIN }
  observer ??= new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) listeners.get(target)?.(isIntersecting)
  }, margins)
  listeners.set(element, listener)
  observer.observe(element)
  return () => {
    listeners.delete(element)
    observer?.unobserve(element)
    if (listeners.size > 0) return
    observer?.disconnect()
    observer = undefined
  }
}

export function useNearView(element: Readonly<Ref<Element | null>>): Readonly<Ref<boolean>> {
  const isNear = ref(false)
  watch(
    element,
    (observed) => {
      isNear.value = false
      if (observed) onWatcherCleanup(observeAssetImageVisibility(observed, (isVisible) => (isNear.value = isVisible)))
    },
    { flush: 'post' },
  )
  return isNear
}
