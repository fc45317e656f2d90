// Page storage reaches the disk only some seconds later, and a browser that is killed before that forgets it. What is
// written here stays.
import { Dexie, type Table } from 'dexie'

interface Row {
  key: string
  json: string
}

let opening: Promise<Table<Row, string> | undefined> | undefined

/** Nothing when the browser keeps no databases, or will not open this one. */
function openRows(): Promise<Table<Row, string> | undefined> {
  async function open() {
    if (typeof indexedDB === 'undefined') return undefined
    const database = new Dexie('plotvane-unsaved-records', { chromeTransactionDurability: 'strict' })
    database.version(1).stores({ records: 'key' })
    const isOpen = await database.open().then(
      () => true,
      () => false,
    )
    return isOpen ? database.table<Row, string>('records') : undefined
  }
  opening ??= open()
  return opening
}

/** Calls take effect in their order. */
export async function putRow(key: string, json: string): Promise<void> {
  const rows = await openRows()
  if (!rows) throw new Error('the browser keeps no database')
  await rows.put({ key, json })
}

export async function deleteRow(key: string): Promise<void> {
  await (await openRows())?.delete(key)
}

export async function readRows(): Promise<Row[]> {
  return (await (await openRows())?.toArray()) ?? []
}
