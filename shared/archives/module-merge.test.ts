import {
  aChapter,
  aCharacter,
  anOutlineItem,
  aParallelDocument,
  aVersion,
  aVolume,
  aWorkspace,
} from '@shared/testing/builders'
import type { ImportMode } from '@shared/transfer/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { expect, test } from 'vitest'
import { JSON_MODULE_COLLECTIONS, type MaterialModule } from './json-envelope'
import { withoutMissingFiles } from './missing-files'
import { mergeModule, prepareModuleImport } from './module-merge'

const SOURCE = aWorkspace({
  outlineVolumes: [aVolume(), aVolume({ id: 'v2', title: '下卷' })],
  outlineItems: [anOutlineItem()],
  chapters: [
    aChapter({ content: '<p><strong>粗</strong></p>', humanizedContent: '去AI', outlineItemId: 'o1' }),
    aChapter({ id: 'c2', volumeId: 'v2', title: '尾声' }),
  ],
  chapterVersions: [aVersion()],
  chapterParallelDocuments: [aParallelDocument()],
  characters: [aCharacter({ id: 'hero' }), aCharacter({ id: 'rival', name: '苏然' })],
  organizations: [{ id: 'guild', name: '船帮' }],
  organizationMemberships: [{ characterId: 'rival', organizationId: 'guild' }],
  characterRelationships: [{ fromCharacterId: 'hero', toCharacterId: 'rival' }],
  sceneFamilies: [{ id: 'harbour', name: '雾港' }],
  sceneLocations: [{ id: 'pier', name: '码头', familyId: 'harbour' }],
  propItems: [{ id: 'ledger', name: '账本' }],
  inspirationEntries: [{ title: '缺页' }, { title: '缺页' }],
})

/** Its volume and its chapter have the titles of the source's first ones. */
const OTHER = aWorkspace({
  outlineVolumes: [aVolume({ id: 'own-volume' })],
  chapters: [aChapter({ id: 'own', volumeId: 'own-volume', content: '<p>自己的</p>' })],
})

function imported(module: MaterialModule, held: ProjectWorkspace, mode: ImportMode, data: object = SOURCE) {
  const records = prepareModuleImport(module, data, held, mode, 'novel')
  return mergeModule(module, held, records, { projectKind: 'novel', storedCharacterCount: () => 0 })
}

const MODULES = ['characters', 'scenes', 'props', 'outline', 'inspiration', 'relations', 'chapters'] as const

test.each(MODULES)(
  '%s: a copy adds every record under a new id, and an overwrite after it changes nothing',
  (module) => {
    const copied = imported(module, OTHER, 'copy')
    for (const name of JSON_MODULE_COLLECTIONS[module]) {
      expect(copied[name]).toHaveLength(OTHER[name].length + SOURCE[name].length)
      for (const { id } of SOURCE[name]) expect(JSON.stringify(copied)).not.toContain(`"${id}"`)
    }
    expect(imported(module, copied, 'overwrite')).toEqual(copied)
  },
)

test('an overwrite keeps ids, pictures and the replaced text', () => {
  const characterImages = ['assets/projects/p2/characters/mine/1.png']
  const held = {
    ...OTHER,
    characters: [aCharacter({ id: 'mine', role: '旧', characterImages })],
    chapterParallelDocuments: [aParallelDocument({ id: 'board', chapterId: 'own', content: '我改过的镜头' })],
  }
  const { characters, characterRelationships } = imported('relations', held, 'overwrite')
  expect(characters).toMatchObject([{ id: 'mine', role: '', characterImages }, { name: '苏然' }])
  expect(characterRelationships).toMatchObject([{ fromCharacterId: 'mine', toCharacterId: characters[1]?.id }])

  const book = imported('chapters', held, 'overwrite')
  expect(book).toMatchObject({
    chapters: [
      { id: 'own', content: '<p><strong>粗</strong></p>', humanizedContent: '去AI', outlineItemId: '' },
      { volumeId: book.outlineVolumes[1]?.id },
    ],
    chapterVersions: [{ chapterId: 'own', content: '<p>自己的</p>' }, { chapterId: 'own' }],
    chapterParallelDocuments: [
      { id: 'board', chapterId: 'own', content: SOURCE.chapterParallelDocuments[0]?.content },
      { chapterId: 'own', content: '我改过的镜头' },
    ],
  })
  expect(imported('chapters', held, 'overwrite', { chapters: [{ title: '第1章：开篇' }] }).chapters).toEqual(
    held.chapters,
  )
})

test('a character whose name an older file brings back is still found by the newer one', () => {
  const held = { ...SOURCE, characters: [aCharacter({ id: 'rival', name: '顾澜', formerNames: ['苏然'] })] }
  const [rival] = imported('characters', held, 'overwrite').characters
  expect(rival).toMatchObject({ id: 'rival', name: '苏然', formerNames: ['顾澜'] })
})

test('a chapter and a plot that were deleted come back between their neighbours', () => {
  const titles = ['归航', '雾港', '账本']
  const bookOf = (kept: readonly string[]) =>
    aWorkspace({
      outlineVolumes: [aVolume()],
      chapters: kept.map((title) => aChapter({ id: title, title })),
      outlineItems: kept.map((title) => anOutlineItem({ id: title, title })),
    })
  const held = bookOf(['归航', '账本'])
  expect(imported('chapters', held, 'overwrite', bookOf(titles)).chapters.map(({ title }) => title)).toEqual(titles)
  expect(imported('outline', held, 'overwrite', bookOf(titles)).outlineItems.map(({ title }) => title)).toEqual(titles)
})

test('a character from another machine comes without the pictures and voices that stayed there', () => {
  const pathIn = (projectId: string) => `assets/projects/${projectId}/characters/hero/1.png`
  const voiceReference = { audioPath: 'assets/projects/elsewhere/characters/hero/voices/1.wav' }
  const hero = { id: 'hero', name: '林晚', characterImages: ['elsewhere', 'here'].map(pathIn), voiceReference }
  const data = withoutMissingFiles({ characters: [hero] }, new Set(['here']))
  const { characters } = prepareModuleImport('characters', data, OTHER, 'copy', 'novel')
  expect(characters).toMatchObject([{ name: '林晚', characterImages: [pathIn('here')], voiceReference: null }])
})
