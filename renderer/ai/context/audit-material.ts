// What an audit of the whole book rests on, beside the story's state. A book that was typed or imported has no state yet.
import type { AppStore } from '@renderer/store'
import { highestWithin, nearestWithin } from '@shared/ai/context-budget'
import { cutText } from '@shared/values'
import { castBriefFor } from './cast'
import { placeInBook } from './place'
import { roomOnLine } from './rooms'
import { storyMaterialAround } from './story-material'

/** In characters. */
const ROOM = { outlineItems: 30_000, characters: 12_000 }
const TEXT_LIMIT = 500

export function auditMaterial(store: AppStore, projectId: string) {
  const workspace = store.getProjectWorkspace(projectId)
  const { chapters, outlineItems, characters } = workspace
  const cut = (text: string) => cutText(text, TEXT_LIMIT, '…（后略）')
  const outline = outlineItems.map(({ title, conflict, summary }) => ({ title, conflict, summary: cut(summary) }))
  const { currentOutlineItem, work } = placeInBook(workspace, store.authorChapterId(projectId))
  const { worldviewEntries, plotThreads } = storyMaterialAround(workspace, work)
  const place = outlineItems.findIndex(({ id }) => id === currentOutlineItem?.id)
  const cast = castBriefFor(characters).map((one) => ({ ...one, description: cut(one.description) }))
  return {
    knowledgeDocuments: store.getProjectConstraints(projectId),
    currentChapterIndex: chapters.length,
    worldviewEntries,
    plotThreads,
    chapterTitles: chapters.map(({ title }) => title),
    outlineItems: nearestWithin(outline, place, roomOnLine(ROOM.outlineItems)),
    characters: highestWithin(cast, (_, index) => -index, roomOnLine(ROOM.characters)),
  }
}
