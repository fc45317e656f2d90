// The reviews of single episodes. A review is saved whole, so all changes to one take turns: those of a run, of a
// repair and of the author, whether its episode is open or not.

import { mainDocumentKey } from '@renderer/chapter-studio/editor/document-key'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { type ChapterAddress, chapterKey } from '@shared/chapters/chapter-key'
import { REVIEW_DAMAGED, REVIEW_OUTDATED } from '@shared/review/sessions'
import type { ChapterReviewSession } from '@shared/review/types'
import { errorCode, errorMessage, nowIso } from '@shared/values'
import { normalizeFindingsForEditor } from './placement'
import type { ReviewState } from './state'
import { readSession, saveSession } from './stored'

export type Sessions = ReturnType<typeof createSessions>

/** Answers the review as it shall be, or nothing to leave it alone. */
type SessionEdit = (held: ChapterReviewSession | null) => ChapterReviewSession | null | undefined

const keyOf = ({ projectId, chapterId }: ChapterAddress) => chapterKey(projectId, chapterId)

/** A record that nobody can read must not stand in the way of the review that replaces it. */
function noneIfDamaged(error: unknown): null {
  if (errorCode(error) === REVIEW_DAMAGED) return null
  throw error
}

export function createSessions(state: ReviewState) {
  const turns = createKeyedSerialQueue()
  let openKey = ''

  const isOpen = (episode: ChapterAddress) => keyOf(episode) === openKey
  const current = async (episode: ChapterAddress) => (isOpen(episode) ? state.session.value : readSession(episode))

  /** Only while it shows this episode's formal text. Cards that are checked against anything else would all be lost. */
  function editorOf(episode: ChapterAddress) {
    const editor = state.editor.value
    return isOpen(episode) && editor?.getReviewDocumentKey() === mainDocumentKey(episode.chapterId) ? editor : undefined
  }

  function present(given: ChapterReviewSession) {
    const editor = editorOf(given)
    const placed = editor ? normalizeFindingsForEditor(editor, given) : { session: given, changed: false }
    // The review that could not be read has a successor.
    if (!state.session.value) state.error.value = ''
    state.session.value = placed.session
    state.editor.value?.setReviewFindings(placed.session.findings)
    return placed
  }

  async function saveEdited(
    episode: ChapterAddress,
    held: ChapterReviewSession | null,
    edit: SessionEdit,
  ): Promise<void> {
    const edited = edit(held)
    if (!edited) return
    const stamped = { ...edited, updatedAt: nowIso() }
    try {
      await saveSession(isOpen(episode) ? present(stamped).session : stamped, held)
    } catch (error) {
      if (errorCode(error) !== REVIEW_OUTDATED) throw error
      // Another window has saved a review meanwhile, perhaps a new one. The edit is made to that.
      const newer = await readSession(episode).catch(noneIfDamaged)
      if (newer && isOpen(episode)) present(newer)
      await saveEdited(episode, newer, edit)
    }
  }

  function change(episode: ChapterAddress, edit: SessionEdit): Promise<void> {
    return turns.run(keyOf(episode), async () => saveEdited(episode, await current(episode).catch(noneIfDamaged), edit))
  }

  function changeUnattended(episode: ChapterAddress, edit: SessionEdit): Promise<void> {
    return change(episode, edit).catch((error) => {
      if (isOpen(episode)) state.error.value = errorMessage(error, '保存审阅状态失败')
    })
  }

  /** Shows what another page has saved of the open review meanwhile. */
  function catchUp(episode: ChapterAddress): Promise<void> {
    return turns.run(keyOf(episode), async () => {
      const stored = isOpen(episode) ? await readSession(episode).catch(noneIfDamaged) : null
      if (stored && isOpen(episode) && stored.updatedAt !== state.session.value?.updatedAt) present(stored)
    })
  }

  function close(): void {
    openKey = ''
    state.session.value = null
    state.expandedFindingId.value = ''
    state.editor.value?.clearReviewFindings()
  }

  /** `isWanted` is asked when the review has been read. An episode with a damaged one is open all the same. */
  function open(episode: ChapterAddress, isWanted: () => boolean): Promise<void> {
    return turns.run(keyOf(episode), async () => {
      let damage: unknown
      const stored = await readSession(episode).catch((error) => {
        damage = error
        return noneIfDamaged(error)
      })
      if (!isWanted()) return
      openKey = keyOf(episode)
      if (damage) throw damage
      if (!stored) return
      if (present(stored).changed) void changeUnattended(episode, (held) => held)
      editorOf(episode)?.revalidateReviewFindings()
    })
  }

  const read = (episode: ChapterAddress) => turns.run(keyOf(episode), () => current(episode))

  return { editorOf, read, change, changeUnattended, catchUp, open, close }
}
