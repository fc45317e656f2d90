import { aPayload } from '@shared/testing/builders'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { describe, expect, it } from 'vitest'
import { readExplicitCloudDeletes } from './envelope'
import { createEmptyWorkspace, normalizeProjectWorkspaceData } from './normalize'
import { normalizeWorkspacePayload } from './payload'
import { storageErrorMessage } from './storage-error'

const afterStorage = <T>(value: T): T => JSON.parse(JSON.stringify(value))

const messy = {
  stray: 1,
  characterUnifiedPrefix: 7,
  sceneGraphAutoModeEnabled: 'true',
  visualStyleProfile: 'anime',
  worldviewEntries: [{ id: 'a', sortOrder: 5, createdAt: 1e12, own: 1 }, { id: 'b' }, { id: 'c', sortOrder: 0 }, null],
  organizations: [
    { id: 'a', sortOrder: 3 },
    { id: 'b', sortOrder: 3 },
  ],
  characterRelationships: [150, -3, '80', undefined].map((intensity) => ({ intensity })),
  organizationMemberships: [{ id: 7, characterId: 'lin' }],
  inspirationEntries: [{ source: 'AI', tags: [' a ', '', 2, ...'cdefghi'] }],
  plotThreads: [{ title: '信', tags: 'x' }],
  characters: [{ id: 'lin', name: '林晚', sortOrder: 'x' }, {}],
  sceneLocations: [{ id: 'dock', name: ' 码头 ' }],
  propItems: [{ id: 'letter', name: '信', characterId: 'lin' }],
  outlineVolumes: [
    { id: 'v1', title: '第一卷 初遇', workflowDocuments: [{ key: 'findings', content: '卷内' }, { key: 'x' }] },
    { id: 'v2', title: '分卷规划与章节', wordTarget: '80集', summary: '本分卷' },
  ],
  workflowDocuments: ['findings', 'progress'].map((key) => ({ key, content: '项目级' })),
  outlineItems: [
    { id: 'o2', sortOrder: 9, volumeId: 'lost', title: '决裂', status: 'x', summary: '章节摘要：吵架' },
    { id: 'o1', sortOrder: 1, title: '第十二章 重逢', wordTarget: '2500-4000字' },
  ],
  chapters: [{ id: 'c1', summary: ' ', wordTarget: 500, content: '<p>文</p>', own: 1 }, { status: 'own' }],
  chapterVersions: [{ chapterId: 'c1', title: '第5章' }],
  chapterParallelDocuments: [{ chapterId: 'c1' }, { id: 'd', chapterId: 'c1', skillId: 's' }],
  messages: [{ id: 'm', role: 'user', content: '你好' }],
  aiRuns: [
    {
      status: 'x',
      durationMs: -1,
      usage: { promptTokens: '3', totalTokens: 4 },
      output: { text: 1, media: [{}, ...Array(20).fill({ kind: 'x', url: ' u ' })] },
      usedKnowledge: [{ sourceType: 'reference-new' }, { sourceType: 'x' }],
      usedSkills: Array(15).fill('s'),
      finishReason: 'length',
    },
  ],
}

