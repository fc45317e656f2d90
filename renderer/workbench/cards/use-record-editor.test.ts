import type { AppStore } from '@renderer/store'
import { startStore } from '@renderer/testing/store-fixture'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, it, onTestFinished } from 'vitest'
import { createApp, h, nextTick, ref } from 'vue'
import { useRecordEditor } from './use-record-editor'

const formOf = ({ title = '', content = '' } = {}) => ({ title, content })
const form = ref(formOf())

const useEntryEditor = (store: AppStore) =>
  useRecordEditor(form, {
    records: () => store.worldviewEntries,
    formOf,
    refusal: () => false,
    create: store.createWorldviewEntry,
    update: store.updateWorldviewEntry,
    created: '',
    updated: '',
  })

it('an open form takes in what others write, keeps what was typed, and outlives its record', async () => {
  const { store, pinia } = await startStore()
  let editor: ReturnType<typeof useEntryEditor> | undefined
  const Page = {
    setup() {
      editor = useEntryEditor(store)
      return () => null
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Page))))
  app.use(pinia).mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  const entries = () => store.worldviewEntries.map(formOf)

  const id = store.createWorldviewEntry({ title: '雾港', content: '旧' })
  editor?.open(store.worldviewEntries[0])
  form.value.content = '我写的'
  store.updateWorldviewEntry(id, { title: '雾城', content: '队友写的' })
  const submitted = editor?.submit()
  expect(entries()).toEqual([{ title: '雾城', content: '队友写的' }])
  await nextTick()
  expect(document.querySelector('.n-dialog')?.textContent).toMatch(/队友写的.*我写的/s)
  document.querySelector<HTMLElement>('.n-dialog .n-button--primary-type')?.click()
  await submitted
  expect(entries()).toEqual([{ title: '雾城', content: '我写的' }])

  editor?.open(store.worldviewEntries[0])
  form.value.content = '又写了很多'
  store.deleteWorldviewEntry(id)
  await editor?.submit()
  expect(entries()).toEqual([{ title: '雾城', content: '又写了很多' }])
})
