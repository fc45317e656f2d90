/** The global that tests set. An edit in place is never saved; under this switch it throws instead. */
export const FREEZE_RECORDS_SWITCH = 'plotVaneFreezesRecords'

function deepFreeze(value: unknown): void {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value) || ArrayBuffer.isView(value)) return
  Object.freeze(value)
  for (const member of Object.values(value)) deepFreeze(member)
}

/** Marks records that must be replaced rather than changed. Outside tests it does nothing. */
export function frozenInTests<T>(records: T): T {
  if (FREEZE_RECORDS_SWITCH in globalThis) deepFreeze(records)
  return records
}

export function freezeRecordsFromNowOn(): void {
  Object.assign(globalThis, { [FREEZE_RECORDS_SWITCH]: true })
}
