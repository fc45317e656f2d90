import { buildReferenceBeatPoolContext, buildReferenceStyleContext } from '@renderer/ai/context/references'
import { takeStageCards } from '@shared/adaptation/card-passes'
import { readableRun } from '@shared/adaptation/readable-run'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { aKnowledgeDocument } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { updateStage } from '../edits/stage-edits'
import { aRun } from '../testing'
import { withConfirmedCards } from './cards'
import { withLead } from './stages'

test('plot cards that were confirmed as they are outlast the next pass, unless it reads other chapters or is for another lead', () => {
  const stage = { id: 'stage-1', index: 1, title: '入局', sourceChapterStart: 1, sourceChapterEnd: 20 }
  const card = { id: 'stage-1-card-1', stageId: 'stage-1', sourceChapterStart: 1, sourceChapterEnd: 6, title: '归港' }
  const run = aRun({ stages: [stage], plotCards: [card] })
  const confirmed = withConfirmedCards(run, run.plotCards, false)
  const again = [{ ...card, id: '', sourceChapterStart: 9, sourceChapterEnd: 20, title: '夜航' }]
  const titlesAfter = (before: AdaptationRun) =>
    takeStageCards(before, run.stages[0]!, again).plotCards.map(({ title }) => title)
  expect(titlesAfter(confirmed)).toEqual(['归港', '夜航'])
  const isSetAside = { ...run, plotCards: run.plotCards.map((each) => ({ ...each, reuseMode: 'omit' as const })) }
  expect(titlesAfter(withConfirmedCards(isSetAside, isSetAside.plotCards, false))).toEqual(['夜航'])
  // As an older studio stored it.
  expect(titlesAfter(readableRun({ ...confirmed, plotCards: run.plotCards }))).toEqual(['归港', '夜航'])
  expect(titlesAfter(updateStage(confirmed, 'stage-1', { title: '上船' }))).toEqual(['归港', '夜航'])
  expect(titlesAfter(updateStage(confirmed, 'stage-1', { sourceChapterEnd: 12 }))).toEqual(['夜航'])
  const lead = { candidateId: '', name: '许知意', role: 'custom', userNote: '', confirmedAt: '' } as const
  expect(titlesAfter(withLead(confirmed, lead))).toEqual(['夜航'])
})

test('what an adaptation has decided is told to no other book', () => {
  const works = ['other', 'work'].map((id) => ({ id, title: id, metadata: {} }) as ReferenceWork)
  const paper: KnowledgeDocument = aKnowledgeDocument({
    sourceType: 'reference-summary',
    content: '必须遵守：林冲不先动手',
    metadata: { adaptationRunId: 'run', referenceWorkId: 'work', plotOnly: true },
  })
  const told = [
    buildReferenceStyleContext(['work'], works, [paper]),
    buildReferenceBeatPoolContext(['other', 'work'], works, [paper]),
  ]
  expect(told.join()).not.toContain('必须遵守')
})
