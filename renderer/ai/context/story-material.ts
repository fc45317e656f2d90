// What prompts are told of a story's setting, cast and threads: all of a short book, of a long one what is at hand.
import { highestWithin } from '@shared/ai/context-budget'
import { cutText } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { castAround } from './cast'
import { nearnessIn, type WorkTexts } from './nearness'
import { roomOnLine } from './rooms'

export type StoryMaterial = Pick<
  ProjectWorkspace,
  | 'plotThreads'
  | 'worldviewEntries'
  | 'characters'
  | 'organizations'
  | 'characterRelationships'
  | 'organizationMemberships'
>

/** With the chapters and the skills around it. */
const ROOM = { worldviewEntries: 20_000, plotThreads: 8000 }
const TEXT_LIMIT = 3000

/** The setting, the cast and the open threads as prompts need them. The ids let the host match story state. */
export function storyMaterialAround(material: StoryMaterial, work: WorkTexts) {
  const nearness = nearnessIn(work)
  const cut = (text: string) => cutText(text, roomOnLine(TEXT_LIMIT), '…（后略）')
  const worldview = material.worldviewEntries.map(({ title, content }) => ({ title, content: cut(content) }))
  const openThreads = material.plotThreads
    .filter(({ status }) => status === 'open')
    .map(({ title, description, status }) => ({ title, description: cut(description), status }))
  // Of threads that nothing names, the latest opened are the likeliest to go on.
  const rankThread = ({ title }: { title: string }, index: number) => nearness(title) || index / openThreads.length - 1
  return {
    plotThreads: highestWithin(openThreads, rankThread, roomOnLine(ROOM.plotThreads)),
    worldviewEntries: highestWithin(worldview, ({ title }) => nearness(title), roomOnLine(ROOM.worldviewEntries)),
    ...castAround(material, work),
  }
}
