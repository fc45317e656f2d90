import { toSimplified } from '@shared/text/script'
import { asRecord, asText, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { GENRE_QUALITY_PROFILES } from './genre-profiles'
import { FALLBACK_GENRE_ID, type GenreQualityProfile } from './genre-types'

const NEGATION_REACH = 10
/** Neither 特别甜宠 nor 是不是重生 refuses anything, and who is 看恐怖片 lives in another story. */
const ENDS_IN_NEGATION =
  /(?:(?<!是)不(?:想?要|想|写|走|按|套|是|带|含|做|搞|加|涉及|喜欢|能[有写])(?:写?成)?|(?<![特性级类分个区识])别(?:写成)?|没有?|无|(?<![除莫无])非|少一?点|禁止|避免|避开|拒绝|排除|(?<!好)看)[\s"'“”「」《》、，。:：-]*$/
/** They tell of single episodes, and change with them. */
const EPISODE_DOCUMENTS = ['task_plan', 'progress']

/** 不要写成甜宠 does not ask for that genre. */
function affirmativeMentions(text: string, alias: string): number {
  const before = text.split(alias).slice(0, -1)
  return before.filter((passage) => !ENDS_IN_NEGATION.test(passage.slice(-NEGATION_REACH))).length
}

export const hasAffirmativeAlias = (text: string, alias: string): boolean =>
  alias !== '' && affirmativeMentions(text, alias) > 0

export function getGenreQualityProfileById(id: unknown): GenreQualityProfile | undefined {
  const wanted = trimmedText(id)
  return GENRE_QUALITY_PROFILES.find(({ genreId }) => genreId === wanted)
}

export function findGenreQualityProfileInText(text: string): GenreQualityProfile | undefined {
  const simplified = toSimplified(text)
  return GENRE_QUALITY_PROFILES.find(({ aliases }) => aliases.some((alias) => hasAffirmativeAlias(simplified, alias)))
}

/** Fewer mentions in all the papers of a work are no genre: somebody there once had 创业 behind him. */
const LEAST_MENTIONS = 3

/** A long text names several genres in passing, so that one counts which it names more often than all others together. */
function findPrevailingProfile(text: string): GenreQualityProfile | undefined {
  const simplified = toSimplified(text)
  const mentions = GENRE_QUALITY_PROFILES.map(({ aliases }) =>
    aliases.reduce((sum, alias) => sum + affirmativeMentions(simplified, alias), 0),
  )
  const most = Math.max(...mentions)
  const all = mentions.reduce((sum, count) => sum + count, 0)
  return most >= LEAST_MENTIONS && most * 2 > all ? GENRE_QUALITY_PROFILES[mentions.indexOf(most)] : undefined
}

interface GenreEvidence {
  genre?: unknown
  projectGenre?: unknown
  projectPremise?: unknown
  workflowDocuments?: unknown
}

/** What a whole project is judged by. An episode in which somebody watches a 恐怖片 changes nothing about it. */
export function resolveGenreQualityProfile(evidence: GenreEvidence = {}): GenreQualityProfile {
  const { genre, projectGenre, projectPremise, workflowDocuments } = evidence
  // A review's are named after their volume, too.
  const documents = recordList(workflowDocuments).filter(
    ({ key }) => !EPISODE_DOCUMENTS.includes(asText(key).replace(/^.*:/, '')),
  )
  return (
    findGenreQualityProfileInText([genre, projectGenre].map((value) => asText(value)).join('\n')) ??
    findGenreQualityProfileInText(asText(projectPremise)) ??
    findPrevailingProfile(documents.map(({ title, content }) => `${asText(title)}\n${asText(content)}`).join('\n')) ??
    getGenreQualityProfileById(FALLBACK_GENRE_ID) ??
    GENRE_QUALITY_PROFILES[0]
  )
}

/** The profile that a task's context names by its first non-empty id, else the one that its project speaks of. */
export function resolveContextGenreProfile(context: UnknownRecord): GenreQualityProfile {
  const id = [
    context.genreQualityProfileId,
    context.genreProfileId,
    asRecord(context.genreQualityProfile).genreId,
    asRecord(context.deterministicReport).profileId,
  ].find((candidate) => trimmedText(candidate))
  return getGenreQualityProfileById(id) ?? resolveGenreQualityProfile(context)
}
