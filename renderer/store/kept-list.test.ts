import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { asText } from '@shared/values'
import { expect, test } from 'vitest'
import { createKeptList, keptStorage, restoreKeptLists } from './kept-list'

const createList = () => createKeptList('plotvane:orders', ({ id }) => ({ id: asText(id) }))
const idsOf = (list: ReturnType<typeof createList>) => list.list().map(({ id }) => id)

test('a list outlives whichever of browser and host has died before it wrote', async () => {
  let lists: Record<string, string> = {}
  let hostLives = true
  installFakeBridge({
    readKeptLists: async () => ({ success: true, lists }),
    async writeKeptList({ name, text }) {
      if (hostLives) lists = { ...lists, [name]: text }
      return { success: true }
    },
  })
  localStorage.setItem('plotvane:orders', '[{"id":"of an earlier version"}]')
  const list = createList()
  const behind = localStorage.getItem('plotvane:orders') ?? ''
  list.keep({ id: 'first' })
  localStorage.setItem('plotvane:orders', behind)
  await restoreKeptLists()
  expect(idsOf(list)).toEqual(['first', 'of an earlier version'])

  hostLives = false
  list.forget('first')
  await restoreKeptLists()
  expect(idsOf(list)).toEqual(['of an earlier version'])
})

test('what stands in page storage alone reaches the host, and from a backup a new profile', async () => {
  let lists: Record<string, string> = {}
  installFakeBridge({
    readKeptLists: async () => ({ success: true, lists }),
    async writeKeptList({ name, text }) {
      lists = { ...lists, [name]: text }
      return { success: true }
    },
  })
  for (const name of ['presets', 'taken over']) localStorage.setItem(name, '[{"label":"雨夜追车"}]')
  await restoreKeptLists()
  keptStorage.removeItem('taken over')

  localStorage.clear()
  await restoreKeptLists()
  expect({ ...localStorage }).toEqual({ presets: '[{"label":"雨夜追车"}]' })
})
