import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { aChapter, aCharacter, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { buildEpisodeContext } from './episode-context'

it('lists whom a first-person episode calls 我, unless the author has taken her out', () => {
  const characters = [aCharacter({ id: 'he', name: '何秀兰' }), aCharacter({ id: 'sun', name: '孙红霞' })]
  const text = '孙红霞不看我，我也不看她。\n“秀兰，你想好了？”孙红霞问我。\n我数着墙上的裂缝，我不说话。'
  const listedWith = (excludedCharacterIds: string[]) => {
    const assetAssociationOverrides = normalizeChapterAssetAssociationOverrides({ excludedCharacterIds })
    const chapter = aChapter({ assetAssociationOverrides })
    return buildEpisodeContext(aProject(), aWorkspace({ characters, chapters: [chapter] }), { chapter, text }, {})
      .scriptSplitEpisodeAssets
  }
  const sun = { kind: 'character', name: '孙红霞' }
  expect(listedWith([])).toEqual([{ kind: 'character', name: '何秀兰', isNarrator: true }, sun])
  expect(listedWith(['he'])).toEqual([sun])
})
