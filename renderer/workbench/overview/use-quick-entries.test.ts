import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { waitFor } from '@tests/waits'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, ref } from 'vue'
import { useQuickEntries } from './use-quick-entries'

test('only the chapters on show are read until a search needs all, and a failed read can be retried', async () => {
  const { host } = await startStore(libraryOf(12))
  const read = host.api.readChapterFromDb
  read.mockResolvedValueOnce({ success: false })
  const search = ref('')
  let list!: ReturnType<typeof useQuickEntries>
  const app = createApp({
    setup() {
      list = useQuickEntries(search)
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  onTestFinished(() => app.unmount())
  const descriptions = () => list.entries.value.map(({ description }) => description)

  await waitFor(() =>
    expect(descriptions()).toEqual(['正文1', '正文读取失败，请重试', '正文3', '正文4', '正文5', '正文6']),
  )
  expect(list.error.value).toBe('1 个章节正文读取失败')
  expect(read).toHaveBeenCalledTimes(6)
  list.retry()
  await waitFor(() => expect(descriptions()[1]).toBe('正文2'))

  search.value = ' 正文1 '
  await waitFor(() => expect(descriptions()).toEqual(['正文1', '正文10', '正文11', '正文12']))
})
