// Which configuration dialog is open. The studio's header and the chapter list open it, the studio shows it.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { shallowRef } from 'vue'

export interface ConfigOpening {
  variant: 'split' | 'director'
  /** Make this document anew. */
  document?: ChapterParallelDocument
}

export const configOpening = shallowRef<ConfigOpening>()

/** Every opening starts from fresh choices. */
export function openStoryboardConfig(variant: ConfigOpening['variant'], document?: ChapterParallelDocument): void {
  configOpening.value = { variant, document }
}
