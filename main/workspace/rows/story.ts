import type {
  CharacterRelationship,
  InspirationEntry,
  OrganizationMembership,
  OrganizationRecord,
  PlotThread,
  WorldviewEntry,
} from '@shared/workspace/types'
import { defineOpenCodec, integer, list, number, optionalText, text, times } from './codec'

export const worldviewEntryCodec = defineOpenCodec<WorldviewEntry>({
  id: text,
  type: text,
  title: text,
  content: text,
  sortOrder: integer,
  ...times,
})

export const organizationCodec = defineOpenCodec<OrganizationRecord>({
  id: text,
  name: text,
  type: text,
  description: text,
  motto: text,
  color: text,
  sortOrder: integer,
  ...times,
})

export const relationshipCodec = defineOpenCodec<CharacterRelationship>({
  id: text,
  fromCharacterId: text,
  toCharacterId: text,
  type: text,
  description: text,
  intensity: number,
  ...times,
})

export const membershipCodec = defineOpenCodec<OrganizationMembership>({
  id: text,
  characterId: text,
  organizationId: text,
  role: text,
  notes: text,
  ...times,
})

export const inspirationEntryCodec = defineOpenCodec<InspirationEntry>({
  id: text,
  type: text,
  title: text,
  content: text,
  tags: list,
  source: text,
  sortOrder: integer,
  ...times,
})

export const plotThreadCodec = defineOpenCodec<PlotThread>({
  id: text,
  title: text,
  description: text,
  openedInChapterId: text,
  status: text,
  closedInChapterId: optionalText,
  tags: list,
  ...times,
})
