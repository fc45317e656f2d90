/*
 * Checks how observations from reading cards become a list of entities: first by pairwise identity
 * decisions, then by an identity judge asked in rounds, then by registrars that answer with groups
 * of numbered refs. The answers a model would give are written by hand or derived from the prompt,
 * so several tests also pin down what a prompt shows. The small registry built first is shared by
 * the decision tests and the last registrar tests, which address its mentions and entities by
 * position, so a change to its cards shifts them. The other tests build books of their own.
 */
import { describe, expect, it } from 'vitest'
import { FORTY_CHAPTERS, PEOPLE_OF_FORTY_CHAPTERS, peopleFound } from '../../testing/forty-chapters'
import type { ModelPrompt } from '../content-errors'
import { createCast } from '../integration/cast'
import { cardsOf, failureOf, MODEL, SCOPE } from '../testing'
import { buildEntityRegistry } from './build'
import { applyRegistryDecisions } from './decisions'
import { collectTansyRegistry, finishTansyRegistry, planTansyRegistryMerges, registryPartsOf } from './merging'
import {
  buildTansyRegistryPrompt,
  materializeTansyRegistry,
  planTansyRegistry,
  readTansyRegistryEvidence,
} from './registrar'
import { judgeRegistry, type RegistryJudgement } from './rounds'

/**
 * Mentions follow the cards, characters before props: 0 is 林晚, 1 铜钥匙, 2 晚儿, 3 the 林晚 of the third
 * card, 4 大黄. Building leaves all five apart, so a merge seen below comes from a decision or a
 * group.
 */
const cards = cardsOf(
  { characters: [{ name: '林晚', form: 'human' }], props: ['铜钥匙'] },
  { characters: [{ name: '晚儿', aliases: ['林晚'] }] },
  { characters: ['林晚', { name: '大黄', form: 'animal' }] },
)
const registry = buildEntityRegistry(cards, SCOPE)
const ids = registry.entities.map(({ id }) => id)

describe('identity decisions', () => {
  // The numbers are positions in the shared mentions. By default the evidence of both ends is
  // cited, as a same requires; a case passes its own proofs to break that rule.
  function decide(from: number, relation: string, to: number, proofs = [from, to]) {
    const [fromMentionId, toMentionId] = [from, to].map((at) => registry.mentions[at]?.id)
    const evidenceIds = proofs.flatMap((at) => registry.mentions[at]?.evidenceIds)
    return { fromMentionId, toMentionId, relation, evidenceIds, reason: '依据' }
  }

  it('merge along a chain, to the same entity in any order', () => {
    // Nothing links mentions 0 and 3 directly; they meet through 2.
    const decisions = [decide(0, 'same', 2), decide(3, 'same', 2)]
    const { entities } = applyRegistryDecisions(registry, { decisions })
    expect(entities).toMatchObject([{ name: '林晚', aliases: ['晚儿'] }, { name: '铜钥匙' }, { name: '大黄' }])
    expect(applyRegistryDecisions(registry, { decisions: decisions.toReversed() }).entities).toEqual(entities)
  })

  // By position: 0 and 1 differ in kind; the evidence of 3 belongs to neither 0 nor 2; citing 0
  // alone leaves 2 unproven; 0 is human and 4 an animal. The last two rows hold one contradiction
  // in two orders: 0 same 2 and 2 same 3 make 0 and 3 one, against the explicit different.
  it.each([
    ['INVALID_IDENTITY_PAIR', [decide(0, 'same', 1)]],
    ['UNKNOWN_IDENTITY_EVIDENCE', [decide(0, 'different', 2, [3])]],
    ['MISSING_IDENTITY_PROOF', [decide(0, 'same', 2, [0])]],
    ['INCOMPATIBLE_FORM', [decide(0, 'same', 4)]],
    ['IDENTITY_CONTRADICTION', [decide(0, 'same', 2), decide(2, 'same', 3), decide(0, 'different', 3)]],
    ['IDENTITY_CONTRADICTION', [decide(0, 'different', 3), decide(0, 'same', 2), decide(2, 'same', 3)]],
  ])('are refused with %s', (code, decisions) => {
    expect(failureOf(() => applyRegistryDecisions(registry, { decisions }))).toBe(code)
  })
})

