// Reads the characters of one chunk, and their appearances. A missing or mistyped field takes its default.
import type { AiTaskHandler } from '@shared/ai/handler'
import { textsUnder } from '@shared/ai/reply-checks'
import { readTags } from '@shared/ai/reply-values'
import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { normalizeAppearanceKind } from '@shared/characters/appearance'
import { tagsWithForm } from '@shared/characters/asked-form'
import { inferCharacterAssetKind } from '@shared/characters/asset-kind'
import { plainOwner, toldApartByNotes, withPlainNames } from '@shared/characters/found-names'
import { cleanEvidence } from '@shared/characters/profile-grounds'
import { CHARACTER_IMPORTANCES, type CharacterImportance } from '@shared/characters/types'
import { normalizeCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { DEFAULT_CHARACTER_DESCRIPTION, UNCONFIRMED_ROLE } from '@shared/stand-ins/texts'
import { toSimplified } from '@shared/text/script'
import { asList, choice, clampedNumber, recordList, scalarText, textFields, type UnknownRecord } from '@shared/values'
import { EXTRACTION_LIMITS, type ExtractedAppearance, type ExtractedCharacter } from '../candidates'
import { fallbackChapterTitle } from '../headings'
import { buildCharacterExtractionPrompt } from './character-prompt'
import {
  distinctTexts,
  isPartialExtraction,
  provenFirst,
  readConfidence,
  readRosterReply,
  type StepContext,
} from './common'

const IMPORTANCE_WORDS: readonly [RegExp, CharacterImportance][] = [
  [/次要|路人|龙套/, 'minor'],
  [/配角|重要/, 'supporting'],
  [/(?<!非)主/, 'main'],
]

function readImportance(value: unknown): CharacterImportance {
  const given = scalarText(value)
  const meant = IMPORTANCE_WORDS.find(([words]) => words.test(toSimplified(given)))?.[1]
  return choice(given, CHARACTER_IMPORTANCES, meant ?? 'minor')
}

/** A profile that was written as one text. */
const profileOf = (value: unknown, ...members: string[]) =>
  typeof value === 'string' ? Object.fromEntries(members.map((member) => [member, value])) : value

function readCharacter(raw: UnknownRecord, fallbackTitle: string, isRoster: boolean): ExtractedCharacter {
  const name = scalarText(raw.name)
  const role = scalarText(raw.role) || UNCONFIRMED_ROLE
  const tags = distinctTexts(readTags(raw.tags), 4)
  const evidence = cleanEvidence(raw.evidence, fallbackTitle)
  const quotedTitles = evidence.map(({ chapterTitle }) => chapterTitle)
  const chapterTitles = distinctTexts([...distinctTexts(raw.chapterTitles, 100), ...quotedTitles, fallbackTitle])
  return {
    name,
    assetKind: inferCharacterAssetKind({ name, role, tags, assetKind: raw.assetKind }),
    aliases: distinctTexts(readTags(raw.aliases), 8).filter((alias) => alias !== name),
    role,
    description: scalarText(raw.description) || (isRoster ? role : DEFAULT_CHARACTER_DESCRIPTION),
    tags: tagsWithForm(tags, raw.form),
    ageProfile: normalizeCharacterAgeProfile(profileOf(raw.ageProfile, 'ageDescription', 'lifeStage')),
    voiceProfile: normalizeCharacterVoiceProfile(profileOf(raw.voiceProfile, 'description')),
    evidence,
    firstSeenTitle: scalarText(raw.firstSeenTitle) || quotedTitles[0] || fallbackTitle || (chapterTitles[0] ?? ''),
    chapterTitles,
    appearanceCount: Math.round(clampedNumber(raw.appearanceCount, 1, 999, evidence.length || 1)),
    confidence: readConfidence(raw.confidence, evidence),
    importance: readImportance(raw.importance),
  }
}

function readAppearance(raw: UnknownRecord, fallbackTitle: string): ExtractedAppearance {
  const evidence = cleanEvidence(raw.evidence, fallbackTitle)
  return {
    ...textFields(raw, 'characterName', 'name'),
    kind: normalizeAppearanceKind(raw.kind),
    ...textFields(raw, 'stableTraits', 'deltaDescription', 'generationPrompt'),
    evidence,
    confidence: readConfidence(raw.confidence, evidence),
  }
}

/** By these names the model was told of people, and it copies them. */
function settledNames({ existingCharacterNames, knownCandidateNames, rosterCharacters }: StepContext) {
  const asked = recordList(rosterCharacters).map(({ name }) => name)
  const ofProject = toldApartByNotes(distinctTexts(existingCharacterNames))
  return new Set([...distinctTexts(asked), ...distinctTexts(knownCandidateNames), ...ofProject])
}

export const characterExtractionHandler: AiTaskHandler<'fulltext-character-extract'> = {
  name: 'fulltext-character-extract',
  outputType: 'json',
  maxSkills: 1,
  defaultCapabilities: ['characters'],
  buildPrompt: buildCharacterExtractionPrompt,
  normalize(reply, { context }) {
    const { data, pass, marks } = readRosterReply(reply, context, ['characters', 'appearances'])
    const fallbackTitle = fallbackChapterTitle(context.chunkText)
    const isRoster = pass === 'roster'
    const settled = settledNames(context)
    const characters = withPlainNames(
      recordList(data.characters).map((raw) => readCharacter(raw, fallbackTitle, isRoster)),
      settled,
    )
    const names = new Set([...characters.map(({ name }) => name), ...settled])
    return {
      ...marks,
      rawCharacterCount: asList(data.characters).length,
      rawAppearanceCount: asList(data.appearances).length,
      characters: characters
        .filter(({ name }) => name)
        .slice(0, isRoster ? EXTRACTION_LIMITS.rosterCharacters : EXTRACTION_LIMITS.characters),
      appearances: provenFirst(recordList(data.appearances).map((raw) => readAppearance(raw, fallbackTitle)))
        .map((look) => ({ ...look, characterName: plainOwner(look.characterName, names) }))
        .filter(({ characterName, name }) => characterName && name)
        .slice(0, EXTRACTION_LIMITS.appearances),
    }
  },
  // A chunk without anybody in it is a proper answer.
  texts: textsUnder('role', 'description', 'stableTraits', 'deltaDescription', 'generationPrompt'),
  validate: () => true,
  isPartialExtraction,
}
