// What later passes over a chunk add to the entries of its roster.
import { withOneForm } from '@shared/characters/asked-form'
import { CHARACTER_IMPORTANCES } from '@shared/characters/types'
import { isSamePlace } from '@shared/scenes/identity'
import { ASSET_IMPORTANCES, type EvidenceSnippet } from '@shared/scenes/types'
import { DEFAULT_CHARACTER_DESCRIPTION, DEFAULT_SCENE_DESCRIPTION, UNCONFIRMED_ROLE } from '@shared/stand-ins/texts'
import { groupBy, lastOfEach } from '@shared/values'
import type { ExtractedCharacter, ExtractedScene, ExtractedSceneFamily } from '../candidates'
import { characterKey, matchesSceneRoster, nameKey, placeOf, uniqueNames } from '../keys'

/**
 * A ceiling, not a fixed value: 0.8 drops to 0.45, while 0.3 stays.
 */
const UNPROVEN_CONFIDENCE = 0.45

function uniteQuotes<Quote extends EvidenceSnippet>(earlier: readonly Quote[], later: readonly Quote[]): Quote[] {
  // Chapter title and snippet must both agree, so the same words quoted from two chapters remain
  // two quotes.
  return lastOfEach([...earlier, ...later], (quote) => `${nameKey(quote.chapterTitle)}\n${nameKey(quote.snippet)}`)
}

/**
 * A default text becomes empty so that the `||` after it falls through to the other entry's text.
 */
const unlessDefault = (text: string, mark: string) => (text === mark ? '' : text)

/** `ranks` begins with the highest. */
const higher = <Rank>(ranks: readonly Rank[], a: Rank, b: Rank) => ranks.find((rank) => rank === a || rank === b) ?? b

function unitedSightings(earlier: ExtractedCharacter, later: ExtractedCharacter) {
  // Used to drop an alias that is just the character's own name, which the other entry may have
  // listed.
  const key = characterKey(earlier)
  return {
    aliases: uniqueNames([...earlier.aliases, ...later.aliases]).filter((alias) => nameKey(alias) !== key),
    evidence: uniteQuotes(earlier.evidence, later.evidence),
    chapterTitles: uniqueNames([...earlier.chapterTitles, ...later.chapterTitles]),
    confidence: Math.max(earlier.confidence, later.confidence),
  }
}

function mergeByName<Entry extends { name: string }>(
  entries: readonly Entry[],
  merge: (kept: Entry, later: Entry) => Entry,
): Entry[] {
  // Entries whose name gives an empty key are dropped; otherwise they would all fall into one
  // group.
  const named = entries.filter(({ name }) => nameKey(name))
  // Each group is folded from left to right, so list order decides which entry is the later one. A
  // group of one is returned without a call to `merge`.
  return [...groupBy(named, ({ name }) => nameKey(name)).values()].map((group) => group.reduce(merge))
}

export function mergeRosterCharacters(roster: readonly ExtractedCharacter[]): ExtractedCharacter[] {
  // Apart from the united fields the later entry wins outright, even with a default text.
  // `mergeCharacterPasses` is the one that guards against that.
  return mergeByName(roster, (kept, later) => ({ ...later, ...unitedSightings(kept, later) }))
}

function mergeCharacterProfile(profile: ExtractedCharacter, roster: ExtractedCharacter): ExtractedCharacter {
  // The roster fixes the name, and the profile's texts win only where they say something.
  // Confidence is the higher of the two, so 0.6 and 0.8 give 0.8.
  return {
    ...profile,
    ...unitedSightings(roster, profile),
    name: roster.name,
    role: unlessDefault(profile.role, UNCONFIRMED_ROLE) || roster.role,
    description: unlessDefault(profile.description, DEFAULT_CHARACTER_DESCRIPTION) || roster.description,
    tags: withOneForm(uniqueNames([...roster.tags, ...profile.tags])),
    firstSeenTitle: profile.firstSeenTitle || roster.firstSeenTitle,
    appearanceCount: Math.max(profile.appearanceCount, roster.appearanceCount),
    importance: higher(CHARACTER_IMPORTANCES, profile.importance, roster.importance),
  }
}

export function mergeCharacterPasses(characters: readonly ExtractedCharacter[]): ExtractedCharacter[] {
  // The arguments change places: the earlier entry is the roster one. Roster passes must therefore
  // stand before profile passes in the list.
  return mergeByName(characters, (kept, later) => mergeCharacterProfile(later, kept))
}

function mergeSceneProfile(profile: ExtractedScene, roster: ExtractedScene): ExtractedScene {
  // Judged by the profile's own quotes, before those of the roster are added. A profile without
  // any is held to 0.45 even when the merged scene shows roster evidence.
  const isProven = profile.evidence.length > 0 || profile.sourceRefs.length > 0
  return {
    ...profile,
    name: roster.name,
    familyName: profile.familyName || roster.familyName,
    description: unlessDefault(profile.description, DEFAULT_SCENE_DESCRIPTION) || roster.description,
    visualDescription: profile.visualDescription || roster.visualDescription,
    evidence: uniteQuotes(roster.evidence, profile.evidence),
    sourceRefs: uniteQuotes(roster.sourceRefs, profile.sourceRefs),
    firstSeenTitle: profile.firstSeenTitle || roster.firstSeenTitle,
    chapterTitles: uniqueNames([...roster.chapterTitles, ...profile.chapterTitles]),
    assetState: profile.assetState ?? roster.assetState,
    confidence: isProven ? profile.confidence : Math.min(profile.confidence, UNPROVEN_CONFIDENCE),
    importance: higher(ASSET_IMPORTANCES, profile.importance, roster.importance),
  }
}

export function mergeScenePasses(scenes: readonly ExtractedScene[]): ExtractedScene[] {
  const merged: ExtractedScene[] = []
  for (const scene of scenes) {
    const place = placeOf(scene)
    // The whole list is searched for the same place first, so such a match wins over a roster
    // match that stands earlier.
    const partner =
      merged.find((kept) => isSamePlace(placeOf(kept), place)) ?? merged.find((kept) => matchesSceneRoster(scene, kept))
    // The merged scene takes its partner's position, so order is kept and the next pass is
    // compared with the merged state.
    if (partner) merged[merged.indexOf(partner)] = mergeSceneProfile(scene, partner)
    else merged.push(scene)
  }
  return merged
}

export function mergeFamilyPasses(families: readonly ExtractedSceneFamily[]): ExtractedSceneFamily[] {
  // Later details replace earlier ones, but the first spelling of the name stays, as scenes refer
  // to their family by name.
  return mergeByName(families, (kept, later) => ({ ...later, name: kept.name }))
}

/** A roster entry that no profile step completed. */
export function withLowConfidence<Entry extends { confidence: number }>(entry: Entry): Entry {
  // Returns a copy, so the entry held by the roster is not altered.
  return { ...entry, confidence: Math.min(entry.confidence, UNPROVEN_CONFIDENCE) }
}
