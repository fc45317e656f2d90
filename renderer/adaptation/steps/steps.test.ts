import { takePlotCards } from '@shared/adaptation/card-passes'
import { normalizeCharacter } from '@shared/adaptation/characters'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { normalizeToneProfile } from '@shared/adaptation/tone'
import { expect, it } from 'vitest'
import { aRun } from '../testing'
import { takeCard } from './cards'
import { withConfirmedCharacters } from './characters'
import { takeStage, takeStages, withConfirmedStages, withLead } from './stages'

const PEOPLE = ['甲', '乙', '丙', '丁']
const person = (name: string, more = {}) => ({ id: `id-${name}`, name, background: `${name}的身世`, ...more })
const merging = (name: string, target: string) => person(name, { userDecision: 'merge', mergeTargetId: `id-${target}` })

const castOf = (...decided: { name: string }[]) =>
  aRun({
    characters: PEOPLE.map((name) => decided.find((each) => each.name === name) ?? person(name)),
    plotCards: [
      { id: 'c1', participatingCharacterIds: ['甲', '丁'], targetEpisodeStart: 79, targetEpisodeEnd: 85 },
      { id: 'c2', participatingCharacterIds: ['id-丙', '丙', '乙'] },
    ],
    relationships: [
      { id: 'r1', fromCharacterId: 'id-甲', toCharacterId: 'id-丁', type: '师徒' },
      { id: 'r2', fromCharacterId: 'id-丙', toCharacterId: 'id-丁', type: '师徒' },
      { id: 'r3', fromCharacterId: 'id-甲', toCharacterId: 'id-乙', type: '同门' },
    ],
  })

const confirmed = (run: AdaptationRun) => withConfirmedCharacters(run, run.characters)
const names = ({ characters }: AdaptationRun) => characters.map(({ name }) => name)
const ledger = ({ characterMergeLedger }: AdaptationRun) =>
  characterMergeLedger.map((merge) => `${merge.sourceCharacterName}→${merge.targetCharacterName}`)

it('merges people into the last of a chain, with all that is said of them', () => {
  const run = confirmed(castOf(merging('甲', '乙'), merging('乙', '丙')))
  expect(names(run)).toEqual(['丙', '丁'])
  expect(run.characters[0]).toMatchObject({
    aliases: ['甲', '乙'],
    background: '丙的身世',
    relationshipIds: ['r1'],
    totalCardCount: 2,
  })
  expect(run.plotCards).toMatchObject([
    { participatingCharacterIds: ['id-丙', 'id-丁'], status: 'stale' },
    { participatingCharacterIds: ['id-丙'] },
  ])
  expect(run.relationships).toMatchObject([{ fromCharacterId: 'id-丙', toCharacterId: 'id-丁', status: 'stale' }])
  expect(ledger(run)).toEqual(['甲→丙', '乙→丙'])
  expect(run.characterMergeLedger[0]).toMatchObject({ affectedCardIds: ['c1'], affectedEpisodeNumbers: [79, 80] })
})

it('remembers those who were merged away when the cast is confirmed again, also when their heir is merged on', () => {
  const once = confirmed(castOf(merging('甲', '乙')))
  expect(ledger(confirmed(once))).toEqual(['甲→乙'])
  const characters = once.characters.map((each, at) =>
    each.name === '乙' ? normalizeCharacter(merging('乙', '丁'), at) : each,
  )
  expect(ledger(withConfirmedCharacters(once, characters))).toEqual(['甲→丁', '乙→丁'])
})

it('loses nobody to merges in a circle, and leaves out only whom the author leaves out', () => {
  const circle = confirmed(castOf(merging('甲', '乙'), merging('乙', '甲')))
  expect(circle.characters).toMatchObject([{ name: '乙', userDecision: 'keep' }, { name: '丙' }, { name: '丁' }])
  const run = confirmed(castOf(person('丁', { userDecision: 'omit' }), merging('丙', '丁')))
  expect(run.characters.map(({ userDecision }) => userDecision)).toEqual(['keep', 'keep', 'keep', 'omit'])
  expect(run.plotCards[0]?.participatingCharacterIds).toEqual(['id-甲'])
  expect(run.relationships.map(({ id, status }) => `${id} ${status}`)).toEqual(['r3 confirmed'])
})

