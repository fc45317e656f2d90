import { toSimplified } from '@shared/text/script'
import { asRecord, asText, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { GENRE_QUALITY_PROFILES } from './genre-profiles'
import { FALLBACK_GENRE_ID, type GenreQualityProfile } from './genre-types'

const NEGATION_REACH = 10
const ENDS_IN_NEGATION =
  /(?:不要|别|禁止|避免|避开|不走|不按|不套|不是|不能写成|不要写成|别写成|拒绝|排除)[\s"'“”「」《》、，。:：-]*$/

/** 不要写成甜宠 does not ask for that genre. */
export function hasAffirmativeAlias(text: string, alias: string): boolean {
  if (!alias) return false
  for (let at = text.indexOf(alias); at >= 0; at = text.indexOf(alias, at + alias.length)) {
    if (!ENDS_IN_NEGATION.test(text.slice(Math.max(0, at - NEGATION_REACH), at))) return true
  }
  return false
}

export function getGenreQualityProfileById(id: unknown): GenreQualityProfile | undefined {
  const wanted = trimmedText(id)
  return GENRE_QUALITY_PROFILES.find(({ genreId }) => genreId === wanted)
}

export function findGenreQualityProfileInText(text: string): GenreQualityProfile | undefined {
  const simplified = toSimplified(text)
  return GENRE_QUALITY_PROFILES.find(({ aliases }) => aliases.some((alias) => hasAffirmativeAlias(simplified, alias)))
}

export interface GenreEvidence {
  genre?: unknown
  projectGenre?: unknown
  chapterTitle?: unknown
  chapterSummary?: unknown
  userPrompt?: unknown
  workflowDocuments?: unknown
}

export function resolveGenreQualityProfile(evidence: GenreEvidence = {}): GenreQualityProfile {
  const documents = recordList(evidence.workflowDocuments)
  const byPriority = [
    [evidence.genre, evidence.projectGenre],
    [evidence.chapterTitle, evidence.chapterSummary],
    [evidence.userPrompt],
    documents.flatMap(({ title, key, content }) => [asText(title) || key, content]),
  ]
  for (const values of byPriority) {
    const profile = findGenreQualityProfileInText(values.map((value) => asText(value)).join('\n'))
    if (profile) return profile
  }
  return getGenreQualityProfileById(FALLBACK_GENRE_ID) ?? GENRE_QUALITY_PROFILES[0]
}

/** The profile that a task's context names by its first non-empty id, else the one that its texts speak of. */
export function resolveContextGenreProfile(context: UnknownRecord): GenreQualityProfile {
  const id = [
    context.genreQualityProfileId,
    context.genreProfileId,
    asRecord(context.genreQualityProfile).genreId,
    asRecord(context.deterministicReport).profileId,
  ].find((candidate) => trimmedText(candidate))
  return getGenreQualityProfileById(id) ?? resolveGenreQualityProfile(context)
}
