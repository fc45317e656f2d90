import { shallowRef } from 'vue'

/** What the right rail asks of the editor pane. */
interface StudioPane {
  /** Looks the text up in the open document. */
  findAssetEvidence(text: string): void
}

/** Unset while no studio is open. */
export const studioPane = shallowRef<StudioPane>()
