import { shallowRef } from 'vue'

/** Heard through a screen reader only, for what others see without a message. */
export const announcement = shallowRef({ number: 0, text: '' })

export function announce(text: string): void {
  announcement.value = { number: announcement.value.number + 1, text }
}
