// What a job is told of the cards that the author has: one short line for each, by which it knows whom the text means.
import { aliasesInTags } from '@shared/characters/aliases'
import { cutText, uniqueTrimmedList } from '@shared/values'
import { isStandIn } from '@shared/workspace/stand-ins'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { AssetExtractionType } from './types'

export type KnownCards = Partial<Record<AssetExtractionType, string[]>>

/** In characters. A job's settings travel with every report of its progress, and the lines with each of its requests. */
const ROOM: Record<AssetExtractionType, number> = { characters: 1800, scenes: 600, props: 600 }
const MAX_DETAIL = 16
const MAX_CALLED = 2
/** In tokens. A smaller one has no room beside the chapters. */
const LEAST_WINDOW = 32_000

/** 家中人称侯爷, 下人都叫他二爷, 绰号铁手; not 为人称道 or 叫他来见我. */
const SAYS_HOW_CALLED =
  /[人都们皆尊自被]称(?![道赞颂心病霸])|称[为作他她其呼]|[叫唤][作做为]|[人都们][叫唤][他她]|[绰外诨别]号|[小乳本原化又艺]名/

const howCalled = (description: string) =>
  description
    .split(/[，。；！？：\s,;!?【】（）()]+/)
    .filter((clause) => SAYS_HOW_CALLED.test(clause))
    .slice(0, MAX_CALLED)

interface Known {
  name: string
  details: readonly string[]
}

const KNOWN: Record<AssetExtractionType, (workspace: ProjectWorkspace) => Known[]> = {
  characters: ({ characters }) =>
    characters.map(({ name, role, tags, description }) => ({
      name,
      details: [...aliasesInTags(tags), isStandIn(role) ? '' : role, ...howCalled(description)],
    })),
  scenes: ({ sceneLocations, sceneFamilies }) =>
    sceneLocations.map(({ name, formerNames = [], familyId }) => ({
      name,
      details: [...formerNames, sceneFamilies.find(({ id }) => id === familyId)?.name ?? ''],
    })),
  props: ({ propItems }) => propItems.map(({ name, aliases }) => ({ name, details: aliases })),
}

/** Names come first: what more there is to say takes the room that they leave, in the order of the cards. */
function linesWithin(room: number, cards: readonly Known[]): string[] {
  let left = room
  function take(length: number): boolean {
    const hasRoom = length <= left
    if (hasRoom) left -= length
    return hasRoom
  }
  const named = cards.filter(({ name }) => name.trim() && take(name.length + 1))
  return named.map(({ name, details }) => {
    const more = uniqueTrimmedList(details).filter((detail) => detail !== name)
    const line = [name, ...more.map((detail) => cutText(detail, MAX_DETAIL))].join('｜')
    return take(line.length - name.length) ? line : name
  })
}

export function knownCardsOf(workspace: ProjectWorkspace, topics: readonly AssetExtractionType[]): KnownCards {
  return Object.fromEntries(topics.map((topic) => [topic, linesWithin(ROOM[topic], KNOWN[topic](workspace))]))
}

export const fitsKnownCards = (contextWindow = 0): boolean => contextWindow >= LEAST_WINDOW

/** Empty without cards. `use` says what the model is to do with them. */
export function describeKnownCards(known: KnownCards | undefined, use: string): string {
  const lines = Object.values(known ?? {}).flat()
  if (lines.length === 0) return ''
  const about =
    '作者已有下列资产卡（“｜”前是卡名，后面是别名、身份和旁人对他的称呼）。它们只用来认出正文里的称呼指的是谁，不是正文事实，不据此补写，也不为没有出现的卡立条目。'
  return [about + use, ...lines].join('\n')
}
