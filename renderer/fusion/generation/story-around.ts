// What the project itself says of episodes that are to be written: its cards, settings and files, as drafts are told them.
import { bookMaterial } from '@renderer/ai/context/book'
import { passagesAskedBy } from '@renderer/ai/context/chapter-context'
import type { AppStore } from '@renderer/store'
import type { ChapterRecord } from '@shared/chapters/types'
import { episodesWithin, placeOf, resolveFusionGroup } from '@shared/fusion/board'
import { isWritten } from '@shared/fusion/continuity'
import { findGroupVolume } from '@shared/fusion/outline-volumes'
import type { FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import { fusionWords } from '@shared/fusion/words'
import { numberOf } from '@shared/outline/next-number'
import { placesInBook } from '../project/outlines'

/** In characters. The board has much of its own to tell. */
const ROOM = { worldviewEntries: 6000, plotThreads: 2000, documents: 4000 }
const NEIGHBOURS = 2
const OPENING_LENGTH = 800

const textOf = ({ draft, scriptDraft, sourceBlocks }: FusionEpisodeSlot) =>
  [
    ...[draft?.title, draft?.conflict, draft?.summary, draft?.endingHook, scriptDraft?.screenplay],
    ...sourceBlocks.map(({ content }) => content),
  ].join('\n')

/** `wish` is what the author asks of them this time. */
export function storyAround(
  store: AppStore,
  projectId: string,
  board: FusionWorkspaceState,
  numbers: readonly number[],
  wish: string,
) {
  const [first = 1, last = first] = [numbers[0], numbers.at(-1)]
  const workspace = store.getProjectWorkspace(projectId)
  const group = resolveFusionGroup(board, first)
  const { unit } = fusionWords(board.projectKind)
  const volume = group && findGroupVolume(workspace.outlineVolumes, group, unit)
  const places = placesInBook(store, projectId, workspace.fusionWorkspace ?? board)
  const asked = places.find(({ slot }) => slot?.episodeNumber === first)?.chapter
  const isHeld = (chapter: ChapterRecord) => chapter === asked || workspace.chapters.includes(chapter)
  const chapters = places.map(({ chapter }) => chapter).filter(isHeld)
  const distant = chapters[chapters.indexOf(asked!) - NEIGHBOURS]
  const next = board.episodes[placeOf(board.episodes, last) + 1]
  const textsOf = (start: number, end: number) => episodesWithin(board, start, end).map(textOf).join('\n')
  const work = [
    `${wish}\n${textsOf(first, last)}`,
    textsOf(first - NEIGHBOURS, last + NEIGHBOURS),
    [board.globalInstruction, ...(group?.macroSources ?? []).map(({ content }) => content)].join('\n'),
  ]
  // The rules of the project go with every request of the board.
  const place = { volumeId: volume?.id, chapterId: asked?.id, chapters }
  const { knowledgeDocuments, ...material } = bookMaterial(store, projectId, work, place, ROOM)
  const number = (asked && numberOf(asked)) ?? first
  return {
    ...material,
    numberNote: number === first ? '' : `第${first}${unit}在项目里是第${number}${unit}，标题、引文和资料照那里的数。`,
    passagesAbout: passagesAskedBy(distant?.id, work),
    textBehind:
      next && isWritten(next)
        ? { title: next.draft?.title ?? '', openingText: next.scriptDraft?.screenplay.slice(0, OPENING_LENGTH) ?? '' }
        : null,
  }
}
