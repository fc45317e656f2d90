import { emptyExtractionPayload } from '@shared/extraction/candidates'
import { buildAssetExtractionRecord, unreadChapters } from '@shared/extraction/state'
import { aCharacter, aWorkspace } from '@shared/testing/builders'
import { aFoundCharacter, aFoundProp, aFoundScene } from '@shared/testing/extraction'
import { expect, it } from 'vitest'
import { coReadingCandidates } from './rows'
import { writeCoReadingCards } from './writes'

const found = {
  ...emptyExtractionPayload(),
  characters: [aFoundCharacter('林晚'), aFoundCharacter('沈舟')],
  scenes: [aFoundScene('渡口', '江边')],
  props: [aFoundProp('铜钥匙')],
}
const chapters = [{ id: 'c1', title: '渡口' }]

it('writes approved candidates as new cards, or onto the chosen ones, and the same approval only once', () => {
  const workspace = aWorkspace({ characters: [aCharacter({ id: 'held', name: '林晚', description: '' })] })
  const candidates = coReadingCandidates(found, chapters)
  const idOf = (name: string) => candidates.find((candidate) => candidate.name === name)!.id
  const approval = {
    ...{ projectId: 'p1', taskId: 't1', found },
    candidateIds: ['林晚', '渡口', '铜钥匙'].map(idOf),
    reuse: { [idOf('林晚')]: 'held' },
  }

  const read = { props: [buildAssetExtractionRecord({ id: 'c1', title: '渡口', text: '雾散了。' })] }
  const first = writeCoReadingCards(workspace, { ...approval, read })
  const chapter = { id: 'c1', text: '雾散了。' }
  const unread = (text: string) =>
    unreadChapters(first.workspace.assetExtractionState, 'props', [{ ...chapter, text }], [])
  expect([unread(chapter.text), unread('雾又起了。')]).toMatchObject([[], [{ id: 'c1' }]])
  const { characters, sceneLocations, sceneFamilies, propItems } = first.workspace
  expect(characters.map(({ id }) => id)).toEqual(['held'])
  expect(sceneLocations).toMatchObject([{ name: '渡口', familyId: sceneFamilies[0]?.id }])
  expect(first.assetIds).toEqual(['held', sceneLocations[0]?.id, propItems[0]?.id])

  const second = writeCoReadingCards(first.workspace, approval)
  expect(second.assetIds).toEqual(first.assetIds)
  for (const list of ['characters', 'sceneFamilies', 'sceneLocations', 'propItems'] as const)
    expect(second.workspace[list]).toHaveLength(1)

  // Without a choice a namesake is a card of its own.
  const apart = writeCoReadingCards(workspace, { ...approval, reuse: {} })
  expect(apart.workspace.characters.map(({ name }) => name)).toEqual(['林晚', '林晚'])
  expect(coReadingCandidates(found, chapters, { name: '沈舟', aliases: [], scanAll: true })).toMatchObject([
    { name: '沈舟', kind: 'characters' },
  ])
})
