import { computed, ref, shallowReactive, watch } from 'vue'
import { createDraftPatch, createUnifiedPatch } from './patch'
import { type Draft, type DraftsByFile, type ProposalDiffFile, rebasedDraft } from './review-files'

export type Decision = 'accepted' | 'rejected'

/** By file id. A file without a decision is pending. */
export type Decisions = Map<string, Decision>

/** What the author decides and types in a review. What he has typed ends with it. */
export function useReview(files: () => readonly ProposalDiffFile[], decisions: Decisions) {
  const edits = shallowReactive(new Map<string, Draft>())
  const chosenId = ref('')

  const active = computed(() => files().find(({ id }) => id === chosenId.value) ?? files()[0])
  function draftOf(file: ProposalDiffFile): string {
    const edit = edits.get(file.id)
    return edit ? rebasedDraft(file, edit) : file.newText
  }
  const isEdited = (file: ProposalDiffFile) => draftOf(file) !== file.newText
  const canAccept = (file: ProposalDiffFile) =>
    file.canApply && (file.action === 'delete' || draftOf(file).trim() !== '')
  const decided = (decision: Decision) => files().filter(({ id }) => decisions.get(id) === decision)

  // The same item may be proposed again later, and must not come back decided.
  watch(files, (present, before) => {
    const ids = new Set(present.map(({ id }) => id))
    for (const kept of [decisions, edits]) for (const { id } of before) if (!ids.has(id)) kept.delete(id)
  })

  return {
    decisions,
    drafts: (): DraftsByFile => Object.fromEntries(edits),
    chosenId,
    active,
    canAccept,
    accepted: computed(() => decided('accepted').filter(canAccept)),
    rejectedCount: computed(() => decided('rejected').length),
    pendingCount: computed(() => files().filter(({ id }) => !decisions.has(id)).length),
    editedCount: computed(() => files().filter(isEdited).length),
    activeDraft: computed({
      get: () => (active.value ? draftOf(active.value) : ''),
      set(text) {
        if (!active.value) return
        const { id, newText } = active.value
        edits.set(id, { base: newText, text })
        if (!text.trim() && decisions.get(id) === 'accepted') decisions.delete(id)
      },
    }),
    shownPatch: computed(() => {
      const file = active.value
      if (!file) return ''
      return isEdited(file) ? createDraftPatch(file, draftOf(file)) : createUnifiedPatch(file)
    }),
    decide(chosen: readonly ProposalDiffFile[], decision: Decision): void {
      for (const file of chosen) if (decision === 'rejected' || canAccept(file)) decisions.set(file.id, decision)
    },
  }
}
