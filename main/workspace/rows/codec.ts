import { asRecord, isRecord, numberInRange, parseJson, type UnknownRecord, uniqueTrimmedList } from '@shared/values'

export type Cell = string | number | null
/** Column name to value. A column that was not read is absent. */
export type Row = Record<string, Cell | undefined>

/** The stored form of one kind of record, without the columns that place it in a project or a list. */
export interface Codec<T> {
  toRow(record: T): Row
  fromRow(row: Row): T
}

export interface Field {
  /** When it is not the field's name in snake case, with `_json` for a structured value. */
  column?: string
  json?: boolean
  write(value: unknown): Cell
  /** `undefined` leaves the field out of the record. */
  read(cell: Cell | undefined): unknown
}

export function cellText(value: unknown, fallback = ''): string {
  return typeof value === 'string' ? value : String(value ?? fallback)
}

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
const isEmpty = (value: unknown) => typeof value !== 'object' || value === null || Object.keys(value).length === 0

export function textOr(fallback: string): Field {
  const convert = (value: unknown) => cellText(value, fallback)
  return { write: convert, read: convert }
}

export const text = textOr('')

/** Absent is stored as NULL. */
export const optionalText: Field = {
  write: (value) => (value === undefined || value === null ? null : cellText(value)),
  read: (cell) => cell ?? undefined,
}

/** Absent is stored as the empty text. */
export const filledText: Field = { write: text.write, read: (cell) => cell || undefined }

export const number: Field = { write: (value) => (isNumber(value) ? value : 0), read: (cell) => Number(cell ?? 0) }
/** A strict column refuses what is too large for it, and with it the whole save. */
export const integer: Field = {
  ...number,
  write: (value) => Math.trunc(numberInRange(value, Number.MIN_SAFE_INTEGER, Number.MAX_SAFE_INTEGER) ?? 0),
}
export const optionalNumber: Field = { write: (value) => (isNumber(value) ? value : null), read: optionalText.read }
export const flag: Field = { write: (value) => (value ? 1 : 0), read: (cell) => Boolean(cell) }

/** A text of a closed set; `settle` answers a member of it for any value. */
export function settled(settle: (value: unknown) => string): Field {
  return { write: settle, read: settle }
}

/** JSON text. What is missing or malformed reaches `revive` as `undefined`. */
export function json(absent: unknown, revive: (parsed: unknown) => unknown): Field {
  return { json: true, write: (value) => JSON.stringify(value ?? absent), read: (cell) => revive(parseJson(cell)) }
}

export const list = json([], (parsed) => (Array.isArray(parsed) ? parsed : []))
export const object = json({}, asRecord)
export const objectOrNull = json(null, (parsed) => (isRecord(parsed) ? parsed : null))
export const optionalObject = json(null, (parsed) => (isRecord(parsed) ? parsed : undefined))
export const filledList = json([], (parsed) => (isEmpty(parsed) ? undefined : parsed))
export const filledObject = json({}, (parsed) => (isEmpty(parsed) ? undefined : parsed))
export const imageList: Field = {
  json: true,
  write: (value) => JSON.stringify(uniqueTrimmedList(value)),
  read: (cell) => uniqueTrimmedList(parseJson(cell)),
}

export const times = { createdAt: text, updatedAt: text }

/** `null` names a field that is stored elsewhere, so that a field added to the record cannot be forgotten. */
type Fields<T> = { [Key in keyof T]-?: Field | null }

function columnOf(key: string, field: Field): string {
  return field.column ?? key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`) + (field.json ? '_json' : '')
}

export function defineCodec<T extends object>(fields: Fields<T>): Codec<T> {
  const columns = Object.entries<Field | null>(fields).flatMap(([key, field]) =>
    field ? [{ key, column: columnOf(key, field), field }] : [],
  )
  return {
    toRow(record) {
      const row: Row = {}
      for (const { key, column, field } of columns) row[column] = field.write(Reflect.get(record, key))
      return row
    },
    fromRow(row) {
      const record: UnknownRecord = {}
      for (const { key, column, field } of columns) {
        const value = field.read(row[column])
        if (value !== undefined) record[key] = value
      }
      // The table of fields is the proof; the compiler cannot follow it.
      return record as T
    },
  }
}

/** What the record carries beside the fields that have a place of their own, mostly from a newer release. */
export function furtherMembers(record: object, fields: object): string {
  const rest = Object.entries(record).filter(([key]) => !Object.hasOwn(fields, key))
  return rest.length > 0 ? JSON.stringify(Object.fromEntries(rest)) : '{}'
}

export const withFurtherMembers = <T extends object>(record: T, { extra_json }: Row): T =>
  extra_json === '{}' ? record : { ...asRecord(parseJson(extra_json)), ...record }

/** For records that may carry more than their columns hold: the rest passes through `extra_json`. */
export function defineOpenCodec<T extends object>(fields: Partial<Fields<T>>): Codec<T> {
  const codec = defineCodec<T>(fields as Fields<T>)
  return {
    toRow: (record) => ({ ...codec.toRow(record), extra_json: furtherMembers(record, fields) }),
    fromRow: (row) => withFurtherMembers(codec.fromRow(row), row),
  }
}
