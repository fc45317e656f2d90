import { describe, expect, it } from 'vitest'
import { buildEntityRegistry } from '../registry/build'
import { collectTansyRegistry } from '../registry/merging'
import { materializeTansyRegistry } from '../registry/registrar'
import { cardsOf, failureOf, MODEL, SCOPE } from '../testing'
import { TANSY_ASSET_WORKFLOW } from '../vocabulary'
import { collectAssetBatches, materializeAssetReadBatch, mergeAssetBatches } from './batches'
import { materializeSimpleAssetIntegration } from './integrate'
import { planAssetIntegrationBatches } from './plan'

const boatman = { name: '船夫', description: '替林晚撑船', sources: ['p0001', 'p0002'] }
const cards = cardsOf(
  { characters: ['林晚'] },
  { characters: ['林晚'] },
  { characters: ['林晚', boatman], props: ['铜钥匙'] },
  { characters: ['船夫'] },
)
const base = buildEntityRegistry(cards, SCOPE)
const ids = base.entities.map(({ id }) => id)
// 林晚 is a1 to a3; nobody knows whether the boatmen a4 and a5 are one.
const registry = collectTansyRegistry(base, [
  materializeTansyRegistry({ groups: [{ refs: ['r1', 'r2', 'r3'] }] }, base, ids),
])

const row = (name: string, sources: string[], more = {}) => ({ name, description: '整理后', sources, ...more })
const read = (selected: string[], assets: object[], isStrict = true) =>
  materializeAssetReadBatch({ assets }, 'characters', cards, registry, selected, isStrict)

describe('the plan of a topic', () => {
  function plan(workflowVersion: string, mostObservations: number) {
    const fits = ({ user }: { user: string }) => JSON.parse(user).observations.length <= mostObservations
    const context = { workflowVersion, integrationModel: MODEL }
    const units = planAssetIntegrationBatches('characters', cards, registry, [], context, fits, 'x')
    return units.map(({ id, dependsOn }) => [id, ...dependsOn!.slice(1)].join(' '))
  }

  it('packs small entities, and merges one that is too large in pairs', () => {
    expect(plan('', 9)).toEqual([])
    expect(plan(TANSY_ASSET_WORKFLOW, 9)).toEqual(['x:read:1', 'x x:read:1'])
    expect(plan(TANSY_ASSET_WORKFLOW, 1).filter((unit) => unit.includes(' '))).toEqual([
      'x:merge:4 x:read:1 x:read:2',
      'x:merge:5 x:merge:4 x:read:3',
      'x x:merge:5 x:read:6 x:read:7',
    ])
    expect(() => plan(TANSY_ASSET_WORKFLOW, 0)).toThrow('未裁剪资料')
  })
})

it.each([
  ['INCOMPLETE_ENTITY_ASSET', ['a1', 'a2'], [], true],
  ['DUPLICATE_ENTITY_ASSET', ['a1', 'a2'], [row('林晚', ['a1']), row('林晚', ['a2'])], true],
  ['CROSS_ENTITY_ASSET', ['a4', 'a5'], [row('船夫', ['a4', 'a5'])], true],
  ['ASSET_KIND_MISMATCH', ['a1'], [row('铜钥匙', ['a1'])], true],
  ['UNKNOWN_ASSET_SOURCE', ['a1'], [row('林晚', ['a2'])], false],
  ['DUPLICATE_ASSET_SOURCE', ['a1'], [row('林晚', ['a1']), row('林晚', ['a1'])], false],
])('refuses a batch with %s', (code, selected, assets, isStrict) => {
  expect(failureOf(() => read(selected, assets, isStrict))).toBe(code)
})

it('gives what a model leaves out to its registered identity', () => {
  const told = (assets: object[]) =>
    read(['a1', 'a2', 'a3', 'a4'], assets).assets.map(({ name, sources }) => [name, ...sources].join(' '))
  expect(told([row('林晚', ['a3']), row('船夫', ['a4'])])).toEqual(['林晚 a3 a1 a2', '船夫 a4'])
  expect(told([row('船夫', ['a4'])])).toEqual(['船夫 a4', '林晚 a1 a2 a3'])
})

describe('the candidates of a topic', () => {
  const halves = [
    read(['a1', 'a2'], [row('林晚', ['a1', 'a2'], { age: '十七岁', ageSource: 'a2' })]),
    read(['a3'], [row('林晚', ['a3'], { known: '大小姐' })]),
  ]
  const boatmen = read(['a4', 'a5'], [row('船夫', ['a4']), row('船夫', ['a5'])])

  it('keep the proof of an age through a merge, and hold back only namesakes', () => {
    const profile = { age: '十七岁', ageSource: 'b1', voice: '清亮', voiceSource: 'b9', form: 'human' }
    const merged = mergeAssetBatches(
      { assets: [row('林晚', ['b2', 'b1'], profile)] },
      'characters',
      halves,
      registry,
      true,
    )
    const { assetPayload, assetReviewSidecar } = collectAssetBatches(
      'characters',
      [merged, boatmen],
      cards,
      registry,
      true,
    )
    expect(assetPayload.characters?.[0]).toMatchObject({
      description: '整理后',
      chapterTitles: ['第1章', '第2章', '第3章'],
      tags: ['角色形态:human'],
      ageProfile: { ageDescription: '十七岁', basis: 'explicit', evidence: [{ chapterTitle: '第2章' }] },
      voiceProfile: { basis: 'unspecified' },
      evidence: expect.arrayContaining([{ chapterTitle: '第3章', snippet: '船夫递来铜钥匙。\n' }]),
    })
    expect(assetReviewSidecar.candidateIdentities.map(({ knownName }) => knownName)).toEqual([
      '大小姐',
      undefined,
      undefined,
    ])
    const entityIds = assetReviewSidecar.candidateIdentities.slice(1).map(({ entityId }) => entityId)
    expect(assetReviewSidecar.unresolvedClusters.map((it) => it.entityIds.toSorted())).toEqual([entityIds.toSorted()])
    expect(() => collectAssetBatches('characters', [merged], cards, registry)).toThrow('未完整且唯一地覆盖')
  })

  it('lose nothing that was not merged or not answered', () => {
    const unmerged = mergeAssetBatches(undefined, 'characters', halves, registry, true)
    const result = collectAssetBatches('characters', [unmerged, boatmen], cards, registry, true)
    expect(result.assetReviewSidecar.unresolvedClusters).toHaveLength(2)
    expect(result.reviewNotes.at(-1)).toContain('超出单次安全归并范围')
    const unanswered = materializeSimpleAssetIntegration({ assets: [] }, 'characters', cards, registry)
    expect(unanswered.reviewNotes).toEqual(['5条未归并观察已保留为独立候选，请在审核时确认身份。'])
  })
})
