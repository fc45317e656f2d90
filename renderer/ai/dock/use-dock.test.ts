import { startStore } from '@renderer/testing/store-fixture'
import { NMessageProvider } from 'naive-ui'
import { expect, it, onTestFinished } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import { useDock } from './use-dock'

it('work that begins unfolds the dock without what had ended before, which the author finds by opening it', async () => {
  const { store, pinia } = await startStore()
  let dock: ReturnType<typeof useDock> | undefined
  const Page = {
    setup() {
      dock = useDock()
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(Page)))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  const start = (key: string) =>
    store.registerManualTask({ key, kind: 'cover', label: key, description: '', panel: '' })
  const shown = async () => {
    await nextTick()
    return dock?.collapsed.value ? '' : dock?.listed.value.map(({ key }) => key).join()
  }

  start('old')
  store.finalizeManualTask('old', 'done')
  expect(await shown()).toBe('')
  start('new')
  start('short')
  await nextTick()
  store.finalizeManualTask('short', 'done')
  expect(await shown()).toBe('new,short')
  dock?.toggle()
  expect(await shown()).toBe('')
  dock?.toggle()
  expect((await shown())?.split(',').sort()).toEqual(['new', 'old', 'short'])
})
