import { choice } from '@shared/values'
import { applyImageContentReview } from '@shared/visual-style/content-review'
import { type Ref, readonly, ref, watch } from 'vue'

export type AssetViewMode = 'cards' | 'list'

/** Where the page's storage fails, the choice lasts as long as the page. */
function storedChoice<Choice extends string>(key: string, choices: readonly Choice[], fallback: Choice) {
  function read(): Choice {
    try {
      return choice(localStorage.getItem(key), choices, fallback)
    } catch {
      return fallback
    }
  }
  function write(value: Choice): void {
    try {
      localStorage.setItem(key, value)
    } catch {}
  }
  return { read, write }
}

export function useAssetViewMode(scope: string): Ref<AssetViewMode> {
  const stored = storedChoice<AssetViewMode>(`vane-asset-view-mode:${scope}`, ['cards', 'list'], 'cards')
  const mode = ref(stored.read())
  watch(mode, stored.write)
  return mode
}

const storedReview = storedChoice('vane-asset-image-content-review', ['true', 'false'], 'false')
const isReviewOn = ref(storedReview.read() === 'true')

/** Every image prompt passes this right before it is sent. */
export const reviewImagePrompt = (prompt: string) => applyImageContentReview(prompt, isReviewOn.value)

/** One switch for characters, scenes and props. */
export function useAssetImageContentReview() {
  function setEnabled(value: unknown): void {
    isReviewOn.value = value === true
    storedReview.write(isReviewOn.value ? 'true' : 'false')
  }
  return { enabled: readonly(isReviewOn), setEnabled, reviewImagePrompt }
}
