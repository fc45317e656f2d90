import type { CanvasModelCatalog, ModelKind } from '@shared/canvas/catalog/types'
import { isRecord, recordList, type UnknownRecord } from '@shared/values'

const CAPABILITY_FIELDS: Record<ModelKind, readonly string[]> = {
  llm: ['llm', 'writing'],
  image: ['image'],
  video: ['video'],
  audio: ['audio'],
}

const isOn = ({ enabled, disabled }: UnknownRecord) => enabled !== false && disabled !== true

/** Whether the cloud has switched the model off, altogether or for this kind of work. Without a kind, for any. */
export function isCloudModelEnabled(entry: unknown, kind?: ModelKind): boolean {
  if (!isRecord(entry) || !isOn(entry)) return false
  const fields = kind ? CAPABILITY_FIELDS[kind] : Object.values(CAPABILITY_FIELDS).flat()
  return recordList(fields.map((field) => entry[field])).every(isOn)
}

/** The model of the catalog that a request names, if it may be used. */
export function findEnabledModel<Kind extends ModelKind>(
  catalog: CanvasModelCatalog,
  kind: Kind,
  value: string,
): CanvasModelCatalog[Kind][number] | undefined {
  const models: readonly CanvasModelCatalog[Kind][number][] = catalog[kind]
  return models.find((entry) => entry.value === value && isCloudModelEnabled(entry, kind))
}
