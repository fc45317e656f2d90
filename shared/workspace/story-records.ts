/*
 * Turns stored lists of story records, whose shape is not known, into typed ones. Each exported
 * normalizer takes one list, reads its entries through recordList, coerces the members it knows
 * one by one and hands them to storyRecord, which all of them share. Worldview entries,
 * organizations and inspirations also get their place in the list as sortOrder; the others carry
 * none. No state is kept between calls, and no id is checked against the records it points to.
 */
import {
  asText,
  choice,
  dropUndefined,
  idText,
  inStoredOrder,
  numberInRange,
  recordList,
  scalarTextList,
  storedId,
  storedTimes,
  type UnknownRecord,
  withUnknownMembers,
} from '@shared/values'
import type {
  CharacterRelationship,
  InspirationEntry,
  OrganizationMembership,
  OrganizationRecord,
  PlotThread,
  WorldviewEntry,
} from './types'

export const MAX_INSPIRATION_TAGS = 8
/**
 * Stands in only where numberInRange yields null or undefined: the fallback uses ??, so an
 * intensity of 0 stays 0.
 */
export const DEFAULT_RELATIONSHIP_INTENSITY = 50

/** Completes the given members with the record's id, its times and its unknown members. */
function storyRecord<T extends object>(stored: UnknownRecord, idPrefix: string, members: T) {
  // The times are spread last, so they win over a member of the same name.
  return withUnknownMembers(stored, { id: storedId(stored.id, idPrefix), ...members, ...storedTimes(stored) })
}

/**
 * Without the field this is false, and spreading false adds no key, so a record that never had
 * former names does not gain an empty list.
 */
const formerNamesOf = ({ formerNames }: UnknownRecord) =>
  formerNames !== undefined && { formerNames: scalarTextList(formerNames) }

export function normalizeWorldviewEntries(value?: unknown): WorldviewEntry[] {
  // sortOrder is the index after inStoredOrder, so the numbers run 0, 1, 2 without gaps or
  // duplicates.
  return inStoredOrder(recordList(value)).map((entry, sortOrder) =>
    storyRecord(entry, 'world', {
      type: asText(entry.type),
      title: asText(entry.title),
      content: asText(entry.content),
      sortOrder,
      ...formerNamesOf(entry),
    }),
  )
}

export function normalizeOrganizations(value?: unknown): OrganizationRecord[] {
  return inStoredOrder(recordList(value)).map((organization, sortOrder) =>
    storyRecord(organization, 'org', {
      name: asText(organization.name),
      type: asText(organization.type),
      description: asText(organization.description),
      motto: asText(organization.motto),
      color: asText(organization.color),
      sortOrder,
      ...formerNamesOf(organization),
    }),
  )
}

export function normalizeCharacterRelationships(value?: unknown): CharacterRelationship[] {
  return recordList(value).map((relationship) =>
    storyRecord(relationship, 'relationship', {
      fromCharacterId: idText(relationship.fromCharacterId),
      toCharacterId: idText(relationship.toCharacterId),
      type: asText(relationship.type),
      description: asText(relationship.description),
      intensity: numberInRange(relationship.intensity, 0, 100) ?? DEFAULT_RELATIONSHIP_INTENSITY,
      ...formerNamesOf(relationship),
    }),
  )
}

export function normalizeOrganizationMemberships(value?: unknown): OrganizationMembership[] {
  return recordList(value).map((membership) =>
    storyRecord(membership, 'membership', {
      characterId: idText(membership.characterId),
      organizationId: idText(membership.organizationId),
      role: asText(membership.role),
      notes: asText(membership.notes),
    }),
  )
}

/**
 * Any source but the exact text 'manual' counts as 'ai', a missing one too.
 */
export function normalizeInspirationEntries(value?: unknown): InspirationEntry[] {
  return inStoredOrder(recordList(value)).map((entry, sortOrder) =>
    storyRecord(entry, 'inspiration', {
      type: asText(entry.type),
      title: asText(entry.title),
      content: asText(entry.content),
      tags: scalarTextList(entry.tags, MAX_INSPIRATION_TAGS),
      source: entry.source === 'manual' ? 'manual' : 'ai',
      sortOrder,
    }),
  )
}

/**
 * A thread without a valid status takes it from closedInChapterId: resolved if that is set,
 * otherwise open. An empty closedInChapterId becomes undefined, and dropUndefined then removes the
 * key.
 */
export function normalizePlotThreads(value?: unknown): PlotThread[] {
  return recordList(value).map((thread) =>
    dropUndefined(
      storyRecord(thread, 'thread', {
        title: asText(thread.title),
        description: asText(thread.description),
        openedInChapterId: idText(thread.openedInChapterId),
        status: choice(thread.status, ['open', 'resolved'], thread.closedInChapterId ? 'resolved' : 'open'),
        closedInChapterId: idText(thread.closedInChapterId) || undefined,
        tags: scalarTextList(thread.tags),
        ...formerNamesOf(thread),
      }),
    ),
  )
}
