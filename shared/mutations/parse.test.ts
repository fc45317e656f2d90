import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { expect, it } from 'vitest'
import { parseWorkspaceMutationBatch } from './parse'

const chapter = {
  schemaVersion: 1,
  mutationId: 'm',
  projectId: 'p',
  entityType: 'chapter',
  entityId: 'c',
  op: 'upsert',
  payload: { title: '' },
  createdAt: '2025-01-01T08:00:00+08:00',
}
const cloudRef = { cloudProjectId: 'p', cloudNodeId: 'n', cloudMediaId: 'm', sha256: 'A'.repeat(64), revision: '2' }
const association = (overrides: object) => ({
  ...chapter,
  entityType: 'chapter_asset_association',
  payload: { chapterId: 'c', overrides: { ...normalizeChapterAssetAssociationOverrides(), ...overrides } },
})

it.each<[unknown, string]>([
  [[], 'mutation 批次大小无效'],
  [Array(501).fill(chapter), 'mutation 批次大小无效'],
  [[chapter, { ...chapter, projectId: 'q' }], '同一批 mutation 必须属于同一项目'],
  [[chapter, { ...chapter, projectId: 'q' }, null], 'mutation 必须是对象'],
  [[{ ...chapter, jobId: 'j', schemaVersion: 2 }], 'mutation 包含未允许字段：jobId'],
  [[{ ...chapter, entityType: 'character' }], '当前仅支持章节增量写入'],
  [[{ ...chapter, payload: { volumeId: 'v' } }], '章节 mutation 包含未允许字段：volumeId'],
  [[{ ...chapter, payload: {} }], '章节 mutation payload 不能为空'],
  [[{ ...chapter, payload: { status: '' } }], '章节字段 status 无效'],
  [[{ ...chapter, payload: { status: '', title: '题'.repeat(2001) } }], '章节字段 title 无效'],
  [[{ ...chapter, baseRevision: 1.5, mutationId: ' ' }], 'mutation baseRevision 无效'],
  [[{ ...association({}), entityId: 'd' }], '单集资产关联 chapterId 无效'],
  [[association({ excludedPropItemIds: undefined })], '章节资产关联字段 excludedPropItemIds 无效'],
  [[association({ temporaryImages: [{ id: 't', name: '图', path: 'a', createdAt: '?' }] })], '单集临时素材时间无效'],
  [[association({ cloudAssetRefs: [{ ...cloudRef, state: '?' }] })], '单集云资产引用状态无效'],
])('refuses batch %#', (batch, message) => {
  expect(() => parseWorkspaceMutationBatch(batch)).toThrow(message)
})

it('normalizes a batch into one that passes again unchanged', () => {
  const overrides = {
    includedCharacterIds: ['a', ' a ', 'b'],
    cloudAssetRefs: [cloudRef, { ...cloudRef, state: '?' }],
    imageOverrides: [{}],
  }
  const batch = parseWorkspaceMutationBatch([
    { ...chapter, mutationId: 7, baseRevision: '3' },
    { ...association(overrides), entityId: ' c ', jobId: 'j' },
  ])
  expect(batch).toMatchObject([
    { mutationId: '7', baseRevision: 3, createdAt: '2025-01-01T00:00:00.000Z', payload: { title: '' } },
    {
      entityId: 'c',
      payload: {
        updatedAt: chapter.createdAt,
        overrides: {
          includedCharacterIds: ['a', 'b'],
          cloudAssetRefs: [{ sha256: 'a'.repeat(64), revision: 2 }],
          imageOverrides: [],
        },
      },
    },
  ])
  expect(parseWorkspaceMutationBatch(batch)).toEqual(batch)
})
