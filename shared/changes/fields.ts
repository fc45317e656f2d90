// What the fields of the records mean to somebody who merges them.
import type { AdaptationRun } from '@shared/adaptation/run-types'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import type { CharacterAssetComplianceEntry, CharacterProfileGrounds } from '@shared/characters/types'
import type { AssetExtractionRecord } from '@shared/extraction/types'
import type { FusionEpisodeDraft, FusionEpisodeSlot, FusionScriptDraft } from '@shared/fusion/types'
import { pictureFieldsOf } from '@shared/images/file-fields'
import {
  CHAPTER_ASSET_ID_KEYS,
  type ChapterCloudAssetRef,
  type EpisodeImageOverride,
  IMAGE_ENTITY_TYPES,
} from '@shared/images/types'
import type { PropAppearance, PropItemRecord } from '@shared/props/types'
import type { EvidenceSnippet, SceneAssetState, SceneSourceRef } from '@shared/scenes/types'
import type { StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { asRecord, asText, isRecord, isSameValue, type UnknownRecord } from '@shared/values'
import type { SceneArtDirection, VisualStyleProfile } from '@shared/visual-style/types'
import type { PlotThread, Works } from '@shared/workspace/types'

type RecordsIn<T> = T extends readonly (infer Entry)[]
  ? RecordsIn<Entry>
  : T extends object
    ? T | RecordsIn<T[keyof T]>
    : never
type AnyRecord = RecordsIn<Works | AdaptationRun>
/** Without the keys of a map, which may be any. */
type FieldOf<T> = keyof { [Field in keyof T as string extends Field ? never : Field]: T[Field] } & string
type OthersWith<Mark, Kind, Other = Exclude<AnyRecord, Kind>> = Other extends unknown
  ? [Mark] extends [FieldOf<Other>]
    ? Other
    : never
  : never

interface Rule {
  /** A record that has them all is of the rule's kind. */
  marks: readonly string[]
  fields: readonly [leading: string, ...others: string[]]
}

/** A record does not say of what kind it is, so the compiler refuses marks that another kind has, too. */
const ruleOf =
  <Kind extends object>() =>
  <Mark extends FieldOf<Kind>>(
    marks: readonly Mark[] &
      ([OthersWith<Mark, Kind>] extends [never] ? unknown : { alsoMarks: OthersWith<Mark, Kind> }),
    fields: readonly [FieldOf<Kind>, ...FieldOf<Kind>[]],
  ): Rule => ({ marks, fields })

/**
 * Fields that say one thing together, the leading one first. Where two writers differ in that, all come from one of
 * them; else each is merged by itself.
 */
const TOGETHER: readonly Rule[] = [
  ruleOf<ChapterRecord>()(['volumeId', 'outlineItemId'], ['volumeId', 'outlineItemId']),
  ruleOf<ChapterParallelDocument>()(
    ['sourceChapterContentHash'],
    ['sourceChapterContentHash', 'sourceMark', 'sourceText', 'sourceChapterCharacterCount'],
  ),
  ruleOf<StoryboardSoftCheckReport>()(['initialIssueCount'], ['sourceHash', 'sourceMark']),
  ruleOf<AssetExtractionRecord>()(['textHash'], ['textHash', 'sourceMark', 'textLength']),
  ruleOf<PlotThread>()(['openedInChapterId'], ['status', 'closedInChapterId']),
  ruleOf<VisualStyleProfile>()(
    ['sharedPrompt'],
    [
      'presetId',
      'name',
      'renderMode',
      'styleConstraint',
      'sharedPrompt',
      'negativePrompt',
      'scene',
      'character',
      'propPrompt',
    ],
  ),
  ruleOf<SceneArtDirection>()(['richness'], ['presetId', 'richness', 'customPrompt', 'richnessOverride']),
  ruleOf<CharacterProfileGrounds>()(['basis'], ['basis', 'evidence', 'confidence']),
  // What a check says of a picture may lack any of the others.
  ...(['assetId', 'checkedAt', 'errorMessage'] as const).map((mark) =>
    ruleOf<CharacterAssetComplianceEntry>()(['status', mark], ['status', 'assetId', 'checkedAt', 'errorMessage']),
  ),
  ruleOf<SceneAssetState>()(['isBaseState'], ['isBaseState', 'baseSceneId']),
  ruleOf<PropItemRecord>()(['characterIds', 'characterId'], ['characterIds', 'characterId']),
  // Two drafts of one episode are never mixed. What was changed in one by hand is merged by itself.
  ruleOf<FusionEpisodeDraft>()(
    ['endingHook', 'inputFingerprint'],
    [
      'generatedAt',
      'inputFingerprint',
      'instruction',
      'title',
      'wordTarget',
      'conflict',
      'summary',
      'endingHook',
      'sourceEvidenceRefs',
      'sourceEvidence',
      'dialogueAnchors',
      'status',
      'isEdited',
      'seen',
    ],
  ),
  ruleOf<FusionScriptDraft>()(
    ['screenplay'],
    [
      'generatedAt',
      'inputFingerprint',
      'instruction',
      'title',
      'screenplay',
      'durationSeconds',
      'sceneCount',
      'continuityLedger',
      'sourceEvidenceRefs',
      'dialogueAnchors',
      'validationWarnings',
      'status',
      'error',
    ],
  ),
  ruleOf<AdaptationRun>()(
    ['longTextJobId'],
    [
      'longTextJobId',
      'longTextAppliedResultId',
      'longTextProjectId',
      'longTextTask',
      'longTextTargetId',
      'longTextOnlyGaps',
      'longTextRequestedEditRevision',
    ],
  ),
]

/** The sets of fields that are one in such a record. */
export const fieldsTogether = (record: UnknownRecord): Rule['fields'][] =>
  TOGETHER.filter(({ marks }) => marks.every((mark) => mark in record)).map(({ fields }) => fields)

type FieldsOf<Kinds> = {
  [Kind in keyof Kinds]: readonly [keyof Kinds[Kind] & string, ...(keyof Kinds[Kind] & string)[]]
}

const pictures = new Set<string>(
  IMAGE_ENTITY_TYPES.flatMap((type) => pictureFieldsOf(type)).flatMap(({ at, kind }) =>
    kind?.endsWith('-image') ? at.replace(/.*\./, '') : [],
  ),
)
/** Lists of texts from which each writer adds and removes single ones. */
const sets = new Set<string>([
  'tags',
  'aliases',
  'chapterTitles',
  'removedLabels',
  'ownTexts',
  'formerNames',
  'formerFamilies',
  ...pictures,
  ...CHAPTER_ASSET_ID_KEYS,
])

/** Lists whose entries have no id: what an entry speaks of is its name. */
const NAMED_BY: FieldsOf<{
  imageOverrides: EpisodeImageOverride
  cloudAssetRefs: ChapterCloudAssetRef
  episodes: FusionEpisodeSlot
  evidence: EvidenceSnippet
  sourceEvidence: EvidenceSnippet
  sourceRefs: SceneSourceRef
  appearances: PropAppearance
}> = {
  imageOverrides: ['assetKey', 'documentId', 'segmentText'],
  cloudAssetRefs: ['cloudProjectId', 'cloudMediaId'],
  episodes: ['episodeNumber'],
  // Whoever reads other chapters at the same time finds other places of the same card.
  evidence: ['snippet', 'chapterTitle'],
  sourceEvidence: ['snippet', 'chapterTitle'],
  sourceRefs: ['snippet', 'chapterTitle'],
  appearances: ['snippet', 'chapterTitle', 'sceneName'],
}
const namingFields = new Map<string | undefined, readonly [string, ...string[]]>(Object.entries(NAMED_BY))

/** They follow from what else was done: no author's work, and nothing to argue about. */
const FOLLOWING = new Set(
  'createdAt updatedAt lastEdited sortOrder wordCount isBase summarySource humanizedFrom titledChapters'.split(' '),
)
export const isFollowing = (field: string | undefined) => field !== undefined && FOLLOWING.has(field)

function nameOf(field: string | undefined, entry: unknown): unknown {
  const naming = isRecord(entry) && namingFields.get(field)
  // Records of other kinds have lists of the same name.
  if (naming && entry[naming[0]] !== undefined) return JSON.stringify(naming.map((name) => entry[name]))
  if (isRecord(entry)) return entry.id ?? entry.key ?? (field === 'tags' ? entry.label : undefined)
  return field && sets.has(field) ? entry : undefined
}

/** The entries of such a field by id, path or value; nothing when the list is one value, or no list. */
export function namedEntries(field: string | undefined, list: unknown): Map<string, unknown> | undefined {
  if (!Array.isArray(list)) return undefined
  const entries = new Map<string, unknown>()
  for (const entry of list) {
    const name = nameOf(field, entry)
    if (typeof name !== 'string' || entries.has(name)) return undefined
    entries.set(name, entry)
  }
  return entries
}

/** Whether an author has worked on the entry. A picture that has arrived is no reason to keep what was deleted. */
export function isEdited(before: unknown, after: unknown): boolean {
  if (Array.isArray(before) && Array.isArray(after) && before.length === after.length)
    return before.some((entry, index) => isEdited(entry, after[index]))
  if (!isRecord(before) || !isRecord(after)) return !isSameValue(before, after)
  return Object.keys({ ...before, ...after }).some(
    (field) => !isFollowing(field) && !pictures.has(field) && isEdited(before[field], after[field]),
  )
}

/** Two have renamed one record at once. Texts say both names by then, so the one that yields is a former name, or an alias. */
export function withYieldedName(record: UnknownRecord, base: UnknownRecord, sides: readonly UnknownRecord[]) {
  const list = record.formerNames ? 'formerNames' : 'aliases'
  const known = record[list]
  if (!Array.isArray(known)) return record
  const yielded = (['name', 'title'] as const).flatMap((field) => {
    const [before = '', present, ...names] = [base, record, ...sides].map((side) => asText(side[field]).trim())
    return names.includes(before) ? [] : names.filter((name) => name !== present)
  })
  const telling = yielded.filter((name) => name.length > 1 && !known.includes(name))
  return telling.length > 0 ? { ...record, [list]: [...known, ...telling] } : record
}

/** The flags of the looks follow the id that names the base. */
export function withBaseFlags(record: UnknownRecord): UnknownRecord {
  const { baseAppearanceId, appearanceVariants } = record
  if (!baseAppearanceId || !Array.isArray(appearanceVariants)) return record
  const flagged = appearanceVariants.map((look: unknown) => {
    const isBase = asRecord(look).id === baseAppearanceId
    return asRecord(look).isBase === isBase ? look : { ...asRecord(look), isBase }
  })
  return { ...record, appearanceVariants: flagged }
}
