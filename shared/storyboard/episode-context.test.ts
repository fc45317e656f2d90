/*
 * Checks what an episode's context says about its characters and places, and whether the chapter
 * before counts as a previous episode. Small built projects go through `buildEpisodeContext`, and
 * the asset list it returns is compared; the last test calls `describePreviousEpisode` directly.
 */
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { aChapter, aCharacter, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { buildEpisodeContext, describePreviousEpisode } from './episode-context'

// The script never gives 何秀兰 in full: she is 我, addressed once as 秀兰. Excluding her must remove
// the narrator's entry too, and since the arrays are compared by length as well, no other entry
// may take its place.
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
  expect(listedWith([])).toMatchObject([{ kind: 'character', name: '何秀兰', isNarrator: true }, sun])
  expect(listedWith(['he'])).toMatchObject([sun])
})

// The script says 账房, which finds 票房 through its former name. Once another place bears the name
// 账房, that one is listed instead, and 票房 drops out.
it('names a renamed place as the script still does, unless another one is called so by now', () => {
  const place = (id: string, name: string, formerNames?: string[]) => ({ id, name, formerNames })
  const told = (...places: unknown[]) =>
    buildEpisodeContext(
      aProject(),
      aWorkspace({ chapters: [aChapter()], sceneLocations: places as never }),
      { chapter: aChapter(), text: '1-1 夜 内 账房\n苏荷：谁？' },
      {},
    ).scriptSplitEpisodeAssets
  expect(told(place('s', '票房', ['账房']))).toEqual([{ kind: 'scene', name: '票房', formerNames: ['账房'] }])
  expect(told(place('s', '票房', ['账房']), place('t', '账房'))).toMatchObject([{ name: '账房', formerNames: [] }])
})

// A synopsis or imported front matter would give away the ending, so neither is told. A prologue
// with a scene is, and 第80集 before 第1集 shows that the numbers need not run on.
it.each([
  ['故事梗概', '林晚最后嫁给了沈砚。', '第1集', false],
  ['第1集：导入前置正文', '林晚最后嫁给了沈砚。', '第1集', false],
  ['序', '1-1 日 内 客厅\n林晚：你来了。', '第1集', true],
  ['归来', '林晚推开门。', '第2集', true],
  ['第80集', '林晚推开门。', '第1集', true],
])('tells %s (%j) as the episode before %s: %s', (title, content, next, isTold) => {
  const told = describePreviousEpisode(aChapter({ title, content }), { title: next })
  expect(told !== undefined).toBe(isTold)
})
