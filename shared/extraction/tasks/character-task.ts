// Reads the characters of one chunk, and their appearances. A missing or mistyped field takes its default.
import type { AiTaskHandler } from '@shared/ai/handler'
import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { normalizeAppearanceKind } from '@shared/characters/appearance'
import { inferCharacterAssetKind } from '@shared/characters/asset-kind'
import { cleanEvidence } from '@shared/characters/profile-grounds'
import { CHARACTER_IMPORTANCES } from '@shared/characters/types'
import { normalizeCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { asList, choice, clampedNumber, recordList, scalarText, type UnknownRecord } from '@shared/values'
import {
  DEFAULT_CHARACTER_DESCRIPTION,
  EXTRACTION_LIMITS,
  type ExtractedAppearance,
  type ExtractedCharacter,
  UNCONFIRMED_ROLE,
} from '../candidates'
import { fallbackChapterTitle } from '../headings'
import { buildCharacterExtractionPrompt } from './character-prompt'
import { distinctTexts, isPartialExtraction, readRosterReply } from './common'

const MAX_UNPROVEN_CONFIDENCE = 0.4

function readCharacter(raw: UnknownRecord, fallbackTitle: string, isRoster: boolean): ExtractedCharacter {
  const name = scalarText(raw.name)
  const role = scalarText(raw.role) || UNCONFIRMED_ROLE
  const tags = distinctTexts(raw.tags, 4)
  const evidence = cleanEvidence(raw.evidence, fallbackTitle)
  const quotedTitles = evidence.map(({ chapterTitle }) => chapterTitle)
  const chapterTitles = distinctTexts([...distinctTexts(raw.chapterTitles, 100), ...quotedTitles, fallbackTitle])
  return {
    name,
    assetKind: inferCharacterAssetKind({ name, role, tags, assetKind: raw.assetKind }),
    aliases: distinctTexts(raw.aliases, 8).filter((alias) => alias !== name),
    role,
    description: scalarText(raw.description) || (isRoster ? role : DEFAULT_CHARACTER_DESCRIPTION),
    tags,
    ageProfile: normalizeCharacterAgeProfile(raw.ageProfile),
    voiceProfile: normalizeCharacterVoiceProfile(raw.voiceProfile),
    evidence,
    firstSeenTitle: scalarText(raw.firstSeenTitle) || quotedTitles[0] || fallbackTitle || (chapterTitles[0] ?? ''),
    chapterTitles,
    appearanceCount: Math.round(clampedNumber(raw.appearanceCount, 1, 999, evidence.length || 1)),
    confidence: Math.min(clampedNumber(raw.confidence, 0, 1, 0.6), evidence.length ? 1 : MAX_UNPROVEN_CONFIDENCE),
    importance: choice(scalarText(raw.importance), CHARACTER_IMPORTANCES, 'minor'),
  }
}

function readAppearance(raw: UnknownRecord, fallbackTitle: string): ExtractedAppearance {
  return {
    characterName: scalarText(raw.characterName),
    name: scalarText(raw.name),
    kind: normalizeAppearanceKind(raw.kind),
    stableTraits: scalarText(raw.stableTraits),
    deltaDescription: scalarText(raw.deltaDescription),
    generationPrompt: scalarText(raw.generationPrompt),
    evidence: cleanEvidence(raw.evidence, fallbackTitle),
    confidence: clampedNumber(raw.confidence, 0, 1, 0.6),
  }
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
    return {
      ...marks,
      rawCharacterCount: asList(data.characters).length,
      rawAppearanceCount: asList(data.appearances).length,
      characters: recordList(data.characters)
        .map((raw) => readCharacter(raw, fallbackTitle, isRoster))
        .filter(({ name }) => name)
        .slice(0, isRoster ? EXTRACTION_LIMITS.rosterCharacters : EXTRACTION_LIMITS.characters),
      appearances: recordList(data.appearances)
        .map((raw) => readAppearance(raw, fallbackTitle))
        .filter(({ characterName, name, evidence }) => characterName && name && evidence.length)
        .slice(0, EXTRACTION_LIMITS.appearances),
    }
  },
  // A chunk without anybody in it is a proper answer.
  validate: () => true,
  isPartialExtraction,
}
