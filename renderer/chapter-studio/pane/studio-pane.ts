import { shallowRef } from 'vue'
import type { ChapterEditor } from '../editor/chapter-editor'

/** What the right rail asks of the editor pane. */
interface StudioPane extends Pick<ChapterEditor, 'reselect'> {
  /** Looks the text up in the open document. */
  findAssetEvidence(text: string): void
  /** Where a reply goes that the author inserts. */
  insertionMode(isContinuation: boolean): 'append' | 'cursor'
  wordsBeforeInsertion(): string
  showChange<Answer>(change: () => Promise<Answer>): Promise<Answer>
}

/** Unset while no studio is open. */
export const studioPane = shallowRef<StudioPane>()

/** Runs what changes the open text at the author's word, and brings the change into view. */
export const showChange = <Answer>(change: () => Promise<Answer>): Promise<Answer> =>
  studioPane.value?.showChange(change) ?? change()
