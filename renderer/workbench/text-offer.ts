import { type Ref, shallowReactive } from 'vue'
import type { AiEnhanceField, AiEnhanceValue } from './ai-enhance'

const KEY = 'text'

/** The AI's new text for a field of a form that has one already. The author sees both, and takes the new one or not. */
export function useTextOffer(label: string, typed: Ref<string>) {
  const offer = shallowReactive({ show: false, fields: [] as AiEnhanceField[] })

  function propose(suggested: string): void {
    const original = typed.value
    offer.fields = [{ key: KEY, label, type: 'textarea', original, suggested, changed: suggested !== original }]
    offer.show = true
  }

  function takeOffer(values: Record<string, AiEnhanceValue>): void {
    const text = values[KEY]
    if (typeof text === 'string') typed.value = text
    offer.show = false
  }

  return { offer, propose, takeOffer }
}
