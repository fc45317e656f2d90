import Database from 'better-sqlite3'
import { expect, it } from 'vitest'
import { addMissingColumns, LIST } from './columns'

it('a new column takes what a newer release had written before it was there', () => {
  const db = new Database(':memory:')
  db.exec(`CREATE TABLE scenes (id TEXT, extra_json TEXT);
    INSERT INTO scenes VALUES ('a', '{"formerNames":["旧厅"]}'), ('b', '{}'), ('c', 'unreadable')`)
  addMissingColumns(db, 'scenes', { former_names_json: LIST })
  expect(db.prepare('SELECT former_names_json FROM scenes').pluck().all()).toEqual(['["旧厅"]', '[]', '[]'])
})
