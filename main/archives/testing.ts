import {
  aChapter,
  aCharacter,
  aKnowledgeDocument,
  anOutlineItem,
  aParallelDocument,
  aPayload,
  aProject,
  aVersion,
} from '@shared/testing/builders'
import { isRecord } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'

export const PORTRAIT = 'assets/projects/p1/characters/hero/1.png'
const VOICE = 'assets/projects/p1/characters/hero/voices/1.wav'
const COVER = 'assets/projects/p1/covers/1.png'
const VIEW = 'assets/projects/p1/scenes/pier/1.png'

/** Below the data folder. */
export const BOOK_FILES = {
  [PORTRAIT]: 'portrait',
  [VOICE]: 'voice',
  [COVER]: 'cover',
  [VIEW]: 'view',
  'assets/projects/p1/misc/unnamed.bin': 'named by no record',
  'reference-novels/w1.txt': 'reference text',
}

/** The project `p1` with something of every kind, and a reference work that it has chosen. */
export function aFullBook(chapterCount = 12): WorkspacePayload {
  const chapters = Array.from({ length: chapterCount }, (_, index) =>
    aChapter({
      id: `c${index + 1}`,
      title: `第${index + 1}章：夜渡`,
      content: `<p>正文<strong>${index + 1}</strong></p>`,
      humanizedContent: index === 1 ? '去AI的正文' : '',
      outlineItemId: index === 0 ? 'o1' : '',
    }),
  )
  const voice = { id: 'voice', audioPath: VOICE }
  const ofWork = { sourceType: 'reference-chunk' as const, projectId: '', metadata: { referenceWorkId: 'w1' } }
  return aPayload(
    {
      chapters,
      outlineItems: [anOutlineItem()],
      chapterVersions: [aVersion({ id: 'version' })],
      chapterParallelDocuments: [aParallelDocument({ id: 'storyboard' })],
      characters: [
        { ...aCharacter({ id: 'hero', characterImages: [PORTRAIT] }), voiceReference: voice },
        aCharacter({ id: 'rival', name: '苏然' }),
      ],
      organizations: [{ id: 'guild', name: '船帮' }],
      organizationMemberships: [{ id: 'member', characterId: 'rival', organizationId: 'guild' }],
      characterRelationships: [{ id: 'feud', fromCharacterId: 'hero', toCharacterId: 'rival', type: '宿敌' }],
      sceneFamilies: [{ id: 'harbour', name: '雾港' }],
      sceneLocations: [{ id: 'pier', name: '码头', familyId: 'harbour', sceneImages: [VIEW] }],
      propItems: [{ id: 'ledger', name: '账本' }],
      inspirationEntries: [{ id: 'idea', title: '缺页', content: '账本少了一页' }],
      plotThreads: [{ id: 'thread', title: '谁撕的', openedInChapterId: 'c1' }],
    },
    {
      projects: [aProject({ cover: COVER, selectedReferenceWorkIds: ['w1'] })],
      referenceWorks: [{ id: 'w1', title: '参考书' }],
      knowledgeDocuments: [
        aKnowledgeDocument({ id: 'fact', createdAt: '2025-03-02T08:00:00.000Z', metadata: { chapterId: 'c1' } }),
        aKnowledgeDocument({ id: 'chunk', createdAt: '2025-03-01T08:00:00.000Z', ...ofWork }),
      ],
    },
  )
}

/** With each id, in paths too, replaced by the number of its first appearance: equal for a faithful copy. */
export function withNumberedIds(value: unknown): unknown {
  const ids = new Map<string, string>()
  const text = JSON.stringify(value, (_, member) => {
    if (isRecord(member) && typeof member.id === 'string' && !ids.has(member.id)) ids.set(member.id, `#${ids.size}`)
    return member
  })
  return JSON.parse(text.replace(/(?<=["/])[\w-]+(?=["/])(?!":)/g, (word) => ids.get(word) ?? word))
}
