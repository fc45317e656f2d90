import { aWorkspace } from '@shared/testing/builders'
import { describe, expect, it } from 'vitest'
import { assignPropIdentities, findPropIdentityMatches } from './identity'
import { buildPropImagePromptFromProp } from './image-prompt'
import { buildPropIdentityCatalog, mergePropExtractionRecords } from './merge'
import { normalizePropItems } from './normalize'
import type { ExtractedProp, PropIdentityEntry } from './types'

const cite = (snippet: string) => [{ chapterTitle: '第1集', snippet }]

function prop(name: string, fields: Partial<ExtractedProp> = {}): ExtractedProp {
  const texts = {
    type: '道具',
    description: '',
    visualDescription: '',
    storyFunction: '',
    currentState: '',
    firstSeenTitle: '',
  }
  const lists = { aliases: [], chapterTitles: [], tags: [], appearances: [], evidence: [] }
  return { name, ...texts, ...lists, importance: 'minor', confidence: 0.5, ...fields }
}

it('cleans a messy prop, drops links to missing characters and changes nothing the second time', () => {
  const characters = [{ id: 'c2' }]
  const appearances = [...cite('字'.repeat(200)), { snippet: '无出处' }]
  const stored = [
    { id: 'p', name: ' 玉佩 ', characterIds: ['gone', 'c2', 'c2'], appearances, projectId: 'x' },
    { id: 'q' },
  ]
  const props = normalizePropItems(stored, characters)
  expect(props).toMatchObject([
    {
      name: '玉佩',
      type: '道具',
      characterId: 'c2',
      characterIds: ['c2'],
      appearances: cite('字'.repeat(180)),
      projectId: 'x',
    },
  ])
  expect(normalizePropItems(props, characters)).toEqual(props)
})

describe('identities of a step', () => {
  const passage = '他从墙上取下另一把青铜剑，递给了身后的少年。'
  const catalog: PropIdentityEntry[] = [
    {
      id: 'sword',
      existingPropId: 'p1',
      name: '青铜剑',
      aliases: ['《龙渊》'],
      type: '武器',
      description: '',
      evidence: cite('剑在匣中'),
    },
    { id: 'letter', name: '信', aliases: [], type: '文件', description: '' },
  ]
  const assign = (items: ExtractedProp[], known = catalog) =>
    assignPropIdentities(items, known, '这 就是那封信', (index) => `new-${index}`, true)

  it.each([
    ['a specific alias', prop('龙渊'), 'sword'],
    ['a replica', prop('青铜剑', { description: '一件仿品' }), 'new-0'],
    ['another of that name', prop('青铜剑', { evidence: cite(passage) }), 'new-0'],
    ['a class word', prop('信'), 'new-0'],
    ['a class word that continues', prop('信', { evidence: cite('还是原来那封信') }), 'letter'],
    ['a proven claim', prop('青铜剑', { matchedPropId: 'letter', identityEvidence: '这就是那封信' }), 'letter'],
    ['an invented proof', prop('青铜剑', { matchedPropId: 'letter', identityEvidence: '编造' }), 'sword'],
  ])('%s', (_, item, identityId) => {
    const [result] = assign([{ ...item, existingPropId: 'claimed' }])
    expect(result?.identityId).toBe(identityId)
    expect(result?.existingPropId).toBe(identityId === 'sword' ? 'p1' : undefined)
    expect(result?.independentProp).toBe(identityId === 'new-0' ? true : undefined)
    expect(result).not.toHaveProperty('matchedPropId')
  })

  it('trusts a shared passage over the word "another"', () => {
    const known = catalog.map((entry) => ({ ...entry, evidence: cite(`夜深了。${passage}`) }))
    expect(assign([prop('青铜剑', { evidence: cite(passage) })], known)[0]?.identityId).toBe('sword')
  })

  it('keeps namesakes with different descriptions apart and joins equal ones', () => {
    const items = [
      prop('青铜剑', { description: '长' }),
      prop('青铜剑', { description: '短' }),
      prop('虎符'),
      prop('虎符'),
    ]
    expect(assign(items).map(({ identityId }) => identityId)).toEqual(['new-0', 'new-1', 'new-2', 'new-2'])
  })

  it('carries a renamed object into the next catalogue in its old place', () => {
    const next = buildPropIdentityCatalog(catalog, [
      prop('虎符', { identityId: 'n' }),
      prop('龙渊', { identityId: 'sword' }),
      prop('无名'),
    ])
    expect(next).toMatchObject([
      { id: 'sword', existingPropId: 'p1', name: '龙渊', aliases: ['青铜剑'], evidence: cite('剑在匣中') },
      { id: 'letter' },
      { id: 'n' },
    ])
  })

  it('keeps the importance of a known prop when a stored candidate has none', () => {
    const known = catalog.map((entry) => ({ ...entry, importance: 'core' as const }))
    const unrated: ExtractedProp = Object.assign(prop('青铜剑', { identityId: 'sword' }), { importance: '' })
    expect(buildPropIdentityCatalog(known, [unrated])[0]?.importance).toBe('core')
  })
})

