// What an audit of the whole book rests on, beside the story's state. A book that was typed or imported has no state yet.
import type { AppStore } from '@renderer/store'
import { highestWithin } from '@shared/ai/context-budget'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import { cutText } from '@shared/values'
import { createAskedTest } from './asked-units'
import { bookMaterial } from './book'
import { castBriefFor } from './cast'
import { placeInBook } from './place'
import { roomOnLine } from './rooms'
import { readToldPlan } from './told-plan'

/** In characters. */
const ROOM = { outlineItems: 30_000, characters: 12_000 }
const TEXT_LIMIT = 500

/** `asked` is what the author wants to know, in his words. */
export async function auditMaterial(store: AppStore, projectId: string, asked = '') {
  const plan = await readToldPlan(store, projectId)
  const workspace = store.getProjectWorkspace(projectId)
  const { chapters, outlineItems, characters } = workspace
  const book = new Set(chaptersOfBook(chapters))
  const counts = store.getChapterWordCounts(projectId)
  const isWritten = (chapter: ChapterRecord) => book.has(chapter) && (counts.get(chapter.id) ?? 0) > 0
  const cut = (text: string) => cutText(text, TEXT_LIMIT, '…（后略）')
  const outline = plan.map(({ title, conflict, summary }) => ({ title, conflict, summary: cut(summary) }))
  const { currentOutlineItem, work, volumeId } = placeInBook(workspace, store.authorChapterId(projectId))
  // The state is that of the last chapter. Whoever asks something himself asks it of where he is.
  const last = chapters.findLast(isWritten)
  const material = bookMaterial(store, projectId, work, { volumeId: asked ? volumeId : (last?.volumeId ?? volumeId) })
  const nameOf = (characterId: string) => characters.find(({ id }) => id === characterId)?.name
  const kind = store.projects.find(({ id }) => id === projectId)?.projectKind
  const isAsked = createAskedTest(asked, workspace.outlineVolumes, kind)
  const place = outlineItems.findIndex(({ id }) => id === currentOutlineItem?.id)
  const nearness = (_: unknown, index: number) => (isAsked(plan[index]!) ? plan.length : 0) - Math.abs(index - place)
  const cast = castBriefFor(characters).map((one) => ({ ...one, description: cut(one.description) }))
  return {
    ...material,
    // The chapters of a plan are there before they are written.
    currentChapterIndex: chapters.findLastIndex(isWritten) + 1,
    characterRelationships: material.characterRelationships.map((tie) => ({
      ...tie,
      fromCharacterName: nameOf(tie.fromCharacterId),
      toCharacterName: nameOf(tie.toCharacterId),
    })),
    // The story's state counts their places in the list, where a copy has one, too.
    chapterTitles: chapters.map((chapter) => {
      if (!book.has(chapter)) return ''
      return isWritten(chapter) ? chapter.title : `${chapter.title}（还没有写）`
    }),
    outlineItems: highestWithin(outline, nearness, roomOnLine(ROOM.outlineItems)),
    passagesAbout: asked ? { plan: asked } : undefined,
    characters: highestWithin(cast, (_, index) => -index, roomOnLine(ROOM.characters)),
  }
}
