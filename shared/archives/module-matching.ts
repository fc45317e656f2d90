// Which record of a project an imported one stands for.

import type { CollectionWithIds, EntityIdMap } from '@shared/copies/remap'
import { fingerprintOf } from '@shared/text/digest'
import { normalizeLookupKey } from '@shared/text/unit-titles'
import { groupBy } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { JSON_MODULE_COLLECTIONS, MaterialModule } from './json-envelope'

export type MaterialCollection = (typeof JSON_MODULE_COLLECTIONS)[MaterialModule][number]
/** The messages come with their conversation. */
type MatchedCollection = Exclude<CollectionWithIds, 'messages'>
export type RecordOf<Name extends MatchedCollection> = ProjectWorkspace[Name][number]
export type Material = { [Name in MaterialCollection]: RecordOf<Name>[] }
type Records<Name extends MatchedCollection> = { [Each in Name]: RecordOf<Each>[] }

/** `ref` turns a reference into the id that it has in the project. */
type KeyOf<T> = (record: T, ref: (id: string) => string) => string

const byName: KeyOf<{ name: string }> = ({ name }) => normalizeLookupKey(name)
const byTitle: KeyOf<{ title: string }> = ({ title }) => normalizeLookupKey(title)
const byTitleInVolume: KeyOf<{ title: string; volumeId: string }> = (record, ref) =>
  `${ref(record.volumeId)} ${byTitle(record, ref)}`

/** What is tried after the id, the closest key first. */
const KEYS: { [Name in MatchedCollection]: KeyOf<RecordOf<Name>>[] } = {
  worldviewEntries: [byTitle],
  characters: [byName],
  organizations: [byName],
  characterRelationships: [
    (link, ref) => `${ref(link.fromCharacterId)} ${ref(link.toCharacterId)} ${link.type}`,
    (link, ref) => `${ref(link.fromCharacterId)} ${ref(link.toCharacterId)}`,
  ],
  organizationMemberships: [(member, ref) => `${ref(member.characterId)} ${ref(member.organizationId)}`],
  sceneFamilies: [byName],
  sceneLocations: [(scene, ref) => `${ref(scene.familyId)} ${byName(scene, ref)}`, byName],
  propItems: [byName],
  inspirationEntries: [({ title, content }) => `${title}\n${content}`, byTitle],
  outlineVolumes: [byTitle],
  outlineItems: [byTitleInVolume, byTitle],
  chapters: [byTitleInVolume, byTitle],
  chapterVersions: [
    (version, ref) => `${ref(version.chapterId)} ${version.createdAt} ${fingerprintOf(version.content)}`,
  ],
  chapterParallelDocuments: [
    ({ chapterId, createdAt, title }, ref) => `${ref(chapterId)} ${createdAt} ${title}`,
    ({ chapterId, kind, skillId }, ref) => `${ref(chapterId)} ${kind} ${skillId}`,
  ],
  plotThreads: [byTitle],
  globalAssistantSessions: [({ createdAt, title }) => `${createdAt} ${title}`],
  aiRuns: [({ startedAt, task }) => startedAt && `${startedAt} ${task}`],
}

function matchCollection<Name extends MatchedCollection>(
  name: Name,
  held: Records<Name>,
  imported: Records<Name>,
  matches: Map<string, string>,
): void {
  const keys: KeyOf<RecordOf<Name>>[] = [({ id }) => id, ...KEYS[name]]
  for (const keyOf of keys) {
    const taken = new Set(matches.values())
    const free = held[name].filter(({ id }) => !taken.has(id))
    const unmatched = imported[name].filter(({ id }) => !matches.has(id))
    const candidates = groupBy(free, (record) => keyOf(record, (id) => id))
    for (const [key, records] of groupBy(unmatched, (record) => keyOf(record, (id) => matches.get(id) ?? id))) {
      // Of namesakes the last ones: those are what an earlier import of the file has added.
      const namesakes = key ? (candidates.get(key)?.slice(-records.length) ?? []) : []
      for (const [index, { id }] of records.entries()) {
        const namesake = namesakes[index]
        if (namesake) matches.set(id, namesake.id)
      }
    }
  }
}

/** One stands after those that it refers to. */
export const ALL_COLLECTIONS = Object.keys(KEYS) as readonly MatchedCollection[]

/** Imported id → the id of the record that it replaces: by id, else by name or title. `known` are sure already. */
export function matchRecords<Name extends MatchedCollection>(
  collections: readonly Name[],
  held: Records<Name>,
  imported: Records<Name>,
  known?: EntityIdMap,
): EntityIdMap {
  const matches = new Map(known)
  for (const name of collections) matchCollection(name, held, imported, matches)
  return matches
}
