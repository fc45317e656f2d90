import { addSingleSource } from '@shared/fusion/placement'
import { aBlock, aBoard, aDraft } from '@shared/fusion/testing'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import { heldMemory } from './memory'
import type { Figure } from './table'

const EVIDENCE_LENGTH = 24_000

function boardWithEvidence(): FusionWorkspaceState {
  const board = aBoard(200)
  const episodes = board.episodes.map((episode) => {
    const { episodeNumber: chapterNumber } = episode
    const excerpt = `第${chapterNumber}章${'她把船契收进袖中。'.repeat(EVIDENCE_LENGTH / 9)}`.slice(0, EVIDENCE_LENGTH)
    const evidence = { chapterId: '', chapterNumber, chapterTitle: '', excerpt, dialogueQuotes: [], purpose: 'event' }
    return { ...episode, draft: aDraft({ sourceEvidence: [evidence] }) }
  })
  // Copied, since joined strings take their real room only when they are first read.
  return structuredClone({ ...board, episodes })
}

export async function measureFusion(): Promise<Figure[]> {
  const first = boardWithEvidence()
  const start = heldMemory()
  const copy = structuredClone(first)
  const reference = heldMemory() - start

  const beforeDrops = heldMemory()
  const steps = [first]
  for (let drop = 1; drop <= 30; drop++) steps.push(addSingleSource(steps.at(-1)!, drop, aBlock(`block-${drop}`)))
  const value = heldMemory() - beforeDrops
  if (steps.at(-1)?.episodes[29]?.sourceBlocks.length !== 1 || copy.episodes.length !== 200) {
    throw new Error('A drop is missing')
  }
  return [
    {
      name: 'held by 30 undoable drops on a board of 200 episodes',
      value,
      unit: 'MB',
      reference,
      against: 'one copy of the board',
      atMost: 1,
    },
  ]
}