describe('a project workspace', () => {
  it('comes out of a messy novel in shape', () => {
    const workspace = afterStorage(normalizeProjectWorkspaceData(messy))
    const time = '2001-09-09T01:46:40.000Z'
    expect(workspace).not.toHaveProperty('stray')
    expect(workspace).toMatchObject({
      characterUnifiedPrefix: '',
      sceneGraphAutoModeEnabled: false,
      visualStyleProfile: null,
      worldviewEntries: [{ id: 'c' }, { id: 'b' }, { id: 'a', sortOrder: 2, createdAt: time, updatedAt: time, own: 1 }],
      organizations: [{ id: 'a', sortOrder: 0 }, { id: 'b' }],
      characterRelationships: [100, 0, 50, 50].map((intensity) => ({ intensity })),
      organizationMemberships: [{ id: '7' }],
      inspirationEntries: [{ source: 'ai', tags: [...'a2cdefgh'] }],
      plotThreads: [{ status: 'open', tags: [] }],
      propItems: [{ characterIds: ['lin'] }],
      outlineVolumes: [
        { title: '第一卷 初遇', wordTarget: '目标 5万字' },
        { wordTarget: '80集' },
        { id: 'lost', title: '未命名分卷 3' },
      ],
      outlineItems: [
        { id: 'o1', volumeId: 'v1', sortOrder: 0, wordTarget: '2500', summary: '待补充剧情摘要。' },
        { id: 'o2', volumeId: 'lost', status: 'planned' },
      ],
      chapters: [
        {
          volumeId: 'v1',
          summary: '待补充剧情摘要。',
          wordTarget: '500',
          status: 'draft',
          content: '<p>文</p>',
          own: 1,
        },
        { summary: '待补充章节摘要', wordTarget: '3000', status: 'own' },
      ],
      chapterParallelDocuments: [{ id: 'd' }],
      globalAssistantSessions: [{ messages: [{ content: '你好' }] }],
      aiRuns: [
        {
          status: 'success',
          durationMs: 0,
          output: { media: Array(16).fill({ kind: 'image', url: 'u' }) },
          usedKnowledge: [{ sourceType: 'reference-new' }, { sourceType: 'reference-chunk', title: '未命名知识片段' }],
          usedSkills: Array(12).fill('s'),
          finishReason: 'length',
        },
      ],
    })
    expect(workspace.aiRuns[0]?.usage).toEqual({ totalTokens: 4 })
    const [first, second] = workspace.outlineVolumes.map((volume) =>
      volume.workflowDocuments.map(({ content }) => content),
    )
    expect(first).toHaveLength(8)
    expect(first?.slice(1, 3)).toEqual(['卷内', '项目级'])
    expect(second).not.toContain('项目级')
  })

  it('speaks of groups and episodes in a short drama, and leaves the words of the author', () => {
    expect(normalizeProjectWorkspaceData(messy, { projectKind: 'short-drama' })).toMatchObject({
      outlineVolumes: [
        { title: '第一卷 初遇', wordTarget: '60集' },
        { title: '分卷规划与章节', wordTarget: '80集', summary: '本分卷' },
        { title: '未命名分组 3', summary: '用于承接微短剧分集结构、付费卡点和连续钩子。' },
      ],
      outlineItems: [
        { title: '第12集：重逢', wordTarget: '1800' },
        { title: '第2集：决裂', summary: '章节摘要：吵架' },
      ],
      chapters: [{ title: '第1集：开篇', summary: '待补充分集集纲', wordTarget: '600' }, { title: '第2集：开篇' }],
      chapterVersions: [{ title: '第5集：开篇' }],
    })
  })

  it.each(['novel', 'short-drama'])('stays as it is at the second pass of a %s', (projectKind) => {
    const before = structuredClone(messy)
    const junk = [null, 7, 'x', [null, 7, {}], { id: {} }].map((value) =>
      Object.fromEntries(Object.keys(createEmptyWorkspace()).map((name) => [name, value])),
    )
    for (const stored of [messy, undefined, ...junk]) {
      const once = afterStorage(normalizeProjectWorkspaceData(stored, { projectKind }))
      expect(afterStorage(normalizeProjectWorkspaceData(once, { projectKind }))).toEqual(once)
    }
    expect(messy).toEqual(before)
  })

  it('keeps records that share an id apart, and leaves the id to the first', () => {
    const twins = [{ id: 'x' }, { id: 'x' }, { id: 'x-at-1' }]
    const lists = ['outlineVolumes', 'outlineItems', 'chapters', 'characters', 'globalAssistantSessions'] as const
    const workspace = normalizeProjectWorkspaceData(Object.fromEntries(lists.map((name) => [name, twins])))
    for (const name of lists) expect(workspace[name].map(({ id }) => id)).toEqual(['x', 'x-at-1-at-1', 'x-at-1'])
  })

  it('leaves a prologue its number, and numbers a version by its episode', () => {
    const chapters = ['第0集 楔子', '第1集：雨', '重逢'].map((title, index) => ({ id: `c${index}`, title }))
    const chapterVersions = [{ chapterId: 'c2', title: '重逢' }]
    expect(normalizeProjectWorkspaceData({ chapters, chapterVersions }, { projectKind: 'short-drama' })).toMatchObject({
      chapters: [{ title: '第0集：楔子' }, { title: '第1集：雨' }, { title: '第3集：重逢' }],
      chapterVersions: [{ title: '第3集：重逢' }],
    })
  })

  it('starts with one volume, one session and no prefixes', () => {
    expect(createEmptyWorkspace({ sceneUnifiedPrefix: 'B' })).toMatchObject({
      sceneUnifiedPrefix: '',
      outlineVolumes: [{ title: '故事开端' }],
      globalAssistantSessions: [{}],
      fusionWorkspace: null,
    })
  })
})

