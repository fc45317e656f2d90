// What prompts are told of a story's setting, cast and threads: all of a short book, of a long one what is at hand.
import { highestWithin } from '@shared/ai/context-budget'
import { nearnessIn, type WorkTexts } from '@shared/ai/nearness'
import { isOpenAt } from '@shared/opening/author-changes'
import { cutText } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { castAround } from './cast'
import { roomOnLine } from './rooms'

export type StoryMaterial = Pick<
  ProjectWorkspace,
  | 'chapters'
  | 'plotThreads'
  | 'worldviewEntries'
  | 'characters'
  | 'organizations'
  | 'characterRelationships'
  | 'organizationMemberships'
>

/** With the chapters and the skills around it. */
export const STORY_ROOM = { worldviewEntries: 20_000, plotThreads: 8000 }
const TEXT_LIMIT = 3000

const NOT_YET_PLANTED = '（还没有定在哪一章埋下。正文没有揭示过的，本章不得揭示）'

/**
 * The threads that are open in the book, or where one chapter is written: what a later one plants is unknown there, and
 * what a later one closes is open.
 */
function openThreads({ plotThreads, chapters }: StoryMaterial, chapterId = '', isPlan = false) {
  const known = plotThreads.filter(isOpenAt({ chapters }, chapterId, true))
  const ids = new Set(chapters.map(({ id }) => id))
  if (isPlan || !ids.has(chapterId)) return known
  return known.map((thread) =>
    ids.has(thread.openedInChapterId) ? thread : { ...thread, description: NOT_YET_PLANTED + thread.description },
  )
}

/**
 * The setting, the cast and the open threads as prompts need them. The ids let the host match story state. Whoever writes
 * one chapter names it, and is told no later secrets. Whoever plans one may say where a thread is planted.
 */
export function storyMaterialAround(
  material: StoryMaterial,
  work: WorkTexts,
  chapterId?: string,
  room = STORY_ROOM,
  isPlan = false,
) {
  const nearness = nearnessIn(work)
  // One that is longer than a small room would be left out whole.
  const cut = (text: string, characters: number) =>
    cutText(text, roomOnLine(Math.min(TEXT_LIMIT, characters / 2)), '…（后略）')
  const worldview = material.worldviewEntries.map(({ title, content }) => ({
    title,
    content: cut(content, room.worldviewEntries),
  }))
  const threads = openThreads(material, chapterId, isPlan).map(({ title, description }) => ({
    title,
    description: cut(description, room.plotThreads),
    status: 'open' as const,
  }))
  // Of threads that nothing names, the latest opened are the likeliest to go on.
  const rankThread = ({ title }: { title: string }, index: number) => nearness(title) || index / threads.length - 1
  return {
    plotThreads: highestWithin(threads, rankThread, roomOnLine(room.plotThreads)),
    worldviewEntries: highestWithin(worldview, ({ title }) => nearness(title), roomOnLine(room.worldviewEntries)),
    ...castAround(material, work),
  }
}
