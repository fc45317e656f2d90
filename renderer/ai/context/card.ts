// What the book tells of a card, a tie or a setting that is filled in. It belongs to all of the book, also to what is planned.
import type { AppStore } from '@renderer/store'
import { highestFirst, notesWithin } from '@shared/ai/context-budget'
import type { WorkTexts } from '@shared/ai/nearness'
import { projectBasics } from '@shared/ai/project-basics'
import type { WorkflowDocumentKey } from '@shared/outline/types'
import { cutText } from '@shared/values'
import { BOOK_ROOM, bookMaterial } from './book'
import { placeInBook } from './place'
import { roomOnLine } from './rooms'
import { readToldPlan } from './told-plan'

/** In characters. A card is short, and so is what its request tells. */
const ROOM = { ...BOOK_ROOM, worldviewEntries: 2000, plotThreads: 600 }
const DOCUMENTS_ROOM = 1200
const DOCUMENTS: readonly WorkflowDocumentKey[] = ['novel_setting', 'character_relationships']
const PLOT_LENGTH = 200
const MAX_PLOTS = 6
/** Of whom the text is asked where the request names nobody. */
const MAX_NEAREST = 4

/**
 * `names` are whom or what it is about, `texts` whatever else the author has of it. Without names, it is to fit the place
 * where he writes. A setting has more `room`, as it must agree with all others.
 */
export async function cardMaterial(store: AppStore, names: readonly string[], texts: WorkTexts, room = ROOM) {
  const { selectedProjectId, currentProject } = store
  const { work, currentOutlineItem, volumeId } = placeInBook(store, store.authorChapterId())
  const material = bookMaterial(store, selectedProjectId, [names.join('\n'), ...texts, ...work], { volumeId }, room)
  const asked = names.filter(Boolean)
  const outlineItems = await readToldPlan(store)
  const at = outlineItems.findIndex(({ id }) => id === currentOutlineItem?.id)
  const plots = highestFirst(outlineItems, ({ title, conflict, summary }, index) => {
    const isAbout = asked.some((name) => [title, conflict, summary].join('\n').includes(name))
    return (isAbout ? outlineItems.length : 0) - Math.abs(index - at)
  }).slice(0, MAX_PLOTS)
  const documents = material.workflowDocuments.filter(({ key }) => DOCUMENTS.includes(key))
  return {
    ...projectBasics(currentProject),
    ...material,
    workflowDocuments: notesWithin(documents, roomOnLine(DOCUMENTS_ROOM)),
    outlineItems: outlineItems
      .filter((item) => plots.includes(item))
      .map(({ title, conflict, summary }) => ({
        title,
        conflict,
        summary: cutText(summary, PLOT_LENGTH, '…（后略）'),
      })),
    passagesAbout: {
      names: asked.length > 0 ? asked : material.characters.slice(0, MAX_NEAREST).map(({ name }) => name),
    },
  }
}
