import { expect, test } from 'vitest'
import { createApp, defineComponent, h, KeepAlive, nextTick, ref, shallowReactive } from 'vue'
import { usePageShown, whileShown } from './while-shown'

test('what an answer brings into a hidden page waits until that is shown', async () => {
  const isPageOpen = ref(true)
  const hasAnswer = ref(false)
  const seen = shallowReactive<string[]>([])
  const Answer = defineComponent(() => {
    const isShown = usePageShown()
    whileShown((signal) => {
      seen.push('begins')
      signal.addEventListener('abort', () => seen.push('ends'))
    })
    return () => seen.push(String(isShown.value)) && null
  })
  const Page = defineComponent(() => () => h('div', hasAnswer.value ? [h(Answer)] : []))
  const app = createApp(() => h(KeepAlive, () => h(isPageOpen.value ? Page : 'p')))
  app.mount(document.createElement('div'))
  for (const [state, value, expected] of [
    [isPageOpen, false, ''],
    [hasAnswer, true, 'false'],
    [isPageOpen, true, 'begins true'],
    [isPageOpen, false, 'ends false'],
  ] as const) {
    state.value = value
    seen.length = 0
    await nextTick()
    await nextTick()
    expect(seen.join(' ')).toBe(expected)
  }
  app.unmount()
})
