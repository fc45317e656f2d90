import { readStoredWidth } from '@renderer/design/stored-size'
import { defineStore } from 'pinia'
import { ref } from 'vue'

/** Windows of the studio that are narrower begin without the rail. */
export const NARROW_BELOW = 1200

// The tabs that other places open.
export const ASSISTANT_TAB = 'assistant'
export const REVIEW_TAB = 'review'
export const ASSETS_TAB = 'assets'
export const SEGMENTS_TAB = 'segments'

export const RAIL_WIDTH_KEY = 'vane-ai-panel-width'
export const RAIL_WIDTHS = { min: 320, max: 760, fallback: 420 }

export const useRightRail = defineStore('right-rail', () => {
  const isOpen = ref(window.innerWidth >= NARROW_BELOW)
  const width = ref(readStoredWidth(RAIL_WIDTH_KEY, RAIL_WIDTHS))
  /** While it names no tab that is offered, the first one is shown. */
  const chosenTab = ref('')

  function open(tab: string): void {
    chosenTab.value = tab
    isOpen.value = true
  }

  return { isOpen, width, chosenTab, open }
})
