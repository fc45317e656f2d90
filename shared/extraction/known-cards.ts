// What a job is told of the cards that the author has: one short line for each, by which it knows whom the text means.
import { aliasesInTags } from '@shared/characters/aliases'
import { tellingFormerNames } from '@shared/characters/former-names'
import type { CharacterImportance } from '@shared/characters/types'
import type { AssetImportance } from '@shared/scenes/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { cutText, uniqueTrimmedList } from '@shared/values'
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
  importance?: CharacterImportance | AssetImportance
  details: readonly string[]
}

const KNOWN: Record<AssetExtractionType, (workspace: ProjectWorkspace) => Known[]> = {
  characters({ characters }) {
    const formerNamesOf = tellingFormerNames(characters)
    return characters.map((character) => {
      const { name, importance, role, tags, description } = character
      const called = [...aliasesInTags(tags), ...formerNamesOf(character)]
      return { name, importance, details: [...called, isStandIn(role) ? '' : role, ...howCalled(description)] }
    })
  },
  scenes: ({ sceneLocations, sceneFamilies }) =>
    sceneLocations.map(({ name, importance, formerNames = [], familyId }) => ({
      name,
      importance,
      details: [...formerNames, sceneFamilies.find(({ id }) => id === familyId)?.name ?? ''],
    })),
  props: ({ propItems }) => propItems.map(({ name, importance, aliases }) => ({ name, importance, details: aliases })),
}

/** A card without an importance is the author's own. */
const WEIGHTS: Known['importance'][][] = [['main', 'core', undefined], ['supporting', 'recurring'], ['minor']]

/**
 * The newest cards are listed first, and those of a long book are mostly of minor people, so the leads go before them.
 * Among equals, names come first: what more there is to say takes the room that they leave.
 */
function linesWithin(room: number, cards: readonly Known[]): string[] {
  let left = room
  function take(length: number): boolean {
    const hasRoom = length <= left
    if (hasRoom) left -= length
    return hasRoom
  }
  return WEIGHTS.flatMap((weights) => {
    const equals = cards.filter(({ importance }) => weights.includes(importance))
    const named = equals.filter(({ name }) => name.trim() && take(name.length + 1))
    return named.map(({ name, details }) => {
      const more = uniqueTrimmedList(details).filter((detail) => detail !== name)
      const line = [name, ...more.map((detail) => cutText(detail, MAX_DETAIL))].join('｜')
      return take(line.length - name.length) ? line : name
    })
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
