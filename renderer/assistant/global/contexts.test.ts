import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aCharacter, anOutlineItem, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { projectMaterial } from './contexts'

it('knows of a long book what was asked about, and where the author is', async () => {
  const ids = Array.from({ length: 300 }, (_, index) => String(index).padStart(3, '0'))
  const { store } = await startStore(
    aPayload({
      characters: ids.map((id) => aCharacter({ id, name: `客${id}` })),
      outlineItems: ids.map((id) => anOutlineItem({ id: `o${id}`, title: `节点${id}` })),
      chapters: ids.map((id) => aChapter({ id: `c${id}`, outlineItemId: `o${id}`, summary: `客${id}上船。` })),
      plotThreads: ids.map((id) => ({ id, title: `线${id}` })),
    }),
  )
  store.selectChapter('c250')
  const material = projectMaterial(store, store.projects[0]!, '客120要在节点010之后回来')
  expect(material.characters.slice(0, 2)).toMatchObject([{ name: '客120' }, { name: '客250' }])
  expect(material.outlineItems.map(({ id }) => id)).toEqual(expect.arrayContaining(['o010', 'o249', 'o251']))
  expect(material.outlineItems.filter(({ isCurrent }) => isCurrent)).toMatchObject([{ id: 'o250' }])
  expect(material.plotThreads[0]).toMatchObject({ title: '线299' })
})
