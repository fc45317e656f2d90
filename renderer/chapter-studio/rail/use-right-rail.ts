import { readStoredWidth } from '@renderer/design/stored-size'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { NARROW_BELOW } from '../use-studio-layout'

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
