// How a prop is made and changed.
import { givenFields } from '@shared/assets/given-fields'
import { rememberingRemovals } from '@shared/assets/removed-labels'
import { nowIso } from '@shared/values'
import { normalizePropItem } from './normalize'
import type { PropItemRecord } from './types'

export type PropItemFields = Partial<PropItemRecord>

function writtenProp(held: PropItemFields, fields: PropItemFields, id: string, sortOrder: number): PropItemRecord {
  // One holder given alone takes the place of all.
  const holders = fields.characterId === undefined ? {} : { characterIds: [fields.characterId] }
  const given = givenFields(fields, ['name', 'type'])
  return normalizePropItem({ ...held, ...holders, updatedAt: nowIso(), ...given, id }, sortOrder)
}

export const newPropItem = (fields: PropItemFields, id: string, sortOrder: number) =>
  writtenProp({ name: `新道具 ${sortOrder + 1}` }, fields, id, sortOrder)

export const updatedPropItem = (prop: PropItemRecord, fields: PropItemFields) =>
  rememberingRemovals(prop, writtenProp(prop, fields, prop.id, prop.sortOrder))
