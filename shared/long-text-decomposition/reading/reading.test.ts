/*
 * Exercises the readings from the model's answer to the stored card, along with the prompt's
 * budget and the coverage receipt. The full form goes through `read`, which lays small changes
 * over a valid answer and sends it as JSON text; the simple and asset forms are given their
 * answers directly. `chunk` and `seen` are shared by the tests of the full form and are only
 * copied from, never changed.
 */
import { describe, expect, it } from 'vitest'
import { cardsOf, chunkOf, failureOf, SCOPE } from '../testing'
import { materializeAssetReadingBatch } from './batch'
import { UNKNOWN_AGE, UNKNOWN_VOICE } from './card'
import { analyzeReadingCoverage } from './coverage'
import { buildReadingPrompt } from './prompt'
import { materializeSimpleAssetReading } from './simple'
import { materializeReadingCard } from './validate'

/**
 * The paragraphs have 5, 6 and 5 characters, which makes the 16 between 100 and 116 that the range
 * must span. The first and third are equal, and a start other than 0 shows whether offsets include
 * the chunk's own.
 */
const chunk = { ...chunkOf(1, '她点头。\n“走吧。”\n她点头。\n'), start: 100, end: 116 }
/**
 * Supplies one valid character and one valid prop, so a case need only name what it alters.
 */
const [seen] = cardsOf({ characters: ['林晚'], props: ['铜钥匙'] })

/**
 * `person` overrides members of the one character and `card` those of the whole answer, since both
 * are spread last.
 */
function read(person: object = {}, card: object = {}) {
  // The evidence id is a number and is cited twice on purpose: the card must come out with text
  // ids and a single citation.
  const wire = {
    ...{ type: 'reading-card', schemaVersion: 1, complete: true, summary: '梗概', scenes: [], props: [] },
    evidence: [{ id: 1, sourceIds: ['p0003'] }],
    characters: [{ ...seen?.characters[0], evidenceIds: [1, 1], ...person }],
    ...card,
  }
  // Passing through JSON drops members that are undefined, so setting one to undefined means
  // leaving it out of the answer.
  return materializeReadingCard(JSON.stringify(wire), chunk, SCOPE)
}

describe('a reading card', () => {
  it('quotes the cited one of two equal paragraphs, under a stable id', () => {
    // 'claimed' is a layer but not a basis; the answer is still taken, and the basis comes out as
    // 'explicit'.
    const { evidence, characters, events } = read({ basis: 'claimed', layer: 'claimed', invented: 1 })
    // The third paragraph begins at 100 + 5 + 6 = 111; the first, with the same words, would give
    // 100.
    expect(evidence).toMatchObject([{ quote: '她点头。\n', start: 111, end: 116 }])
    expect(characters[0]).toMatchObject({ evidenceIds: [evidence[0]?.id], basis: 'explicit' })
    expect(characters[0]).not.toHaveProperty('invented')
    expect(events).toEqual([])
  })

  it('is taken from a model that minds the form less', () => {
    const person = { aliases: '小晚、晚晚', exclusionReason: null, age: null, voice: undefined, tags: null }
    // The lone source entry names two paragraphs, the percentage is text, the holder is given by
    // name and `major` is no known importance.
    const { characters, props, evidence } = read(
      { ...person, importance: 'major', layer: undefined, confidence: '90%', evidenceIds: [1] },
      {
        schemaVersion: '1',
        evidence: [{ id: 1, sourceIds: 'p1、p0002' }],
        props: [{ ...seen?.props[0], holderId: '林晚', sceneId: null, evidenceIds: ['1'] }],
      },
    )
    expect(characters).toMatchObject([
      { aliases: ['小晚', '晚晚'], age: UNKNOWN_AGE, importance: 'minor', layer: 'unknown', confidence: 0.9 },
    ])
    // The holder's name has become the character's id, and a null scene the empty string.
    expect(props).toMatchObject([{ holderId: characters[0]?.id, sceneId: '' }])
    expect(evidence.map(({ quote }) => quote)).toEqual(['她点头。\n', '“走吧。”\n'])
    // Evidence 1 was split in two, and the character that cited it now cites both parts.
    expect(characters[0]?.evidenceIds).toEqual(evidence.map(({ id }) => id))
  })

  it('turns what it cannot prove into open questions', () => {
    // The sample line doesn't occur in the chunk, so it can't be quoted and must come out empty,
    // with a question in its place.
    const voice = { description: '沙哑', basis: 'inferred', evidenceIds: ['1'], confidence: '90%', sampleText: '别走' }
    const card = read({ age: { ...UNKNOWN_AGE, description: '像是少女' }, voice })
    // The age had a description but an unspecified basis, so it falls back to unknown; the
    // inferred voice keeps 0.65 of the 0.9 it was given.
    expect(card.characters[0]).toMatchObject({ age: UNKNOWN_AGE, voice: { confidence: 0.65, sampleText: '' } })
    expect(card.unresolved.map((it) => it.question)).toEqual(['林晚的年龄说明待核', '林晚的声线样本未能逐字定位'])
    // Phrases that merely say nothing is known are cleared without raising a question.
    expect(read({ voice: { ...UNKNOWN_VOICE, description: '未说明。', sampleText: '无台词' } }).unresolved).toEqual([])
  })

  // Each row holds the expected failure, the change to the character and the change to the card.
  // The chunk has three segments, so p0004 is the first number beyond them.
  it.each([
    ['READING_INCOMPLETE', {}, { complete: false }],
    ['UNKNOWN_SOURCE_ID', {}, { evidence: [{ id: 1, sourceIds: ['p0004'] }] }],
    ['UNKNOWN_EVIDENCE', { evidenceIds: ['2'] }, {}],
    ['Invalid input', {}, { characters: undefined }],
    ['Invalid input', {}, { characters: ['林晚'] }],
    ['UNSUPPORTED_PROFILE', { age: { ...UNKNOWN_AGE, basis: 'explicit' } }, {}],
    ['MISSING_EXCLUSION', { assetEligible: false }, {}],
    ['DUPLICATE_LOCAL_ID', { id: 'p1' }, { props: seen?.props }],
    ['UNKNOWN_LOCAL_REFERENCE', {}, { props: [{ ...seen?.props[0], holderId: 'p1' }] }],
  ])('is refused with %s', (code, person, card) => {
    expect(failureOf(() => read(person, card))).toContain(code)
  })

  it('is never asked for with a shortened text', () => {
    const { system, user } = buildReadingPrompt(chunk)
    // `failureOf` gives 'accepted' when nothing is thrown, which lets one helper test both sides
    // of the limit.
    const within = (maxInputCharacters: number) => failureOf(() => buildReadingPrompt(chunk, { maxInputCharacters }))
    expect(within(system.length + user.length)).toBe('accepted')
    expect(within(system.length + user.length - 1)).toContain('禁止裁尾')
  })
})