describe('the identity judge', () => {
  const book = cardsOf(...Array.from({ length: 12 }, () => ({ characters: ['林晚'] })))
  const material = (prompt: ModelPrompt) => JSON.parse(prompt.user)
  // Plays a model that sees one person throughout. The slice shifts positions by one, so
  // mentions[at] is the predecessor of to, and n mentions give n - 1 decisions. It reads whatever
  // prompt it gets, repairs included.
  function chain(prompt: ModelPrompt) {
    const mentions: { id: string; evidenceIds: string[] }[] = material(prompt).mentions
    return mentions.slice(1).map((to, at) => {
      const ends = { fromMentionId: mentions[at]?.id, toMentionId: to.id }
      return { ...ends, relation: 'same', evidenceIds: [...mentions[at]!.evidenceIds, ...to.evidenceIds], reason: '同' }
    })
  }
  const judge = (given: Partial<RegistryJudgement>) =>
    judgeRegistry({
      registry: buildEntityRegistry(book, SCOPE),
      cards: book,
      hasAssetGoals: true,
      // Twelve mentions at five a request, with one shared between neighbouring slices, make three
      // rounds: 1 to 5, 5 to 9 and 9 to 12.
      fits: (prompt) => material(prompt).mentions.length <= 5,
      ask: async (prompt) => ({ decisions: chain(prompt) }),
      onProgress: () => {},
      ...given,
    })

  it('joins a hero across rounds, and pays for no finished round again after a failure', async () => {
    let saved: unknown
    const firstAsked: string[] = []
    async function ask(prompt: ModelPrompt) {
      // The new length is returned by push, so the second request of the whole test fails, which
      // is round two of the first attempt.
      if (firstAsked.push(material(prompt).mentions[0].id) === 2) throw new Error('断线')
      return { decisions: [{ fromMentionId: '@m99', toMentionId: '@m1' }, ...chain(prompt)] }
    }
    await expect(judge({ ask, onProgress: (kept) => (saved = JSON.parse(JSON.stringify(kept))) })).rejects.toThrow(
      '断线',
    )
    const judged = await judge({ ask, saved })
    expect(firstAsked).toEqual(['@m1', '@m5', '@m5', '@m9'])
    expect(judged.entities).toHaveLength(1)
    expect(judged.protocolIssues).toHaveLength(3)
  })

  // From request number mendsAt on, the first pair is answered correctly. With 9, the question and
  // both repairs fail, so the pair is given up as one rejected decision and the first mention
  // stays apart from the other eleven.
  it.each([
    { mendsAt: 2, requests: 2, entities: 1, rejected: 0 },
    { mendsAt: 9, requests: 3, entities: 2, rejected: 1 },
  ])('repairs a failed pair twice at most: %o', async ({ mendsAt, requests, entities, rejected }) => {
    const asked: ModelPrompt[] = []
    async function ask(prompt: ModelPrompt) {
      const [first, ...others] = chain(prompt)
      return { decisions: [asked.push(prompt) < mendsAt ? { ...first, evidenceIds: ['@e1'] } : first, ...others] }
    }
    const judged = await judge({ ask, fits: () => true })
    expect([asked.length, judged.entities.length, judged.rejectedDecisions?.length]).toEqual([
      requests,
      entities,
      rejected,
    ])
    expect(material(asked[1]!).repair.failedPairs).toMatchObject([
      { code: 'MISSING_IDENTITY_PROOF', endpoints: [{ missingProof: false }, { id: '@m2', missingProof: true }] },
    ])
  })

  it('may leave out reasons, and add remarks', async () => {
    let requests = 0
    async function ask(prompt: ModelPrompt) {
      requests++
      // A missing reason is replaced by a placeholder, and the extra field must be gone before the
      // strict schema is applied. Otherwise each pair would fail and cost a repair request.
      return { decisions: chain(prompt).map((it) => ({ ...it, reason: null, confidence: 0.9 })), summary: '同一人' }
    }
    expect((await judge({ ask, fits: () => true })).entities).toHaveLength(1)
    expect(requests).toBe(1)
  })

  it('is not asked in several rounds for a job without asset goals', async () => {
    // Three rounds would be needed, so the registry comes back as built, with one entity a card.
    expect((await judge({ hasAssetGoals: false })).entities).toHaveLength(12)
  })
})

