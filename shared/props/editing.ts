// How a prop is made and changed.
import { givenFields } from '@shared/assets/given-fields'
import { rememberingRemovals } from '@shared/assets/removed-labels'
import { nowIso } from '@shared/values'
import { isSpecificPropName } from './labels'
import { aliasesBeside } from './merge'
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

/** Until the author has named it. */
const NEW_NAME = /^新道具 \d+$/

/** The text goes on calling it by the name that its author has changed. 钥匙 would lead to any key. */
function rememberingName({ name, type }: PropItemRecord, next: PropItemRecord): PropItemRecord {
  const isTelling = !NEW_NAME.test(name) && isSpecificPropName(name, type)
  return next.name === name || !isTelling
    ? next
    : { ...next, aliases: aliasesBeside(next.name, [...next.aliases, name]) }
}

export const updatedPropItem = (prop: PropItemRecord, fields: PropItemFields) =>
  rememberingRemovals(prop, rememberingName(prop, writtenProp(prop, fields, prop.id, prop.sortOrder)))