// Two chunks are handed in: the rows leave one out, answer one twice, and answer one that wasn't
// given.
it.each([
  ['INCOMPLETE_READING_BATCH', ['chunk-1']],
  ['DUPLICATE_BATCH_CARD', ['chunk-1', 'chunk-1']],
  ['UNKNOWN_BATCH_CHUNK', ['chunk-1', 'chunk-3']],
])('refuses a simple reading with %s', (code, chunkIds) => {
  const answer = { cards: chunkIds.map((chunkId) => ({ chunkId })) }
  expect(failureOf(() => materializeSimpleAssetReading(answer, [chunkOf(1), chunkOf(2)], SCOPE))).toBe(code)
})

// The number is how many paragraphs end up cited. In the last row both citations are wrong: the
// first person is found by name in the text, the second nowhere, and so is dropped.
it.each([
  [{ cards: [{ chunkId: 'chunk-1', 人物: [{ sources: ['p0001-p0003'] }] }] }, 3],
  [{ cards: [{ characters: [{ sources: ['p0001、p0002'] }] }] }, 2],
  [{ characters: [{ sources: 'p1、p0009' }] }, 1],
  [{ characters: [{ sources: ['p0009'] }, { name: '没有的人', sources: ['p0009'] }] }, 1],
])('reads what a simple reading means by %j', (answer, cited) => {
  // Fills in name and description wherever there are sources. The row's own members are spread
  // last, so a name given there wins.
  const told = JSON.parse(JSON.stringify(answer), (_, value) =>
    value?.sources ? { name: '林晚', description: '船娘', ...value } : value,
  )
  const { cards } = materializeSimpleAssetReading(told, [chunkOf(1)], SCOPE)
  expect(cards[0]?.characters.map(({ name, evidenceIds }) => [name, evidenceIds.length])).toEqual([['林晚', cited]])
})

it('calls a person in a simple reading without the note behind the name', () => {
  const characters = [{ name: '林晚（女主）', description: '船娘', sources: ['p0001'] }]
  const { cards } = materializeSimpleAssetReading({ cards: [{ chunkId: 'chunk-1', characters }] }, [chunkOf(1)], SCOPE)
  expect(cards[0]?.characters).toMatchObject([{ name: '林晚' }])
})

// Scene ids run from `asset-family:2` to `asset-family:4`, the very form that family ids take, to
// force a clash.
it('makes one scene family for each name and narrative layer', () => {
  const place = {
    name: '大厅',
    aliases: [],
    type: '',
    familyName: '城堡',
    description: '高',
    space: '',
    evidenceIds: ['e'],
  }
  const card = {
    ...{
      chunkId: 'chunk-1',
      complete: true,
      summary: '梗概',
      layer: 'past',
      characters: [],
      props: [],
      unresolved: [],
    },
    evidence: [{ id: 'e', sourceIds: ['p0001'] }],
    scenes: ['present', 'past', 'present'].map((layer, at) => ({ ...place, id: `asset-family:${at + 2}`, layer })),
  }
  const { cards } = materializeAssetReadingBatch(
    { type: 'json_object', schemaVersion: 1, cards: [card] },
    [chunkOf(1)],
    SCOPE,
  )
  // The two present scenes share a family. The past one needs a second, but `asset-family:2` is
  // already a scene, hence the added colon.
  expect(cards[0]?.scenes.map((it) => it.familyId)).toEqual(['asset-family:1', 'asset-family:2:', 'asset-family:1'])
})

it('counts a chunk as read once, and only by a card of its very range', () => {
  const cards = cardsOf({}, {})
  // Chunk 2 has other text than its card was made from, chunk 3 has no card, and the second card
  // for chunk 1 is surplus.
  expect(analyzeReadingCoverage([...cards, cards[0]!], [chunkOf(1), chunkOf(2, '改过'), chunkOf(3)])).toMatchObject({
    completed: 1,
    invalidChunkIds: ['chunk-2', 'chunk-1'],
    missingChunkIds: ['chunk-2', 'chunk-3'],
    isComplete: false,
  })
})
