import { createTimer } from '@shared/async/timer'
import type { AssetExtractionReview } from '@shared/extraction/review/draft'
import { onScopeDispose, shallowRef, watch } from 'vue'

const SAVE_WITHIN_MS = 1000

export interface DraftAccess<Draft> {
  /** The store's draft of the open project. */
  stored(): Draft | undefined
  save(draft: Draft): Promise<void>
  /** Mends what an earlier version stored. */
  restore?(draft: Draft): Draft
}

/**
 * The draft as the dialog shows it. An edit replaces only its own row, so that no other is drawn again, and reaches
 * the store a moment later, also when the author types on.
 */
export function useWorkingDraft<Draft extends AssetExtractionReview>(
  { stored, save, restore = (draft) => draft }: DraftAccess<Draft>,
  onFailure: (error: unknown) => void,
) {
  const draft = shallowRef<Draft>()
  let unsaved: Draft | undefined
  let isSaving = false
  const timer = createTimer(flush)

  function flush(): void {
    timer.cancel()
    const edited = unsaved
    unsaved = undefined
    if (!edited) return
    isSaving = true
    save(edited).catch(onFailure)
    isSaving = false
  }

  function edit(edited: Draft): void {
    draft.value = unsaved = edited
    timer.startWithin(SAVE_WITHIN_MS)
  }

  function follow(next: Draft | undefined): void {
    if (isSaving) return
    // A publication has taken the waiting edits in. Only another project's draft leaves them behind.
    if (next?.projectId === unsaved?.projectId) unsaved = undefined
    flush()
    draft.value = next && restore(next)
  }

  watch(stored, follow, { flush: 'sync', immediate: true })
  window.addEventListener('beforeunload', flush)
  onScopeDispose(() => {
    window.removeEventListener('beforeunload', flush)
    flush()
  })
  return { draft, edit, flush }
}