describe('a payload', () => {
  const legacy = {
    projects: [{ id: 'a' }, { id: 'b' }, { id: 'c' }, { id: 'b' }],
    chapters: [{ id: 'c1', content: '文' }],
    characters: [{ name: '林晚' }],
  }

  it.each([
    ['b', [0, 1, 0]],
    [undefined, [1, 0, 0]],
    ['deleted', [1, 0, 0]],
  ])('of the single-project form gives its records to the selection %s', (selectedProjectId, counts) => {
    const workspaces = Object.values(
      normalizeWorkspacePayload({ ...legacy, selectedProjectId, workspaces: null }).workspaces,
    )
    expect(workspaces.map(({ chapters }) => chapters.length)).toEqual(counts)
    expect(workspaces.map(({ characters }) => characters.length)).toEqual(counts)
    const ids = workspaces.flatMap((workspace) => [...workspace.outlineVolumes, ...workspace.globalAssistantSessions])
    expect(new Set(ids.map(({ id }) => id)).size).toBe(6)
  })

  it('keeps its known members and unlisted workspaces, and survives storage unchanged', () => {
    const payload = normalizeWorkspacePayload({
      stray: 1,
      __cloudSyncGeneration: '4',
      __chapterWordCounts: { a: -1, b: '12', c: 0 },
      projects: [{ id: 'a', projectKind: 'short-drama' }, { id: 'empty' }],
      workspaces: { a: messy, unlisted: messy },
      knowledgeDocuments: [{ id: 'k' }],
      referenceWorks: [{ analysis: {} }],
    })
    expect(payload).toMatchObject({ theme: 'ocean', selectedProjectId: 'a', __cloudSyncGeneration: 4 })
    expect(payload.__chapterWordCounts).toEqual({ c: 0 })
    expect(payload).not.toHaveProperty('stray')
    expect(Object.keys(payload.workspaces)).toEqual(['a', 'unlisted'])
    expect(normalizeWorkspacePayload(afterStorage(payload))).toEqual(payload)
  })

  it('is normalized again only where it changed', () => {
    const payload = aPayload({ chapters: [{ title: '第1章：雨' }] })
    expect(normalizeWorkspacePayload(payload)).toBe(payload)
    expect(normalizeWorkspacePayload({ ...payload, theme: 'ink' }).workspaces.p1).toBe(payload.workspaces.p1)
    const asDrama = normalizeWorkspacePayload({ ...payload, projects: [{ id: 'p1', projectKind: 'short-drama' }] })
    expect(asDrama.workspaces.p1?.chapters[0]?.title).toBe('第1集：雨')
  })

  it('carries at most 500 complete deletions', () => {
    const entry = { projectId: ' p ', entityType: 'chapter', entityId: 'c' }
    const deletes = readExplicitCloudDeletes({
      __explicitCloudDeletes: [{ ...entry, entityId: '' }, ...Array(600).fill(entry)],
    })
    expect(deletes).toEqual(Array(499).fill({ ...entry, projectId: 'p' }))
  })

  it('of a generated library has bodies of the promised length', () => {
    const library = createLargeWorkspace({ books: 5, chaptersPerBook: 2, charactersPerChapter: 1234 })
    expect(getChapterCharacterCount(library.workspaces['book-4']?.chapters[1]?.content)).toBe(1234)
    expect(normalizeWorkspacePayload(afterStorage(library))).toEqual(library)
  })
})

it.each([
  [new Error('ebusy: rmdir'), '部分文件仍被占用，请关闭相关文件后重试。'],
  [new Error('EPERM: unlink'), '部分文件暂时无法访问，请检查目录权限后重试。'],
  ['write ENOSPC', '磁盘可用空间不足，请先释放一些空间后重试。'],
  [new Error('database or disk is full'), '磁盘可用空间不足，请先释放一些空间后重试。'],
  [' eperm EBUSYX ', 'eperm EBUSYX'],
  ['x'.repeat(181), '本机存储操作未完成，请在存储空间中重试。'],
  [undefined, '本机存储操作未完成，请在存储空间中重试。'],
])('tells storage error %#', (error, sentence) => {
  expect(storageErrorMessage(error)).toBe(sentence)
})
