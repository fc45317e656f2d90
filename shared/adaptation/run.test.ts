import { expect, it } from 'vitest'
import { createAdaptationRun, isAdaptationRun, isMainlineProtagonistCard, normalizeAdaptationRun } from './run'

const given = { id: 'r1', referenceWorkId: 'w1', sourceTitle: '灯船', sourceContentHash: 'h' }

it.each([
  [undefined, 80],
  [0, 80],
  ['很多', 80],
  [5, 10],
  [80.5, 81],
  ['120', 120],
  [250, 200],
])('takes %s for %s episodes', (targetEpisodeCount, expected) => {
  expect(createAdaptationRun({ ...given, targetEpisodeCount }).targetEpisodeCount).toBe(expected)
})

it('repairs a run of an older studio, once and for all', () => {
  const stored = {
    schemaVersion: 1,
    ...given,
    status: 'completed',
    sourceChapters: [{ number: 101 }, { number: 124 }],
    plotCards: [
      { storyBeats: [], synopsis: ' 相遇 ', protagonistRelation: '主角直接行动', conflict: '船要沉', version: 0 },
      { synopsis: ' ', protagonistAction: '跳船', protagonistObstacle: '', conflict: '船要沉', version: 3 },
      null,
    ],
    characters: [{ totalCardCount: -1 }],
    relationships: [{ intensity: '高' }, { intensity: 0 }],
    characterMergeLedger: [{ sourceCharacterId: 'a', affectedEpisodeNumbers: ['3', 'x', 5], note: '旧' }],
    longTextJobId: 'job',
    added: { later: true },
  }
  const run = normalizeAdaptationRun(stored)
  expect(run).toMatchObject({
    adaptationMode: 'original-fusion',
    sourceChapterCount: 2,
    sourceCoverage: { coveredChapterStart: 101, coveredChapterEnd: 124, isComplete: true },
    plotCards: [
      { storyBeats: ['相遇'], protagonistRelation: 'external-pressure', protagonistObstacle: '船要沉', version: 1 },
      { storyBeats: [], protagonistRelation: 'direct-action', protagonistObstacle: '', version: 3 },
    ],
    characters: [{ aliases: [], totalCardCount: 0, userDecision: 'pending' }],
    relationships: [{ intensity: 50 }, { intensity: 0 }],
    longTextJobId: 'job',
    added: { later: true },
  })
  expect(run.sourceCoverage.note).toMatch(/^历史运行/)
  expect(run.characterMergeLedger[0]).toMatchObject({ affectedEpisodeNumbers: [3, 5], transferredFunctions: [] })
  expect(run.characterMergeLedger[0]).not.toHaveProperty('note')
  expect(run.stageStates.map(({ status }) => status)).toEqual(['running', 'locked', 'locked', 'locked'])
  expect(normalizeAdaptationRun(run)).toEqual(run)
})

it('takes a mode that is not known for the faithful one, and an empty list of states as it stands', () => {
  const run = normalizeAdaptationRun({ ...given, adaptationMode: null, stageStates: [] })
  expect(run).toMatchObject({ adaptationMode: 'faithful-adaptation', stageStates: [] })
  expect(run.sourceCoverage.note).toBe('尚未保存覆盖率。')
})

it('tells a run from other records', () => {
  const run = createAdaptationRun(given)
  const others = [[run], { ...run, schemaVersion: '1' }, { ...run, stageStates: undefined }, null]
  expect([run, ...others].map(isAdaptationRun)).toEqual([true, false, false, false, false])
})

it.each([
  ['candidate', 'optional', 'direct-action', true],
  ['candidate', 'transform', 'side-branch', false],
  ['candidate', 'merge', 'direct-action', false],
  ['rejected', 'keep', 'direct-action', false],
] as const)(
  'a %s card to "%s" with the relation %s is on the main line: %s',
  (status, reuseMode, relation, expected) => {
    expect(isMainlineProtagonistCard({ status, reuseMode, protagonistRelation: relation })).toBe(expected)
  },
)
