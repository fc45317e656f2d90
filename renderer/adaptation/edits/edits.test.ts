import { normalizePlotCardCandidate } from '@shared/adaptation/plot-cards'
import { readableRun } from '@shared/adaptation/readable-run'
import { expect, test } from 'vitest'
import { aRun } from '../testing'
import { updateCardRelation, updateCardReuseMode, updateStoryBeat } from './card-edits'
import { mergeCard } from './card-merge'
import { adoptMergeSuggestion, isAdopted, updateCharacterDecision } from './character-edits'
import { updateStage, updateStageEvents } from './stage-edits'

const STAGES = [{ id: 's1', title: '入局', sourceChapterStart: 1, sourceChapterEnd: 12 }]
const RUN = aRun({
  stages: STAGES,
  plotCards: [
    { id: 'a', stageId: 's1', title: 'A', sourceChapterStart: 9, sourceChapterEnd: 12, storyBeats: ['甲', '乙'] },
    { id: 'b', stageId: 's1', title: 'B', sourceChapterStart: 5, sourceChapterEnd: 8, storyBeats: ['丙', ' 甲 '] },
    { id: 'c', stageId: 's1', title: 'C', sourceChapterStart: 13, sourceChapterEnd: 14 },
  ].map((card) => ({ ...card, protagonistRelation: 'direct-action', reuseMode: 'keep', status: 'confirmed' })),
  characters: [
    { id: '甲', name: '甲', userNote: '先留着' },
    { id: '乙', name: '乙' },
  ],
})
const cardOf = (run: typeof RUN, id: string) => run.plotCards.find((card) => card.id === id)!

test('a changed stage makes what was built on it out of date', () => {
  const run = updateStage(RUN, 's1', { sourceChapterStart: 2 })
  expect(run.stages[0]).toMatchObject({ sourceChapterStart: 2, status: 'edited' })
  expect(run.plotCards.map(({ status }) => status)).toEqual(['stale', 'stale', 'stale'])
  expect(run.stageStates.map(({ status }) => status)).toEqual(['confirmed', 'stale', 'stale', 'stale'])

  const written = ['他认输了；她、他都松了口气', ...'二三四五六七八九十']
  const events = updateStageEvents(RUN, 's1', written.join('\n\n'))
  expect(readableRun(events).stages[0]?.protagonistEvents).toEqual(written)
  expect(events.stageStates).toBe(RUN.stageStates)
})

test('cards leave the pool and come back', () => {
  const omitted = updateCardReuseMode(RUN, 'a', 'omit')
  expect(omitted.selectedCardIds).toEqual(['b', 'c'])
  expect(cardOf(omitted, 'a')).toMatchObject({ version: 1, selectedPlacement: 'none' })
  const kept = updateCardReuseMode(omitted, 'a', 'keep')
  expect(kept.selectedCardIds).toEqual(['a', 'b', 'c'])
  expect(cardOf(kept, 'a').selectedPlacement).toBe('none')

  expect(cardOf(updateCardRelation(RUN, 'a', 'side-branch'), 'a')).toMatchObject({ reuseMode: 'optional', version: 2 })
  expect(cardOf(updateStoryBeat(RUN, 'a', 0, ' '), 'a').synopsis).toBe('乙')
})

test('a card merged into another leaves its story and its links there', () => {
  const plotCards = RUN.plotCards.map((card) => ({ ...card, dependencies: card.id === 'b' ? [] : ['b'] }))
  const run = mergeCard({ ...RUN, plotCards }, 'b', 'a')
  expect(cardOf(run, 'a')).toMatchObject({
    sourceChapterStart: 5,
    sourceChapterEnd: 12,
    storyBeats: ['丙', '甲', '乙'],
    dependencies: [],
    version: 2,
    status: 'stale',
  })
  expect(cardOf(run, 'b')).toMatchObject({ reuseMode: 'merge', status: 'rejected' })
  expect(cardOf(run, 'c').dependencies).toEqual(['a'])
  expect(run.selectedCardIds).toEqual(['a', 'c'])
  expect(mergeCard(RUN, 'a', 'a')).toBe(RUN)
  expect(mergeCard(RUN, 'a', '')).toBe(RUN)
})

test('no beat of two merged cards is gone when the run is opened again', () => {
  const beats = (name: string) => [1, 2, 3, 4, 5].map((number) => `${name}${number}`)
  const plotCards = RUN.plotCards.map((card) => ({ ...card, storyBeats: beats(card.id) }))
  const merged = cardOf(mergeCard({ ...RUN, plotCards }, 'b', 'a'), 'a')
  const { storyBeats } = normalizePlotCardCandidate(merged, 0)
  expect(storyBeats.join('；').split('；').toSorted()).toEqual([...beats('a'), ...beats('b')])
})

test('a merge suggestion is adopted until the author decides otherwise', () => {
  const suggestion = {
    targetCharacterId: '乙',
    mergePlan: '台词归乙',
    ...{ sharedFunction: '', reason: '', risk: 'low' as const, confidence: 1 },
    ...{ affectedCardIds: [], affectedRelationshipIds: [], affectedStageIds: [] },
  }
  const adopted = adoptMergeSuggestion(RUN, '甲', suggestion)
  expect(adopted.characters[0]).toMatchObject({ userNote: '先留着；采用合并建议：台词归乙', mergeTargetId: '乙' })
  expect(isAdopted(adopted.characters[0]!, suggestion)).toBe(true)
  expect(updateCharacterDecision(adopted, '甲', 'keep').characters[0]?.mergeTargetId).toBe('')
})
