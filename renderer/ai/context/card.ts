// What the book tells of a card, a tie or a setting that is filled in. It belongs to all of the book, also to what is planned.
import type { AppStore } from '@renderer/store'
import { highestFirst, notesWithin } from '@shared/ai/context-budget'
import type { WorkTexts } from '@shared/ai/nearness'
import { projectBasics } from '@shared/ai/project-basics'
import { toldDocuments } from '@shared/outline/told-documents'
import type { WorkflowDocumentKey } from '@shared/outline/types'
import { cutText, pickFields } from '@shared/values'
import { placeInBook } from './place'
import { roomOnLine } from './rooms'
import { storyMaterialAround } from './story-material'

/** In characters. A card is short, and so is what its request tells. */
const ROOM = { worldviewEntries: 1000, plotThreads: 600 }
const DOCUMENTS_ROOM = 1200
const PLOT_LENGTH = 200
const MAX_PLOTS = 6
/** Of whom the text is asked where the request names nobody. */
const MAX_NEAREST = 4
const DOCUMENTS: readonly WorkflowDocumentKey[] = ['novel_setting', 'character_relationships']

/**
 * `names` are whom or what it is about, `texts` whatever else the author has of it. Without names, it is to fit the place
 * where he writes.
 */
export function cardMaterial(store: AppStore, names: readonly string[], texts: WorkTexts, room = ROOM) {
  const place = placeInBook(store, store.authorChapterId())
  const material = storyMaterialAround(store, [names.join('\n'), ...texts, ...place.work], undefined, room)
  const asked = names.filter(Boolean)
  const at = store.outlineItems.findIndex(({ id }) => id === place.currentOutlineItem?.id)
  const plots = highestFirst(store.outlineItems, ({ title, conflict, summary }, index) => {
    const isAbout = asked.some((name) => [title, conflict, summary].join('\n').includes(name))
    return (isAbout ? store.outlineItems.length : 0) - Math.abs(index - at)
  }).slice(0, MAX_PLOTS)
  const documents = toldDocuments(store, place.volumeId).filter(({ key }) => DOCUMENTS.includes(key))
  return {
    ...projectBasics(store.currentProject),
    knowledgeDocuments: store.projectConstraints,
    workflowDocuments: notesWithin(
      pickFields(documents, 'key', 'title', 'content', 'when'),
      roomOnLine(DOCUMENTS_ROOM),
    ),
    ...material,
    worldviewTitles: store.worldviewEntries.map(({ title }) => title),
    characterNames: store.characters.map(({ name }) => name),
    outlineItems: store.outlineItems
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
