// Adds what a project lacks to one of its lists, and fills in what is blank there.

import { isStandIn } from '@shared/stand-ins/texts'
import { normalizeLookupKey } from '@shared/text/unit-titles'

export const byTitle = ({ title }: { title: string }) => normalizeLookupKey(title)
export const byName = ({ name }: { name: string }) => byTitle({ title: name })

/** The position of the record that the project has for an offered one, or -1. */
export type Find<Entry> = (list: readonly Entry[], offered: Entry) => number

export const withKey =
  <Entry>(keyOf: (entry: Entry) => string): Find<Entry> =>
  (list, offered) =>
    list.findIndex((entry) => keyOf(entry) === keyOf(offered))

/** The same record when it has nothing to gain. */
export function withBlanksFilled<Field extends string, Held extends Record<Field, string>>(
  held: Held,
  offered: Record<Field, string>,
  fields: readonly Field[],
): Held {
  const gained = fields.filter((field) => isStandIn(held[field]) && !isStandIn(offered[field]))
  return gained.length === 0 ? held : { ...held, ...Object.fromEntries(gained.map((field) => [field, offered[field]])) }
}

export function mergeRecords<Field extends string, Entry extends Record<Field, string>>(
  held: readonly Entry[],
  offered: readonly Entry[],
  find: Find<Entry>,
  fields: readonly Field[],
  complete: (entry: Entry, sortOrder: number) => Entry = (entry) => entry,
): Entry[] {
  const list = [...held]
  for (const entry of offered) {
    const position = find(list, entry)
    const match = list[position]
    if (match) list[position] = withBlanksFilled(match, entry, fields)
    else list.push(complete(entry, list.length))
  }
  return list
}

export const inOrder = <Entry>(entry: Entry, sortOrder: number) => ({ ...entry, sortOrder })
