import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'

/** What is put right once. From then on, only the author can have made it so. */
export function repairOnce(db: SqliteDatabase, name: string, repair: (db: SqliteDatabase) => void): void {
  db.exec('CREATE TABLE IF NOT EXISTS schema_repairs (name TEXT PRIMARY KEY) STRICT')
  const isDone = () => db.prepare('SELECT 1 FROM schema_repairs WHERE name = ?').get(name)
  if (isDone()) return
  inTransaction(db, () => {
    if (isDone()) return
    repair(db)
    db.prepare('INSERT INTO schema_repairs VALUES (?)').run(name)
  })
}