describe('registrars', () => {
  // Every entity is shown to the registrar, so r1 is the first of the registry. Each result gives
  // a name and how many mentions were joined under it.
  const answerOf = (chapters: Parameters<typeof cardsOf>, groups: unknown[]) => {
    const registry = buildEntityRegistry(cardsOf(...chapters), SCOPE)
    const { entities } = materializeTansyRegistry(
      { groups },
      registry,
      registry.entities.map(({ id }) => id),
    )
    return entities.map(({ name, mentionIds }) => `${name} ${mentionIds.length}`)
  }

  it('lose no more than the bad entries of an answer, unless it has no others', () => {
    const monkey = [
      { characters: ['孙悟空'] },
      { characters: [{ name: '行者', aliases: ['孙悟空'] }], props: ['金箍棒'] },
    ]
    // Refs are read leniently: 1 and R2 count as r1 and r2, while r9 and r01 add no member. The
    // name in its longer form still leads to 孙悟空.
    const named = { refs: ['1', 'R2', 'r9', 'r01'], name: '孙悟空（行者）' }
    expect(answerOf(monkey, [named, { refs: ['r2', 'r3'] }, { refs: [] }])).toEqual(['孙悟空 2', '金箍棒 1'])
    // No member goes by 大圣, so the group is kept but the name is not.
    expect(answerOf(monkey, [{ refs: ['r1', 'r2'], name: '大圣' }])).toEqual(['孙悟空 2', '金箍棒 1'])
    // One group mixes a person with a prop and the other names an unknown ref, so nothing usable
    // is left.
    expect(failureOf(() => answerOf(monkey, [{ refs: ['r2', 'r3'] }, { refs: ['r4'] }]))).toBe(
      'UNUSABLE_REGISTRY_GROUPS',
    )
  })

  it('join overlapping groups, but not two men by a title that both have', () => {
    const shen = { name: '沈怀远', aliases: ['侯爷', '阿远'] }
    const gu = { name: '顾廷', aliases: ['侯爷'] }
    const book = [
      [shen, gu],
      [shen, gu],
      ['侯爷', { name: '阿远' }],
    ].map((characters) => ({ characters }))
    // The refs run r1 沈怀远, r2 顾廷, r3 沈怀远, r4 顾廷, r5 侯爷, r6 阿远. These two groups are right; the
    // cases add to them or stretch them.
    const own = [{ refs: ['r1', 'r3'] }, { refs: ['r2', 'r4'] }]
    const apart = ['沈怀远 2', '顾廷 2', '侯爷 1', '阿远 1']
    expect(answerOf(book, [...own, { refs: ['r1', 'r2', 'r3', 'r4', 'r5'], name: '侯爷' }])).toEqual(apart)
    // Joined through r5, the two groups would make one man of two. The shared title goes to
    // neither, and each keeps his own two mentions.
    expect(answerOf(book, [{ refs: ['r1', 'r3', 'r5'] }, { refs: ['r2', 'r4', 'r5'] }])).toEqual(apart)
    // Here r5 and r6 each overlap with one man only, so 沈怀远 grows from two mentions to four.
    expect(answerOf(book, [...own, { refs: ['r3', 'r5'] }, { refs: ['r1', 'r6'] }])).toEqual(['沈怀远 4', '顾廷 2'])

    const registry = buildEntityRegistry(cardsOf(...book), SCOPE)
    const prompt = buildTansyRegistryPrompt(
      registry,
      cardsOf(...book),
      registry.entities.map(({ id }) => id),
    )
    // 侯爷 gets no set, as two different men bear it, while 阿远 leads to 沈怀远 alone.
    expect(JSON.parse(prompt.user).candidateSets).toEqual([
      { name: 'character:沈怀远', refs: ['r1', 'r3'] },
      { name: 'character:阿远', refs: ['r1', 'r3', 'r6'] },
      { name: 'character:顾廷', refs: ['r2', 'r4'] },
    ])
  })

  it('find every person of forty chapters once, if they only copy what they are shown', () => {
    const cards = cardsOf(...FORTY_CHAPTERS.map((characters) => ({ characters })))
    const registry = buildEntityRegistry(cards, SCOPE)
    const all = registry.entities.map(({ id }) => id)
    const { candidateSets } = JSON.parse(buildTansyRegistryPrompt(registry, cards, all).user)
    // The candidate sets go back unchanged as groups, so the prompt alone must already hold the
    // right answer.
    const { entities } = materializeTansyRegistry({ groups: candidateSets }, registry, all)
    expect(peopleFound(entities)).toEqual(PEOPLE_OF_FORTY_CHAPTERS)
    // The registry of so long a book may be unjudged.
    expect(peopleFound(createCast(cards, registry).main())).toEqual(PEOPLE_OF_FORTY_CHAPTERS)
    // The empty objects fix the length: nine main characters, of whom only the first two are
    // pinned by name.
    expect(createCast(cards, registry).main()).toMatchObject([
      { name: '沈砚', chapterCount: 40 },
      { name: '母亲' },
      {},
      {},
      {},
      {},
      {},
      {},
      {},
    ])
  })

  it('stay two when one poses as the other, and are one when somebody was only described', () => {
    const both = Array.from({ length: 8 }, () => ({ characters: ['林晚', '林曦', '黑衣人', '沈砚'] }))
    const posing = { name: '林曦', aliases: ['林晚'] }
    const cards = cardsOf(...both, { characters: [posing, { name: '沈砚', aliases: ['黑衣人'] }] })
    const cast = createCast(cards, buildEntityRegistry(cards, SCOPE)).main()
    // The ninth card gives both 林曦 and 沈砚 an alias that is elsewhere a person of its own. Only 黑衣人
    // is absorbed; 林晚 keeps her entry although 林曦 also bears her name.
    expect(cast.map(({ name, aliases = [] }) => [name, ...aliases].join())).toEqual([
      '林曦,林晚',
      expect.stringMatching(/^(?:沈砚,黑衣人|黑衣人,沈砚)$/),
      '林晚',
    ])
  })

  it('are shown that a room of a house may be the one that is called after it', () => {
    const [first, ...others] = cardsOf(...['正厅', '林家老宅正厅', '正厅'].map((name) => ({ scenes: [name] })))
    const house = { ...first!.scenes[0]!, id: 'house', name: '林家老宅', sharedVisualRules: '' }
    const housed = { ...first!, sceneFamilies: [house], scenes: [{ ...first!.scenes[0]!, familyId: house.id }] }
    const registry = buildEntityRegistry([housed, ...others], SCOPE)
    // Refs count only the ids passed in. With the house among them, r1 and r2 below could mean
    // other entities.
    const rooms = registry.entities.filter(({ kind }) => kind === 'scene').map(({ id }) => id)
    const { candidateSets } = JSON.parse(buildTansyRegistryPrompt(registry, [housed, ...others], rooms).user)
    // The first 正厅 belongs to 林家老宅, and both names together give that of r2. The third has no
    // house and stays out of this set.
    expect(candidateSets).toContainEqual({ name: 'scene:林家老宅正厅', refs: ['r1', 'r2'] })
  })

  it('may name somebody in the other script', () => {
    const cards = cardsOf({ characters: ['陳平安'] }, { characters: ['陳平安'] })
    const registry = buildEntityRegistry(cards, SCOPE)
    const both = registry.entities.map(({ id }) => id)
    const answer = { groups: [{ refs: ['r1', 'r2'], name: '陈平安' }] }
    // The answer's spelling selects the name but is not taken over, not even as an alias.
    expect(materializeTansyRegistry(answer, registry, both).entities).toMatchObject([{ name: '陳平安', aliases: [] }])
  })

  it('leave no doubt about people who have only a form of address in common', () => {
    const people = [
      { name: '乔峰', aliases: ['大哥', '北乔峰'] },
      { name: '段誉', aliases: ['大哥', '师父'] },
      { name: '师父', aliases: [] },
      { name: '慕容复', aliases: ['北乔峰'] },
    ]
    const registry = buildEntityRegistry(cardsOf({ characters: people }), SCOPE)
    const { ambiguityClusters, mentions } = collectTansyRegistry(registry, [registry])
    const namesOf = (ids: string[]) => mentions.flatMap(({ id, name }) => (ids.includes(id) ? name : []))
    // 大哥 links nobody, though two men are called so. 师父 does link, because it is also the only
    // name of one person.
    expect(ambiguityClusters.map(({ mentionIds }) => namesOf(mentionIds))).toEqual([
      ['乔峰', '慕容复'],
      ['段誉', '师父'],
    ])
  })

  it('look up only their own numbers, and get no entry that is too large', () => {
    // Just the key is in the task, so r1 means it, and r2 is refused although the registry has
    // five entities.
    const lookUp = (ref: string) => readTansyRegistryEvidence(registry, cards, ids.slice(1, 2), ref)
    expect(lookUp('r1')).toMatchObject({ text: expect.stringContaining('铜钥匙'), nextOffset: null })
    expect(() => lookUp('r2')).toThrow('只能查证当前任务列出的编号')
    expect(() => planTansyRegistry(registry, cards, MODEL, [], () => false)).toThrow('单条名册资料超过预算')
  })

  it('find one person again who fell into two parts', () => {
    const saved = (unitId: string, data: unknown) => ({ id: unitId, unitId, kind: 'registry' as const, data })
    const first = { groups: [{ refs: ['r1', 'r3'], name: '晚儿', tier: 'major_supporting' }] }
    const results = [
      saved('registry:part:1', materializeTansyRegistry(first, registry, ids.slice(0, 3))),
      saved('registry:part:2', materializeTansyRegistry({ groups: [] }, registry, ids.slice(3))),
    ]
    // The first part's entity, now called 晚儿, and the 林晚 of the second part, which share a label
    // across the parts.
    const refs = ids.slice(2, 4)
    expect(planTansyRegistryMerges(registry, cards, results, () => true)).toMatchObject([
      { id: 'registry:merge:1', input: { registryMergeRefs: refs } },
      { id: 'registry', dependsOn: ['registry:part:1', 'registry:part:2', 'registry:merge:1'] },
    ])
    const collected = collectTansyRegistry(registry, registryPartsOf(results))
    // These refs count within the merge task, not within a part. The answer gives no tier, so the
    // one from the first part has to survive.
    const merge = materializeTansyRegistry({ groups: [{ refs: ['r1', 'r2'], name: '林晚' }] }, collected, refs)
    expect(finishTansyRegistry(registry, [...results, saved('registry:merge:1', merge)]).entities).toMatchObject([
      { name: '林晚', aliases: ['晚儿'], tier: 'major_supporting' },
      { name: '铜钥匙' },
      { name: '大黄', tier: 'passerby' },
    ])
    // Without the first part, its three mentions would belong to no entity.
    expect(() => finishTansyRegistry(registry, results.slice(1))).toThrow('名册未唯一覆盖全部观察')
  })
})
