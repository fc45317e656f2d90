import { expect, it } from 'vitest'
import { asMeant } from './as-meant'
import { simpleAssetIntegrationSchema } from './assets/answer'
import { validateIntegrationResult } from './integration/validate'
import { buildEntityRegistry } from './registry/build'
import { cardsOf, failureOf, SCOPE } from './testing'

it('takes an asset whose unknown particulars are null, without the name of the list around it', () => {
  const given = [
    {
      name: '林晚',
      aliases: null,
      description: ['船客', '怕水'],
      sources: 'a1',
      age: 18,
      voice: null,
      lifeStage: '青年',
    },
  ]
  expect(simpleAssetIntegrationSchema.parse(asMeant(simpleAssetIntegrationSchema, given)).assets).toEqual([
    { name: '林晚', aliases: [], description: '船客\n怕水', sources: ['a1'], age: '18', voice: '' },
  ])
})

const cards = cardsOf({ characters: ['林晚'] })
const evidenceIds = cards[0]?.evidence.map(({ id }) => id)

it.each([
  ['accepted', { chapterId: '第1章', chapterNumber: '第一章' }, {}],
  ['accepted', { chapterId: '', chapterNumber: 1 }, { notes: '', schemaVersion: '1' }],
  ['UNKNOWN_CHAPTER', { chapterId: '', chapterNumber: 2 }, {}],
  ['Invalid input', { chapterId: '', chapterNumber: 1 }, { output: { candidates: [{ lead: '林晚' }] } }],
])('%s: an analysis that cites %j', (outcome, reference, more) => {
  const evidenceRefs = [{ ...reference, reason: '上船' }]
  const candidate = { id: 1, name: '林晚', role: '女主', confidence: '0.9', reason: '主线', evidenceRefs }
  const answer = {
    ...{ type: 'integration', schemaVersion: 1, topic: 'adaptation-lead', complete: true },
    output: { candidates: [candidate] },
    evidenceBindings: [{ path: 'output.candidates[0]', evidenceIds }],
    ...more,
  }
  const validate = () => validateIntegrationResult(answer, 'adaptation-lead', cards, buildEntityRegistry(cards, SCOPE))
  expect(failureOf(validate)).toContain(outcome)
})
