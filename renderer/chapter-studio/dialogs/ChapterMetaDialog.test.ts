import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, anOutlineItem, aPayload } from '@shared/testing/builders'
import { waitUntil } from '@tests/waits'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, h, ref } from 'vue'
import ChapterMetaDialog from './ChapterMetaDialog.vue'

test('what is written elsewhere while the form is open is taken over, or asked about', async () => {
  const { pinia, store } = await startStore(
    aPayload({
      chapters: [aChapter({ summary: '自己', outlineItemId: 'o1' })],
      outlineItems: [anOutlineItem({ summary: '原定' })],
    }),
  )
  const show = ref(false)
  const form = () =>
    h(ChapterMetaDialog, {
      show: show.value,
      chapter: store.chapters[0],
      'onUpdate:show': (value: boolean) => (show.value = value),
    })
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, form)))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  show.value = true
  const field = (label: string) => waitUntil(() => document.querySelector<HTMLInputElement>(`[aria-label="${label}"]`))
  async function type(label: string, text: string): Promise<void> {
    const input = await field(label)
    input.value = text
    input.dispatchEvent(new Event('input'))
  }
  const press = async (name: string) =>
    (await waitUntil(() => [...document.querySelectorAll('button')].find((each) => each.textContent === name))).click()

  store.updateOutlineItem('o1', { summary: '别处写的' })
  await type('预估字数', '')
  for (const sign of '1.5万') await type('预估字数', (await field('预估字数')).value + sign)
  await press('保存修改')
  expect(store.chapters[0]).toMatchObject({ wordTarget: '15000', summary: '自己' })
  expect(store.outlineItems[0]?.summary).toBe('别处写的')

  show.value = true
  await type('章节标题', '我的标题')
  store.updateChapter('c1', { title: '别处的标题' })
  await press('保存修改')
  await waitUntil(() => document.body.textContent?.includes('现在的内容：\n别处的标题\n\n你填写的内容：\n我的标题'))
  expect(store.chapters[0]?.title).toBe('别处的标题')
  await press('用我填写的保存')
  await waitUntil(() => store.chapters[0]?.title === '我的标题')
})
