// What most requests for a book are told of it, whatever they are for: its rules, files, settings, people and threads.
import type { AppStore } from '@renderer/store'
import { notesWithin } from '@shared/ai/context-budget'
import type { WorkTexts } from '@shared/ai/nearness'
import { toldDocuments } from '@shared/opening/told-documents'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { roomOnLine } from './rooms'
import { STORY_ROOM, storyMaterialAround } from './story-material'

/** In characters. */
export const BOOK_ROOM = { ...STORY_ROOM, documents: 18_000 }

interface Place {
  volumeId?: string
  /** Where something is written for one chapter, which is told no later secrets. */
  chapterId?: string
  /** Of the book, with a chapter for a node that has none yet. */
  chapters?: ProjectWorkspace['chapters']
  isPlan?: boolean
}

/**
 * `work` is what the request is about, the nearest first. By `chapterIndex` the host tells how the story stands there, and of
 * the whole book without it.
 */
export function bookMaterial(
  store: AppStore,
  projectId: string,
  work: WorkTexts,
  { volumeId, chapterId, chapters, isPlan }: Place,
  room = BOOK_ROOM,
) {
  const project = store.projects.find(({ id }) => id === projectId)
  const held = store.getProjectWorkspace(projectId)
  const book = chapters ? { ...held, chapters } : held
  const before = book.chapters[book.chapters.findIndex(({ id }) => id === chapterId) - 1]
  return {
    // The story's state counts the places of the list, where a copy has one, too.
    chapterIndex: chapterId ? held.chapters.findIndex(({ id }) => id === before?.id) + 2 : undefined,
    knowledgeDocuments: store.getProjectConstraints(projectId),
    workflowDocuments: notesWithin(toldDocuments(book, project, volumeId, chapterId), roomOnLine(room.documents)),
    ...storyMaterialAround(book, work, chapterId, room, isPlan),
    worldviewTitles: book.worldviewEntries.map(({ title }) => title),
    characterNames: book.characters.map(({ name }) => name),
  }
}
