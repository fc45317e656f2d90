// What the studios were told, kept outside them.
import { asText } from '@shared/values'
import type { Records } from './records'

/** The texts of each kind are fields of their own: whoever writes one leaves the others as they are. */
export const KINDS = {
  character: { entityType: 'character', texts: ['description', 'appearanceDescription'] },
  prop: { entityType: 'prop_item', texts: ['description', 'visualDescription'] },
  chapter: { entityType: 'chapter', texts: ['content', 'humanizedContent'] },
} as const
export type Kind = keyof typeof KINDS

interface Write {
  author: number
  field: string
  /** Undefined when the record was deleted. */
  value: string | undefined
  /** What the author had before him. */
  before: string | undefined
  /** Not known until the host has answered the save, or been killed before that. */
  acknowledged?: boolean
}

export interface Entry {
  projectId: string
  kind: Kind
  id: string
  writes: Write[]
  /** Texts that a chapter has kept as versions. They go with it when somebody deletes it. */
  versions?: string[]
}

export const keyOf = ({ kind, id }: Pick<Entry, 'kind' | 'id'>) => `${KINDS[kind].entityType}:${id}`

/** Where a text may be found when another has won: in a version, or in the log that tells of conflicts. */
export interface Archive {
  holds(text: string): boolean
  /** The versions of a chapter go with it when somebody deletes it. What the cloud had can be brought back. */
  recalls(text: string): boolean
}

export function createLedger() {
  const entries: Entry[] = []

  function faultsOf(entry: Entry, field: string, found: string | undefined, archive: Archive): string[] {
    const writes = entry.writes.filter((write) => write.field === field)
    // Whoever settles a conflict takes both texts of a chapter from one side, also the one that nobody else has changed.
    const isWhole = entry.kind === 'chapter'
    const authors = new Set((isWhole ? entry.writes : writes).map(({ author }) => author))
    const lastAcknowledged = writes.findLastIndex(({ acknowledged }) => acknowledged)
    if (lastAcknowledged < 0) return []
    const allowed = authors.size > 1 ? writes : writes.slice(lastAcknowledged)
    const faults: string[] = []
    const deletions = writes.filter(({ value }) => value === undefined)
    const wasDeleted = deletions.length > 0
    const isKept = (text: string) => archive.holds(text) || (wasDeleted && archive.recalls(text))
    // Whoever writes another of its texts while it is deleted brings the record back.
    const returned = deletions
      .filter((deletion) => entry.writes.some(({ value, author }) => value !== undefined && author !== deletion.author))
      .map(({ before }) => before)
    const isFormer = isWhole && authors.size > 1 && writes.some(({ before }) => before === found)
    if (!allowed.some(({ value }) => value === found) && !returned.includes(found) && !isFormer) {
      const by = authors.size > 1 ? `${authors.size} authors` : 'one author'
      const values = allowed.map(({ value }) => value).join(' or ')
      faults.push(`written by ${by}, holds ${found ?? 'nothing'}, not ${values}`)
    }

    /** An author may replace what he has before him, once that has reached his disk. */
    const wasStored = ({ value, acknowledged }: Write, index: number) =>
      acknowledged ||
      value === found ||
      (value !== undefined && isKept(value)) ||
      writes.slice(index + 1).some(({ before }) => before === value)
    const isOutdated = (value: string, since: number) =>
      writes.some((write, index) => index > since && write.before === value && wasStored(write, index))
    const replaced = writes.flatMap(({ value, author, acknowledged }, index) =>
      acknowledged && value && value !== found && !isOutdated(value, index) ? [{ value, author }] : [],
    )
    const kept = replaced.filter(({ value }) => isKept(value)).map(({ value }) => value)
    const lost = replaced.filter(
      ({ value }) => !kept.includes(value) && !(wasDeleted && entry.versions?.includes(value)),
    )
    if (entry.kind === 'chapter') entry.versions = [...(entry.versions ?? []), ...kept]
    return [...faults, ...lost.map(({ value, author }) => `the text ${value} of author ${author} is nowhere`)]
  }

  return {
    entries,
    add(projectId: string, kind: Kind, id: string): Entry {
      const entry: Entry = { projectId, kind, id, writes: [] }
      entries.push(entry)
      return entry
    },
    /** The host has answered the save of all that this author has written, or will never do so. */
    settle(author: number, acknowledged: boolean): void {
      const open = entries.flatMap(({ writes }) => writes).filter((write) => write.acknowledged === undefined)
      for (const write of open) if (write.author === author) write.acknowledged = acknowledged
    },
    /** Every acknowledged text stands in its record, or in the archive, unless somebody who saw it replaced it. */
    faultsIn: (projectId: string, records: Records, archive: Archive): string[] =>
      entries
        .filter((entry) => entry.projectId === projectId)
        .flatMap((entry) => {
          const payload = records.get(keyOf(entry))?.payload
          return KINDS[entry.kind].texts.flatMap((field) =>
            faultsOf(entry, field, payload && asText(payload[field]), archive).map(
              (fault) => `${projectId} ${keyOf(entry)}, ${field}: ${fault}`,
            ),
          )
        }),
  }
}

export type Ledger = ReturnType<typeof createLedger>
