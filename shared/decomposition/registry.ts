// Folds the readings of a job into its list of candidates.
import { inferCharacterAssetKind } from '../characters/asset-kind'
import { inferCharacterEntityForm } from '../characters/form'
import { stableId } from '../long-text-decomposition/stable-id'
import { toSimplified } from '../text/script'
import { nowIso } from '../values'
import { aliasesFrom, chapterCountOf, mergeRegistryEntries, namesOf, withNameIndex } from './registry-edits'
import type {
  AssetRegistry,
  AssetRegistryEntry,
  AssetTopic,
  DecompositionJob,
  DecompositionRecord,
  ReadingObservation,
} from './types'
import { byTopic, selectedAssetTopics, TOPIC_LABEL } from './units'

/** The records that were made for the job and their units as these stand now. */
export function activeRecords(job: DecompositionJob, records: readonly DecompositionRecord[]): DecompositionRecord[] {
  // Outdated records are passed over, not deleted. A record whose unit has left the job is dropped
  // too, because the lookup then gives undefined, which equals no revision.
  return records.filter(
    ({ outputVersion, inputRevision, unitId }) =>
      outputVersion === job.outputVersion && inputRevision === job.units[unitId]?.inputRevision,
  )
}

/**
 * For comparing only; entries keep the name as the reader wrote it. NFKC folds full-width letters,
 * so "Ａｎｎ " and "ann" meet.
 */
const comparable = (name: string) => toSimplified(name.normalize('NFKC').trim().toLowerCase())

function isSought(job: DecompositionJob, topic: AssetTopic, observation: ReadingObservation): boolean {
  if (job.extractionMode !== 'gap-fill' || job.targetedTopic !== topic) return true
  // With neither a name nor an alias to look for, the list is empty and every observation of the
  // targeted topic is turned away.
  const { name = '', aliases = [] } = job.targetedAsset ?? {}
  const sought = [name, ...aliases].map(comparable).filter(Boolean)
  // One shared name is enough, and an alias may match the sought name or the other way round.
  return namesOf(observation).some((text) => sought.includes(comparable(text)))
}

/**
 * An observation has no role of its own, so its description serves as both role and description.
 */
function classify(name: string, { description, form = 'unknown', assetKind }: ReadingObservation) {
  return {
    form: inferCharacterEntityForm({ name, role: description, description, characterForm: form }),
    assetKind: inferCharacterAssetKind({ name, role: description, assetKind }),
  }
}

/** A reader who could not tell the shape has seen the one whom the others saw, of two the one with more chapters. */
function withUnclearForms(entries: AssetRegistryEntry[]): AssetRegistryEntry[] {
  // The reduce starts from all entries, not just the unclear ones, and each merge works on the
  // list the last one left. Scenes and props have no form and pass through untouched.
  return entries
    .filter(({ form }) => form === 'unknown')
    .reduce((list, unclear) => {
      const isNamesake = ({ name, assetKind, form }: AssetRegistryEntry) =>
        name === unclear.name && assetKind === unclear.assetKind && form !== 'unknown'
      // If a human namesake has five chapters and an animal one two, the unclear entry joins the
      // human.
      const [known] = list.filter(isNamesake).sort((a, b) => chapterCountOf(b.mentions) - chapterCountOf(a.mentions))
      // The merge keeps the id of whichever entry appears first, which may be the unclear one, and
      // takes the form from the mentions where it is known.
      return known ? mergeRegistryEntries(list, [known.id, unclear.id]) : list
    }, entries)
}

function entriesOf(job: DecompositionJob, records: readonly DecompositionRecord[], topic: AssetTopic) {
  const entries = new Map<string, AssetRegistryEntry>()
  for (const { id: recordId, submission } of records) {
    if (submission.kind !== 'reading') continue
    const { chapterId, chapterOrder } = submission.data
    const observations = submission.data[topic].filter((observation) => isSought(job, topic, observation))
    for (const [index, observation] of observations.entries()) {
      const name = observation.name.trim()
      if (!name) continue
      // A person and a dog of one name stay two entries.
      const kind = topic === 'characters' ? classify(name, observation) : {}
      // For a character the key is name, form and asset kind; for a scene or prop the name alone.
      // The entry's id is built from this key, so changing the key's make-up changes the ids that
      // saved decisions and cards refer to.
      const key = [name, ...Object.values(kind)].join('\0')
      const entry = entries.get(key) ?? {
        id: stableId('ra', job.id, topic, key),
        name,
        aliases: [],
        mentions: [],
        ...kind,
        firstChapterOrder: chapterOrder,
        chunkCount: 0,
      }
      const { description, sources } = observation
      const aliases = aliasesFrom(name, observation.aliases)
      // The index separates two observations of one name within a record. It counts what is left
      // after the filter above, blank names included.
      const id = stableId('rm', job.id, recordId, topic, String(index))
      // `push` returns the new length, so the count equals the number of mentions; two in one
      // chapter count twice.
      entry.chunkCount = entry.mentions.push({ id, chapterId, chapterOrder, aliases, description, sources, ...kind })
      entry.aliases = aliasesFrom(name, [...entry.aliases, ...aliases])
      entry.firstChapterOrder = Math.min(entry.firstChapterOrder, chapterOrder)
      entries.set(key, entry)
    }
  }
  // Merging comes before sorting, since a merge just strings the mentions of its entries together.
  const found = withUnclearForms([...entries.values()])
  // Readers finish in any order; the author reads the mentions in that of the book.
  for (const { mentions } of found) mentions.sort((a, b) => a.chapterOrder - b.chapterOrder)
  return found.sort((a, b) => a.firstChapterOrder - b.firstChapterOrder || a.name.localeCompare(b.name))
}

export function buildAssetRegistry(job: DecompositionJob, records: readonly DecompositionRecord[]): AssetRegistry {
  const active = activeRecords(job, records)
  const selected = selectedAssetTopics(job)
  // A topic that was not selected still gets an empty list, so code may read all three without
  // checking.
  const lists = byTopic((topic) => (selected.includes(topic) ? entriesOf(job, active, topic) : []))
  return withNameIndex({ version: 1, updatedAt: nowIso(), editedByUser: false, ...lists, nameIndex: {} })
}

/** Why a job for one asset cannot go on when its readers have seen nothing of that. */
export function targetMissingText({ targetedTopic, targetedAsset }: DecompositionJob): string {
  const topic = targetedTopic ? TOPIC_LABEL[targetedTopic] : ''
  return `在已定位正文中没有找到“${targetedAsset?.name || '目标资产'}”的${topic}观察；未写入图鉴`
}

export function assertTargetObserved(job: DecompositionJob, registry: AssetRegistry): void {
  const { extractionMode, targetedTopic } = job
  // The readings were already narrowed to the targeted asset when the list was built, so an empty
  // list means that nobody saw it.
  if (extractionMode !== 'gap-fill' || !targetedTopic || registry[targetedTopic].length > 0) return
  throw new Error(targetMissingText(job))
}