const STORY = aRun(
  {
    stages: [
      { id: 's1', index: 1, title: '入局', sourceChapterStart: 1, sourceChapterEnd: 6, status: 'edited' },
      { id: 's2', index: 2, title: '破局', sourceChapterStart: 7, sourceChapterEnd: 12 },
    ],
    plotCards: [
      { id: 's1-card-1', stageId: 's1', title: '夺船', status: 'confirmed' },
      { id: 's2-card-1', stageId: 's2', title: '归港', userNote: '留着雨夜', status: 'confirmed' },
    ],
  },
  { toneProfile: normalizeToneProfile({ coreTone: '冷峻' }) },
)
const staled = (run: AdaptationRun) => [
  ...run.plotCards.filter(({ status }) => status === 'stale').map(({ id }) => id),
  ...(run.toneProfile?.status === 'stale' ? [`tone ${run.toneProfile.version}`] : []),
]

it('stales only what a changed stage or lead concerns', () => {
  const [first, second] = STORY.stages
  const retitled = [{ ...first!, title: '夜航' }, second!]
  expect(staled(withConfirmedStages(STORY, retitled))).toEqual([])
  expect(staled(withConfirmedStages(STORY, [first!, { ...second!, targetEpisodeEnd: 9 }]))).toEqual([
    's2-card-1',
    'tone 2',
  ])
  const lead = { candidateId: '', name: '沈舟', role: 'custom', userNote: '', confirmedAt: '' } as const
  const led = withLead(STORY, lead)
  expect(staled(led)).toEqual(['s1-card-1', 's2-card-1'])
  expect(staled(withLead({ ...STORY, leadSelection: lead }, { ...lead, userNote: '重伤' }))).toEqual([])
})

it('makes the cards of another lead anew, except those that the author has worked on', () => {
  const cards = [1, 7].map((sourceChapterStart, at) => ({
    ...{ id: `s${at + 1}-card-1`, stageId: `s${at + 1}`, title: '旧主角', sourceChapterStart },
  }))
  const { stages } = STORY
  const run = aRun({ stages, plotCards: [cards[0]!, { ...cards[1]!, userNote: '留着雨夜' }] })
  const led = withLead(run, { candidateId: '', name: '许知意', role: 'custom', userNote: '', confirmedAt: '' })
  const answered = cards.map((card) => ({ ...card, title: '新主角' }))
  const { plotCards, selectedCardIds } = takePlotCards(led, answered, false)
  const selected = plotCards.filter(({ id }) => selectedCardIds.includes(id))
  expect(selected.map(({ title }) => title)).toEqual(['新主角', '旧主角'])
})

it('keeps what the author wrote while a model was working', () => {
  const answer = {
    stages: [
      { id: 's1', title: '新的入局' },
      { id: 's2', title: '新的破局' },
    ],
  }
  const titles = (run: AdaptationRun) => run.stages.map(({ title }) => title)
  expect(titles(takeStages(STORY, answer))).toEqual(['新的入局', '新的破局'])
  expect(titles(takeStages(STORY, answer, true))).toEqual(['入局', '新的破局'])
  expect(() => takeStages(STORY, { stages: [] })).toThrow('原有阶段已保留')

  const [, asked] = STORY.stages
  const edited = {
    ...STORY,
    stages: STORY.stages.map((stage) => (stage === asked ? { ...stage, goal: '翻案' } : stage)),
  }
  const again = takeStage(edited, 's2', { stages: [{ title: '再破局', goal: '复仇', index: 1 }] }, { ...asked })
  expect(again.stages[1]).toMatchObject({ id: 's2', index: 2, title: '再破局', goal: '翻案', status: 'edited' })
  const card = takeCard(STORY, 's2-card-1', { cards: [{ title: '回港', stageId: 'x' }] }).plotCards[1]
  expect(card).toMatchObject({
    id: 's2-card-1',
    stageId: 's2',
    title: '回港',
    userNote: '留着雨夜',
    version: 2,
    status: 'stale',
  })
  const told = aRun({ stages: STORY.stages, plotCards: [{ id: 'told', stageId: 's1', synopsis: '夺船' }] })
  expect(() => takeCard(told, 'told', { cards: [{ title: '夺船' }] })).toThrow('原来的卡片保持不变')
})
