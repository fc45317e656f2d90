import { shallowRef } from 'vue'

/** What the right rail asks of the editor pane. */
interface StudioPane {
  /** Looks the text up in the open document. */
  findAssetEvidence(text: string): void
  /** Whether the author has put the cursor somewhere, and sees it. */
  isCaretChosen(): boolean
  /** Call what it answers once the open text has been changed at the author's word: that brings the change into view. */
  followChange(): () => Promise<void>
}

/** Unset while no studio is open. */
export const studioPane = shallowRef<StudioPane>()
