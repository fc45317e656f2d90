import { asRecord, isOneOf } from '@shared/values'
import { relationshipAfter, relationshipSteps } from './relationships'
import { RELATIONSHIPS, type Rows, storedList, THREADS, TIMELINE } from './rows'

/** What a chapter has told of all but the characters goes: it was deleted, or another text has taken its place. */
export function withdrawEvents(rows: Rows, chapter: number): void {
  rows.remove(TIMELINE, { chapter_index: chapter })
  for (const relationship of rows.all(RELATIONSHIPS)) {
    const steps = relationshipSteps(relationship)
    const kept = steps.filter((step) => step.chapter !== chapter)
    const { relationship_id } = relationship
    if (kept.length === 0) rows.remove(RELATIONSHIPS, relationship)
    else if (kept.length < steps.length) rows.update(RELATIONSHIPS, { relationship_id, ...relationshipAfter(kept) })
  }
  for (const thread of rows.all(THREADS)) {
    const { foreshadowing_id, status, planted_chapter, resolved_chapter, clues_json } = thread
    const clues = storedList(clues_json)
    const kept = clues.filter((clue) => asRecord(clue).chapter !== chapter)
    const isReopened = resolved_chapter === chapter
    const isOpen = isReopened || isOneOf(status, ['active', 'advanced'])
    if (isOpen && planted_chapter === chapter && kept.length === 0) rows.remove(THREADS, thread)
    else if (isReopened || kept.length < clues.length) {
      rows.update(THREADS, {
        foreshadowing_id,
        status: !isOpen ? status : kept.length > 0 ? 'advanced' : 'active',
        resolved_chapter: isReopened ? null : resolved_chapter,
        clues_json: JSON.stringify(kept),
      })
    }
  }
}