it('merges the candidates of one identity', () => {
  const evidence = Array.from({ length: 13 }, (_, index) => cite(String(index + 1))).flat()
  const merged = mergePropExtractionRecords([
    prop('钥匙', {
      identityId: 'a',
      description: '“旧” 钥匙',
      importance: 'core',
      holderName: '林晚',
      evidence: evidence.slice(0, 7),
    }),
    prop('钥匙'),
    prop('钥匙'),
    prop('库房钥匙', {
      identityId: 'a',
      description: '旧钥匙\n\n能开库房',
      holderName: '苏然',
      evidence: evidence.slice(5),
    }),
  ])
  expect(merged).toHaveLength(3)
  expect(merged[0]).toMatchObject({
    name: '库房钥匙',
    aliases: ['钥匙'],
    description: '“旧” 钥匙\n\n能开库房',
    importance: 'core',
    holderName: '苏然',
    evidence: evidence.filter(({ snippet }) => snippet !== '7'),
  })
})

it('a description tells how the thing was at first, and the state what has become of it', () => {
  const merge = (...texts: string[]) =>
    mergePropExtractionRecords(texts.map((description) => prop('白玉圆佩', { identityId: 'a', description })))[0]
  expect(merge('完整的白玉圆佩', '佩上雕着凤纹', '已摔碎成三片', '碎片用金丝修补')).toMatchObject({
    description: '完整的白玉圆佩\n\n佩上雕着凤纹',
    currentState: '碎片用金丝修补',
  })
  // Broken from the beginning.
  expect(merge('断成两截的铁剑', '剑身断成两截，缠着布')?.description).toContain('缠着布')
})

it('preselects a merge target only when it is unmistakable', () => {
  const description = ''
  const seen = (snippet: string) => ({ evidence: [{ chapterTitle: '第1集', snippet }] })
  const line = '△ 林晚攥紧手机，钥匙掉在地上。'
  const entries = [
    { id: 'a', name: '账本', description },
    { id: 'b', name: '虎符', aliases: ['青铜令', '钥匙'], existingPropId: 'p', description },
    { id: 'c', name: '手机', description: '林晚的手机', ...seen(line) },
  ]
  const found = (name: string, more = {}) => findPropIdentityMatches({ name, description, ...more }, entries)
  // What a renamed prop was called, unless it is a word for any such thing.
  expect(found('青铜令')).toEqual({ targetId: 'b', possibleIds: ['b'] })
  expect(found('钥匙')).toEqual({ possibleIds: ['b'] })
  expect(found('账本')).toEqual({ possibleIds: ['a'] })
  expect(found('虎符')).toEqual({ targetId: 'b', possibleIds: ['b'] })
  expect(found('兵符', { existingPropId: 'p' })).toEqual({ targetId: 'b', possibleIds: [] })
  // Any phone may be another one, but not where both were read from the same line.
  expect([line, '沈砚的手机响了，他没有接。'].map((text) => found('手机', seen(text)).targetId)).toEqual([
    'c',
    undefined,
  ])
  expect(found('钥匙', seen(line)).targetId).toBeUndefined()
})

it('orders a toy with tells the time it is from, and no history of the factions', () => {
  const worldviewEntries = ['玄甲军', '天机阁', '时代'].map((title) => ({
    type: '设定',
    title,
    content: `${title}的来历。`.repeat(60),
  }))
  const workspace = aWorkspace({ propItems: [{ id: 'toy', name: '竹蜻蜓' }] })
  const context = { ...workspace, worldviewEntries, profile: null, propUnifiedPrefix: '', referenceCount: 0 }
  const prompt = buildPropImagePromptFromProp(workspace.propItems[0]!, context)
  expect(prompt.match(/^设定：.*$/gm)?.map((line) => [line.slice(3, 5), line.length < 130])).toEqual([['时代', true]])
  // Of a long list, whatever the toy's own text names is heard.
  const village = { type: '地理', title: '槐村', content: '连年饥荒的农家村子。' }
  const entries = [...worldviewEntries, ...worldviewEntries, ...worldviewEntries, village]
  const promptOf = (description: string) =>
    buildPropImagePromptFromProp({ ...workspace.propItems[0]!, description }, { ...context, worldviewEntries: entries })
  const isHumble = (description: string) => promptOf(description).includes('当前道具处于古代、荒年、农家或贫寒语境')
  expect([isHumble('竹片削成。'), isHumble('槐村的孩子削的。')]).toEqual([false, true])
  expect(['竹片削成。', '所选范围未交代道具外观。'].map((text) => promptOf(text).includes('道具说明'))).toEqual([
    true,
    false,
  ])
})
