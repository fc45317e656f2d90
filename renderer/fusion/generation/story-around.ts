// What the project itself says of episodes that are to be written: its cards, settings and files, as drafts are told them.
import { passagesAskedBy } from '@renderer/ai/context/chapter-context'
import { roomOnLine } from '@renderer/ai/context/rooms'
import { storyMaterialAround } from '@renderer/ai/context/story-material'
import type { AppStore } from '@renderer/store'
import { notesWithin } from '@shared/ai/context-budget'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { readChapter } from '@shared/chapters/normalize'
import { episodesWithin, findEpisode, resolveFusionGroup } from '@shared/fusion/board'
import { isWritten } from '@shared/fusion/continuity'
import { findGroupVolume } from '@shared/fusion/outline-volumes'
import type { FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import { fusionWords } from '@shared/fusion/words'
import { toldDocuments } from '@shared/outline/told-documents'
import { pickFields } from '@shared/values'
import { chapterOf } from '../formal-texts'

/** In characters. The board has much of its own to tell. */
const ROOM = { worldviewEntries: 6000, plotThreads: 2000 }
const DOCUMENTS_ROOM = 4000
const NEIGHBOURS = 2
const OPENING_LENGTH = 800

const textOf = ({ draft, scriptDraft, sourceBlocks }: FusionEpisodeSlot) =>
  [
    ...[draft?.title, draft?.conflict, draft?.summary, draft?.endingHook, scriptDraft?.screenplay],
    ...sourceBlocks.map(({ content }) => content),
  ].join('\n')

/** The chapters with one for the episode: what lies behind it is told to no episode, also before it is in the project. */
function placeOf(store: AppStore, projectId: string, { episodes, projectKind }: FusionWorkspaceState, number: number) {
  const chapters = chaptersOfBook(store.getProjectWorkspace(projectId).chapters)
  const known = episodes.flatMap((slot) => {
    const chapter = chapterOf(store, slot, projectId)
    return chapter && chapters.includes(chapter) ? { number: slot.episodeNumber, chapter } : []
  })
  const own = known.find((each) => each.number === number)
  if (own) return { chapters, chapterId: own.chapter.id }
  const before = known.findLast((each) => each.number < number)
  const next = known.find((each) => each.number > number)
  const chapter = readChapter({ title: `第${number}${fusionWords(projectKind).unit}` })
  const place = before ? chapters.indexOf(before.chapter) + 1 : next ? chapters.indexOf(next.chapter) : chapters.length
  return { chapters: chapters.toSpliced(place, 0, chapter), chapterId: chapter.id }
}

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
  const volume = group && findGroupVolume(workspace.outlineVolumes, group, fusionWords(board.projectKind).unit)
  const { chapters, chapterId } = placeOf(store, projectId, board, first)
  const distant = chapters[chapters.findIndex(({ id }) => id === chapterId) - NEIGHBOURS]
  const next = findEpisode(board, last + 1)
  const book = { ...workspace, chapters }
  const textsOf = (start: number, end: number) => episodesWithin(board, start, end).map(textOf).join('\n')
  const work = [
    `${wish}\n${textsOf(first, last)}`,
    textsOf(first - NEIGHBOURS, last + NEIGHBOURS),
    [board.globalInstruction, ...(group?.macroSources ?? []).map(({ content }) => content)].join('\n'),
  ]
  return {
    ...storyMaterialAround(book, work, chapterId, ROOM),
    passagesAbout: passagesAskedBy({ characters: workspace.characters, lastDistantId: distant?.id }, work),
    textBehind:
      next && isWritten(next)
        ? { title: next.draft?.title ?? '', openingText: next.scriptDraft?.screenplay.slice(0, OPENING_LENGTH) ?? '' }
        : null,
    workflowDocuments: notesWithin(
      pickFields(toldDocuments(book, volume?.id, chapterId), 'key', 'title', 'content', 'when'),
      roomOnLine(DOCUMENTS_ROOM),
    ),
  }
}
