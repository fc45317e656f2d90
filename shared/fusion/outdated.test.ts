import { expect, test } from 'vitest'
import { changeEpisode, ensureGroupAllocation } from './board'
import { editAdaptationCard } from './edits'
import { placeAdaptationCard, removeMacroSource } from './placement'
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
const card = {
  ...aCard('card', 1, 5),
  content: ['拦路', '忍住', '破绽', '出手', '代价'].map((beat, at) => `${at + 1}. ${beat}`).join('\n'),
}
const GROUP = 'fusion-group-1-10'

test('an outline is out of date when its episode has something else to play, and only then', () => {
  const laid = placeAdaptationCard(withOutlines(aBoard()), card)
  expect(outdated(laid)).toEqual([1, 2, 3, 4, 5])
  const written = withOutlines(ensureGroupAllocation(GROUP, placeAdaptationCard(aBoard(), card)))
  const edit = (content: string, label = 'card') =>
    editAdaptationCard(written, 'card', { label, content, start: 1, end: 5 })
  expect(outdated(edit(card.content, '新名'))).toEqual([])
  expect(outdated(edit(card.content.replace('破绽', '娘子')))).toEqual([3])
  expect(outdated(removeMacroSource(written, GROUP, 'card'))).toEqual([1, 2, 3, 4, 5])
})
