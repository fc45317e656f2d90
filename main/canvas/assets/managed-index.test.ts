/*
 * Tests how the workspace's media are merged into one index, and how a chapter's media are picked
 * from it. The files exist only as paths in built workspaces, as nothing here reads a file. What
 * is compared is mostly labels, entity ids and appearances in the order of the index, so a change
 * in the order of the candidates shows up here as well.
 */
import { vqCanvasAssetReferenceSchema } from '@shared/canvas/asset-reference'
import { aChapter, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { managedAssetsForChapter } from './episode-assets'
import { createManagedAssetIndexes } from './managed-index'

const image = (name: string) => `assets/projects/p1/characters/hero/${name}.png`
const temporary = (id: string, path: string) => ({ id, name: id, path, createdAt: '2026-01-01T00:00:00.000Z' })
/**
 * Each call starts with an empty cache, so no index comes from an earlier call.
 */
const indexOf = (workspace: ReturnType<typeof aWorkspace>) => createManagedAssetIndexes()('p1', workspace)

it('lists every file of a project once, with all that it shows', () => {
  const chapterFolder = 'assets/projects/p1/episodes'
  // The face is a card picture, a picture of the base look, the avatar and a scene picture, and
  // all of that has to end in one record. The picture young is listed twice in one look and once
  // more in another.
  const workspace = aWorkspace({
    characters: [
      {
        id: 'hero',
        name: '林舟',
        characterImages: [image('face'), image('coat')],
        appearanceVariants: [
          { id: 'young', name: '少年', isBase: true, images: [image('face'), image('young'), image('young')] },
          { id: 'wet', name: '', images: [image('young'), image('coat')] },
        ],
        avatar: image('face'),
        voiceReference: { audioPath: 'assets/projects/p1/characters/hero/voices/v.wav' },
      },
      { id: 'plain', name: '单雄', characterImages: [image('plain')], avatar: 'linear-gradient(red, blue)' },
    ],
    sceneLocations: [{ id: 'quay', name: '码头', sceneImages: [image('face')] }],
    chapters: [
      aChapter({
        assetAssociationOverrides: {
          temporaryImages: [
            temporary('own', `${chapterFolder}/c1/own.png`),
            temporary('misc', 'assets/projects/p1/misc/misc.png'),
            temporary('foreign', `${chapterFolder}/c2/foreign.png`),
          ],
        } as never,
      }),
    ],
  })
  const { assets, byId } = indexOf(workspace)
  for (const asset of assets) vqCanvasAssetReferenceSchema.parse(asset)

  // A file keeps the label under which it was listed first, so the face stays with 林舟 though the
  // quay uses it too. The gradient is a colour and gives no asset, and foreign is left out because
  // it lies in the folder of another chapter, c2.
  expect(assets.map(({ kind, category, label, graphEntityIds }) => [kind, category, label, graphEntityIds])).toEqual([
    ['image', 'character', '角色 · 林舟', ['hero', 'quay']],
    ['image', 'character', '角色 · 林舟', ['hero']],
    ['image', 'character', '角色外观 · 林舟', ['hero']],
    ['audio', 'character', '角色声音 · 林舟', ['hero']],
    ['image', 'character', '角色 · 单雄', ['plain']],
    ['image', 'other', 'own', ['own']],
    ['image', 'other', 'misc', ['misc']],
  ])
  const appearances = assets.map(({ characterAppearances = [] }) =>
    characterAppearances.map(({ appearanceName, role }) => `${role} ${appearanceName}`),
  )
  // The coat is in the card's list but belongs to the second look, so it must not get the base
  // look as well. The repeated picture names 少年 just once. The voice names no look, since none
  // besides the base is a child's.
  expect(appearances.slice(0, 5)).toEqual([
    ['appearance 少年', 'avatar 头像'],
    ['appearance 形象 2'],
    ['appearance 少年', 'appearance 形象 2'],
    [],
    ['unassigned 普通图片'],
  ])
  // Aliases hold the name, its pinyin, the initials and the pinyin of a look that the picture
  // shows.
  expect(assets[0]?.searchAliases).toEqual(expect.arrayContaining(['林舟', 'linzhou', 'lz', 'shaonian']))
  // As a surname 单 is read shan, not dan.
  expect(assets[4]?.searchAliases).toContain('shanxiong')
  expect(byId.get(assets[2]!.assetId)?.source).toBe(image('young'))
})

it('names the looks that a voice speaks for, where the card has one of a child', () => {
  const voiceReference = { audioPath: 'assets/projects/p1/characters/hero/voices/v.wav' }
  // Builds a card whose third look varies, and returns only the record of the voice.
  const voiceWith = (kind: string, name: string) => {
    const appearanceVariants = [
      { id: 'base', name: '基础形象', kind: 'base', isBase: true },
      { id: 'bride', name: '婚纱', kind: 'costume', images: [image('bride')] },
      { id: 'other', name, kind, images: [image('other')] },
    ]
    const { assets } = indexOf(
      aWorkspace({ characters: [{ id: 'hero', name: '林晚', appearanceVariants, voiceReference }] }),
    )
    for (const asset of assets) vqCanvasAssetReferenceSchema.parse(asset)
    return assets.find((asset) => asset.kind === 'audio')
  }
  // The look of an eight-year-old is left out and the two others are named. The base is yielded
  // twice by the candidates, once ahead of the loop and once in it, and must still appear once.
  expect(voiceWith('age', '八岁')?.characterAppearances?.map(({ appearanceId }) => appearanceId)).toEqual([
    'base',
    'bride',
  ])
  // This is 婚纱 in pinyin: the voice names that look, but a search for the look should not bring up
  // the voice.
  expect(voiceWith('age', '八岁')?.searchAliases).not.toContain('hunsha')
  expect(voiceWith('age', '幼年')?.characterAppearances).toHaveLength(2)
  expect(voiceWith('costume', '童年')?.characterAppearances).toHaveLength(2)
  // Neither a child's festival in the name of a dress, nor a span of years, nor an age on a look
  // of kind form makes a child's look. The field is then undefined and not an empty list, as it is
  // created with the first appearance.
  expect(voiceWith('costume', '儿童节礼服')?.characterAppearances).toBeUndefined()
  expect(voiceWith('age', '三年后')?.characterAppearances).toBeUndefined()
  expect(voiceWith('form', '八岁')?.characterAppearances).toBeUndefined()
})

it('is built anew only when a medium has changed, and keeps the ids', () => {
  const read = createManagedAssetIndexes()
  const workspace = aWorkspace({ propItems: [{ id: 'bell', name: '铜铃', propImages: [image('bell')] }] })
  const index = read('p1', workspace)
  const [bell] = workspace.propItems
  // A new workspace object with a new alias and a chapter without added images: nothing of this is
  // in the revision, so the very same index has to come back.
  const saved = { ...workspace, propItems: [{ ...bell!, aliases: ['铃'] }], chapters: [aChapter()] }
  expect(read('p1', saved)).toBe(index)
  // The name is part of the revision, so a rename builds anew. The id is hashed from project, kind
  // and path, and stays.
  const renamed = read('p1', { ...workspace, propItems: [{ ...bell!, name: '铜钟' }] })
  expect(renamed.assets[0]).toMatchObject({ label: '道具 · 铜钟', assetId: index.assets[0]!.assetId })
})

it('picks the media of an episode by entity, by name and by what was added to it', () => {
  // All 130 share one picture, which makes one asset with more users than its record can name. Its
  // label comes from the first of them, p0.
  const props = Array.from({ length: 130 }, (_, index) => ({
    id: `p${index}`,
    name: `杂物${index}号`,
    propImages: [image('shared')],
  }))
  const workspace = aWorkspace({
    characters: [
      { id: 'lin', name: '林', characterImages: [image('lin')] },
      { id: 'twin', name: '林 · 少年', characterImages: [image('young')] },
      {
        id: 'zhao',
        name: '赵九',
        tags: [{ label: '别名：九爷' }],
        formerNames: ['小九'],
        characterImages: [image('zhao')],
      },
    ],
    propItems: props,
    sceneLocations: ['own', 'other'].map((id) => ({ id, name: '卧室', sceneImages: [image(id)] })),
    chapters: [
      aChapter({
        assetAssociationOverrides: {
          includedCharacterIds: ['lin'],
          temporaryImages: [temporary('own', 'assets/projects/p1/episodes/c1/own.png')],
        } as never,
      }),
      aChapter({ id: 'c2', assetAssociationOverrides: {} as never }),
      aChapter({ id: 'c3', assetAssociationOverrides: { excludedSceneLocationIds: ['other'] } as never }),
    ],
  })
  // The text is wrapped in a tag because chapter bodies are editor content, not plain text.
  const labelsOf = (chapterId: string, text: string) =>
    managedAssetsForChapter(indexOf(workspace), workspace, chapterId, `<p>${text}</p>`).map(({ label }) => label)

  // The text names nobody: 林 comes in by its included id, 林 · 少年 through the start of its label,
  // and own as an image added to the chapter.
  expect(labelsOf('c1', '夜深了。')).toEqual(['角色 · 林', '角色 · 林 · 少年', 'own'])
  // The picture names 128 of its props, and this is the last one.
  expect(labelsOf('c2', '赵九拿起杂物129号。')).toEqual(['角色 · 赵九', '道具 · 杂物0号'])
  // One name is from a tag and the other from the former names; both must lead to the card.
  for (const text of ['九爷不说话。', '小九不说话。']) expect(labelsOf('c2', text)).toEqual(['角色 · 赵九'])
  // Both scenes have the same name, so the excluded one would come back by its label if exclusion
  // were not tested first.
  expect(labelsOf('c3', '卧室里没有灯。')).toEqual(['场景 · 卧室'])
  expect(labelsOf('gone', '')).toEqual([])
})
