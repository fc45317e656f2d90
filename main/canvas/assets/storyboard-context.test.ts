import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { productionInput } from '@shared/storyboard/units/document-input'
import { aChapter, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { createManagedAssetIndexes } from './managed-index'
import { storyboardContext } from './storyboard-context'

const image = (name: string) => `assets/projects/p1/characters/lin/${name}.png`

it('names the pictures that the author has chosen for the episode, or for one of its segments', () => {
  const content = ['01', '03']
    .map((number) => `## 视频编号 ${number}｜第${number}段\n\n林晚走过第${number}级石阶。`)
    .join('\n\n')
  const document = {
    ...{ id: 'd1', chapterId: 'c1', title: '分镜', content, skillId: AUTO_STORYBOARD_SKILL_ID },
    ...{
      sourceChapterContentHash: 'hash',
      storyboardOptions: normalizeStoryboardOptions({
        ...{ scriptSplitStoryboardAspectRatio: '9:16', scriptSplitStoryboardDuration: '15' },
      }),
    },
  }
  const bare = aWorkspace({ chapterParallelDocuments: [document] as never })
  const { units } = compileScriptSplitProductionDocument(productionInput(bare.chapterParallelDocuments[0]!))
  const imageOverrides = [
    { assetKey: 'character:lin', imagePath: image('blue') },
    { assetKey: 'character:lin', imagePath: image('red'), segmentText: units[1]!.rawBlock, documentId: 'd1' },
  ]
  const workspace = aWorkspace({
    characters: [{ id: 'lin', name: '林晚', characterImages: ['grey', 'blue', 'red'].map(image) }],
    chapters: [aChapter({ assetAssociationOverrides: { imageOverrides } as never })],
    chapterParallelDocuments: [document] as never,
  })
  const index = createManagedAssetIndexes()('p1', workspace)
  const { chosenImages = [], ...rest } = storyboardContext(index, workspace, 'd1')
  expect(chosenImages.map(({ video, assetId }) => [video, index.byId.get(assetId)?.source])).toEqual([
    [1, image('blue')],
    [3, image('red')],
  ])
  expect(rest).toEqual({ people: ['林晚'], ratio: '9:16', duration: 15 })
})
