import { openDatabase } from '@main/support/sqlite'
import { expect, test } from 'vitest'
import { deleteProjectLocalRecords } from './purge-records'
import { assertProjectFilesUnusedByOtherProjects, hasCanvasImportReference } from './references'
import { dumpRows } from './testing'

const withProjects = (sql: string) =>
  openDatabase(':memory:').exec(`CREATE TABLE projects (id TEXT PRIMARY KEY, cover TEXT);
    INSERT INTO projects (id) VALUES ('p1'), ('p2'); ${sql}`)

test('the purge follows foreign keys of every kind, and is all or nothing', () => {
  const db = withProjects(`
    CREATE TABLE "odd ""notes" (id TEXT PRIMARY KEY, parent REFERENCES "odd ""notes", a, b, FOREIGN KEY (a, b) REFERENCES Pairs);
    CREATE TABLE pairs (y, x, local_project_id TEXT, PRIMARY KEY (x, y));
    INSERT INTO pairs VALUES (2, 1, 'p1'), (1, 2, 'p2');
    INSERT INTO "odd ""notes" VALUES ('gone', NULL, 1, 2), ('child', 'gone', NULL, NULL),
      ('grandchild', 'child', NULL, NULL), ('kept', NULL, 2, 1);
    CREATE TRIGGER refuse BEFORE DELETE ON pairs BEGIN SELECT raise(ABORT, 'refused'); END`)
  const notes = () => db.prepare('SELECT id FROM "odd ""notes"').pluck().all()

  expect(() => deleteProjectLocalRecords(db, 'p1')).toThrow('refused')
  expect(notes()).toHaveLength(4)

  db.exec('DROP TRIGGER refuse')
  expect(deleteProjectLocalRecords(db, 'p1')).toBe(5)
  expect(notes()).toEqual(['kept'])

  db.exec(`DROP TABLE "odd ""notes"; UPDATE deleted_local_projects SET deleted_at = 'first'`)
  const rows = () => dumpRows((sql) => db.prepare(sql).all())
  const once = rows()
  expect(deleteProjectLocalRecords(db, 'p1')).toBe(0)
  expect(rows()).toEqual(once)
})

test.each([
  ['notes', 'p2', 'assets/projects/p1/a.png', true],
  ['notes', 'p2', String.raw`assets\projects\p1\a.png`, true],
  ['notes', 'p2', String.raw`["assets\\projects\\p1\\a.png"]`, true],
  ['style', 'p2', 'assets/projects/p1/a.png', true],
  ['notes', 'p2', 'assets/projects/p12/a.png', false],
  ['notes', 'p1', 'assets/projects/p1/a.png', false],
  ['notes', '', 'assets/projects/p1/a.png', false],
])('a row of %s owned by "%s" with %s holds the folder: %s', (table, owner, text, holds) => {
  const db = withProjects(`CREATE TABLE notes (project_id TEXT, body TEXT);
    CREATE TABLE style (id TEXT REFERENCES projects (id), body TEXT)`)
  db.prepare(`INSERT INTO ${table} VALUES (?, ?)`).run(owner, text)
  const check = expect(() => assertProjectFilesUnusedByOtherProjects(db, 'p1'))
  if (holds) check.toThrow('该项目的素材仍被未删除项目引用')
  else check.not.toThrow()
})

test('an imported picture is shared unless the row is wholly its owner’s', () => {
  const db = withProjects(`CREATE TABLE jobs (project_id TEXT, local_project_id TEXT, body JSON);
    INSERT INTO jobs VALUES ('p1', 'p1', '/vq-canvas-imports/p1/a.png')`)
  expect(hasCanvasImportReference(db, 'p1', 'p1')).toBe(false)
  db.exec('UPDATE jobs SET local_project_id = NULL')
  expect(hasCanvasImportReference(db, 'p1', 'p1')).toBe(true)
})
