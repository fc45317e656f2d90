import { expect, it } from 'vitest'
import {
  linkProtagonistCardChain,
  normalizePlotCardCandidate,
  normalizeStageCardSet,
  normalizeStoryBeats,
} from './plot-cards'
import { normalizeCandidate, normalizeStageCandidate } from './stages'
import { answeredToneProfile, normalizeBookUnderstanding, normalizeToneProfile, toneInstruction } from './tone'

const stage = normalizeStageCandidate(
  { id: 's', sourceChapterStart: 101, sourceChapterEnd: 110, targetEpisodeStart: 11, targetEpisodeEnd: 20 },
  0,
)

it('holds leads and stages to their ranges', () => {
  expect(normalizeCandidate({ role: 'hero', confidence: 1.4, evidenceRefs: [null] }, 1)).toMatchObject({
    id: 'lead-2',
    role: 'other',
    confidence: 1,
    evidenceRefs: [],
  })
  const given = { sourceChapterStart: 12, sourceChapterEnd: 5, targetEpisodeStart: 12, targetEpisodeEnd: 5 }
  expect(normalizeStageCandidate({ ...given, goal: '夺回灯船' }, 3)).toMatchObject({
    ...given,
    id: 'stage-4',
    targetEpisodeEnd: 12,
    protagonistEvents: ['夺回灯船'],
  })
  expect(normalizeStageCandidate({ index: '二', sourceChapterStart: '三' }, 1)).toMatchObject({
    index: 2,
    sourceChapterStart: 1,
  })
})

it('reads a loosely written card, and changes nothing the second time', () => {
  const card = normalizePlotCardCandidate(
    {
      stageId: 's',
      sourceChapterStart: 103,
      protagonistRelation: '弱支线',
      synopsis: '1. 起\n2、承\n\n- 转',
      conflict: '争船',
    },
    0,
    [stage],
  )
  expect(card).toMatchObject({
    id: 's-card-1',
    title: '第103章至第110章',
    storyBeats: ['起', '承', '转'],
    protagonistRelation: 'side-branch',
    protagonistObstacle: '争船',
    function: 'transition',
    targetEpisodeStart: 11,
    targetEpisodeEnd: 20,
  })
  expect(normalizePlotCardCandidate(card, 5, [stage])).toEqual(card)
  expect(normalizePlotCardCandidate({ ...card, protagonistObstacle: '' }, 0).protagonistObstacle).toBe('')
  expect(normalizeStoryBeats([' ', null], '3年后重逢')).toEqual(['3年后重逢'])
})

it('selects the fuller of two cards for the same chapters, in the order of the chapters', () => {
  const cards = [
    { title: '夺船', sourceChapterStart: 105, sourceChapterEnd: 108 },
    { title: '归来', sourceChapterStart: 102, sourceChapterEnd: 102 },
    { title: '船归原主', sourceChapterStart: 105, sourceChapterEnd: 108, storyBeats: ['一', '二'] },
    { title: '归 来！', sourceChapterStart: 102, sourceChapterEnd: 102 },
    { title: '重逢', sourceChapterStart: 102, sourceChapterEnd: 102, stageId: '别的阶段' },
  ]
  const found = normalizeStageCardSet(cards, stage, [stage])
  expect(found.map(({ title }) => title)).toEqual(['归来', '重逢', '船归原主', '夺船'])
  expect(found.map(({ reuseMode }) => reuseMode)).toEqual(['optional', 'optional', 'optional', 'omit'])
  // The same answer brings the same cards, also in another window.
  expect(normalizeStageCardSet(cards.toReversed(), stage, [stage])[2]?.id).toBe(found[2]?.id)
  expect(new Set(found.map(({ id }) => id)).size).toBe(4)
})

it('links the main line past branches and omitted cards, in the order of the stages', () => {
  const later = { ...stage, id: 'first', index: 0 }
  const cards = [
    { id: 'd', sourceChapterStart: 109 },
    { id: 'a', dependencies: ['x'] },
    { id: 'b', sourceChapterStart: 103, protagonistRelation: '支线', dependencies: ['a'] },
    { id: 'c', sourceChapterStart: 104, reuseMode: 'omit' },
    { id: 'z', stageId: 'first', sourceChapterStart: 110 },
  ].map((card, at) => normalizePlotCardCandidate({ stageId: 's', ...card }, at, [stage, later]))
  const links = linkProtagonistCardChain(cards, [stage, later])
  expect(
    links.map(({ id, dependencies, dependentCards }) => [id, ...dependencies, '→', ...dependentCards].join('')),
  ).toEqual(['da→', 'az→d', 'b→', 'c→', 'z→a'])
})

it('has a tone for any record, a book memory only for one that says something', () => {
  const mustKeepRules = Array.from({ length: 12 }, (_, at) => `规则${at + 1}`)
  expect(normalizeToneProfile({ mustKeepRules })?.mustKeepRules).toEqual(mustKeepRules)
  expect(answeredToneProfile({ mustKeepRules })?.mustKeepRules).toHaveLength(8)
  const tone = normalizeToneProfile({})
  expect(tone).toMatchObject({ coreTone: '', humorLevel: 0, version: 1, status: 'candidate' })
  expect(toneInstruction(tone)).toContain('\n必须遵守：\n避免跑偏：\n')
  expect([normalizeToneProfile(null), normalizeBookUnderstanding({ evidenceRefs: [{ chapterId: 'a' }] })]).toEqual([
    undefined,
    undefined,
  ])
})
