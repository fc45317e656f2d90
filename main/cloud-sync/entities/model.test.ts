import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { cloudEntityToPatch, entitiesSemanticallyMatch, patchToCloudEntity, toDeletedEntity, toEntity } from './model'

const entity = (entityType: string, payload: unknown) =>
  toEntity({ projectId: 'p1', entityType, entityId: 'x', payload, updatedAt: '2025-03-01T00:00:00.000Z' })

it('peers agree on the hash of a payload, whatever the order and the gaps of its members', () => {
  const text = '{"b":1,"c":[null,2],"名":"雾"}'
  const expected = createHash('sha256').update(text).digest('hex')
  expect(entity('character', { 名: '雾', c: [undefined, 2], a: undefined, b: 1 }).payloadHash).toBe(expected)
})

describe('a payload travels without', () => {
  it.each([
    ['secrets and caches', { apiKey: 'k', x: [{ accessToken: 't', api_key: 'k' }], localCachePath: 'c' }, { x: [{}] }],
    [
      'embedded pictures',
      { cover: 'data:image/png;base64,AAAA', note: 'data: 见附录, 第二页' },
      { cover: '', note: 'data: 见附录, 第二页' },
    ],
    [
      'paths of this device',
      { a: '/home/me/a.png', b: ['C:\\a.png', 'file:///a', '\\\\nas\\a'] },
      { a: '', b: ['', '', ''] },
    ],
  ])('%s', (_, payload, expected) => expect(entity('character', payload).payload).toEqual(expected))

  it('and with everything that an author wrote', () => {
    const payload = { x_api_key: '1', path: 'assets/projects/p1/a.png', body: '/home/me\n下一行', chat: '/SKILL 改写' }
    expect(entity('chapter', payload).payload).toEqual(payload)
  })
})

it.each([
  ['character', { name: '林晚', sortOrder: 1, updatedAt: '1' }, { name: '林晚', sortOrder: 2, updatedAt: '2' }, true],
  ['worldview_entry', { sortOrder: 1 }, { sortOrder: 2 }, false],
  ['chapter', { content: '雾', humanizedContent: '', assetAssociationOverrides: {} }, { content: '雾' }, true],
  ['chapter', { humanizedContent: '改写' }, {}, false],
  ['project', { title: '雾', wordCount: '1 字', lastEdited: '1' }, { title: '雾', wordCount: '2 字' }, true],
])('two versions of a %s mean the same, or not: %#', (type, local, remote, isSame) => {
  expect(entitiesSemanticallyMatch(entity(type, local), entity(type, remote))).toBe(isSame)
  expect(entitiesSemanticallyMatch(entity(type, local), toDeletedEntity(entity(type, remote)))).toBe(false)
})

it('an association is sent under its own chapter, and comes back as it went', () => {
  const change = cloudEntityToPatch(entity('chapter_asset_association', { chapterId: 'another', overrides: {} }))
  expect(change).toMatchObject({ op: 'upsert', payload: { chapterId: 'x' } })
  expect(cloudEntityToPatch(patchToCloudEntity({ ...change, payloadHash: '' }))).toEqual(change)
})
