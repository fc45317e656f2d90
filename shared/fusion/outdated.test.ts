import { expect, test } from 'vitest'
import { changeEpisode, ensureGroupAllocation, findEpisode } from './board'
import { editAdaptationCard } from './edits'
import { moveBetweenEpisodes, placeAdaptationCard, removeMacroSource } from './placement'
import { currentInputFingerprint, episodeEvidenceOf, isInputFingerprintCurrent } from './source-material'
import { aBoard, aCard, aDraft } from './testing'
import type { FusionWorkspaceState } from './types'

const withOutlines = (board: FusionWorkspaceState) =>
  board.episodes.reduce(
    (held, { episodeNumber }) =>
      changeEpisode(held, episodeNumber, (slot) => ({ ...slot, draft: aDraft({ summary: '她回来了' }) })),
    board,
  )
const outdated = ({ episodes }: FusionWorkspaceState) =>
  episodes.flatMap(({ dirty, episodeNumber }) => (dirty ? [episodeNumber] : []))
const BEATS = ['拦路', '忍住', '破绽', '出手', '代价'].map((beat, at) => `${at + 1}. ${beat}`)
const card = { ...aCard('card', 1, 5), content: ['【下一步钩子】信是假的', ...BEATS].join('\n') }
const GROUP = 'fusion-group-1-10'

test('an outline is out of date when its episode has something else to play, and only then', () => {
  const laid = placeAdaptationCard(withOutlines(aBoard()), card)
  expect(outdated(laid)).toEqual([1, 2, 3, 4, 5])
  const written = withOutlines(ensureGroupAllocation(GROUP, placeAdaptationCard(aBoard(), card)))
  const edit = (content: string, label = 'card') =>
    editAdaptationCard(written, 'card', { label, content, start: 1, end: 5 })
  expect(outdated(edit(card.content, '新名'))).toEqual([])
  expect(outdated(edit(card.content.replace('破绽', '娘子')))).toEqual([3])
  expect(outdated(edit(card.content.replace('假的', '真的')))).toEqual([1, 2, 3, 4, 5])
  expect(outdated(removeMacroSource(written, GROUP, 'card'))).toEqual([1, 2, 3, 4, 5])
})

test('a new name for a card leaves what was made with it, wherever it lies', () => {
  const single = { ...aCard('single', 1, 10), content: '林晚回港。\n二叔是凶手。' }
  const placed = [card, single, { ...single, id: 'next', cardId: 'next' }].reduce(
    (held, each) => placeAdaptationCard(held, each),
    aBoard(),
  )
  const planned = moveBetweenEpisodes(ensureGroupAllocation(GROUP, placed), { episodeNumber: 3, blockId: 'card' }, 9)
  const written = withOutlines(planned)
  const evidence = episodeEvidenceOf(written, [])
  const fingerprint = currentInputFingerprint(written, 3, evidence)
  const rename = (cardId: string, content: string) =>
    editAdaptationCard(written, cardId, { label: '新名', content, start: 1, end: cardId === 'card' ? 5 : 10 })
  const renamed = ensureGroupAllocation(GROUP, rename('card', card.content))
  expect(outdated(renamed)).toEqual([])
  expect(findEpisode(renamed, 9)?.sourceBlocks.map(({ label }) => label)).toContain('新名')
  expect(isInputFingerprintCurrent(fingerprint, renamed, 3, evidence)).toBe(true)
  expect(outdated(rename('single', single.content.replace('二叔', '顾南枝')))).toEqual([6])
})
