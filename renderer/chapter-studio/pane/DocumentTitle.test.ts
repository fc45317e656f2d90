import { expect, onTestFinished, test } from 'vitest'
import { createApp, h, nextTick, ref } from 'vue'
import { mainDocumentKey } from '../editor/document-key'
import DocumentTitle from './DocumentTitle.vue'

test('a title that others give follows into a field that only has the focus, and leaves what is typed alone', async () => {
  const title = ref('第2章：乙')
  const onRename = (_: unknown, typed: string) => (title.value = typed.trim())
  const field = () =>
    h(DocumentTitle, { documentKey: mainDocumentKey('c2'), title: title.value, label: '', readOnly: false, onRename })
  const page = document.createElement('main')
  const app = createApp(field)
  app.mount(page)
  onTestFinished(() => app.unmount())
  const input = page.querySelector('textarea')!
  input.dispatchEvent(new FocusEvent('focus'))
  await nextTick()
  title.value = '第2章：乙（冲突副本）'
  await nextTick()
  expect(input.value).toBe('第2章：乙（冲突副本）')
  for (const typed of ['夜 ', '']) {
    input.value = typed
    input.dispatchEvent(new Event('input'))
    await nextTick()
    expect(input.value).toBe(typed)
  }
})
