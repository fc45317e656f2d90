import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { aUserDataDirectory } from '@main/backups/testing'
import { openDatabase } from '@main/support/sqlite'
import { stableVqCanvasSessionPartition } from '@shared/canvas/scope-storage'
import { expect, onTestFinished, test } from 'vitest'
import { cleanStorage } from './clean'
import { scanStorage } from './scan'

const LONG_AGO = '2025-01-01T00:00:00.000Z'
const LIBRARY = 'data/tidewren-canvas/users/u1/library'

const aCard = (id: string, more: object = {}) => ({ id, kind: 'image', references: [], removedAt: LONG_AGO, ...more })
const image = (name: string) => ({ kind: 'image', url: `/library/media/p1/images/${name}.png` })
const referencesTo = (...names: string[]) => ({ references: names.map(image) })

/** A board with cards that were removed long ago, but for the changes that a test makes. */
async function aCanvas() {
  const directory = await aUserDataDirectory()
  const { root, put, workspace } = directory
  put(`${LIBRARY}/workflows.db`, '')
  const db = openDatabase(join(root, LIBRARY, 'workflows.db'))
  onTestFinished(() => void db.close())
  db.exec(`
    CREATE TABLE workflows (id TEXT, folder_id TEXT, content TEXT, outputs TEXT, updated_at TEXT);
    CREATE TABLE workflow_recovery_points (id TEXT, workflow_id TEXT, content TEXT)`)
  const add = db.prepare("INSERT INTO workflows VALUES (?, 'p1', ?, ?, ?)")
  return {
    ...directory,
    db,
    workspaceDb: await workspace.store.ensureWorkspaceDb(),
    picture: (name: string) => put(`${LIBRARY}/media/p1/images/${name}.png`),
    addBoard(id: string, content: object, outputs: object, updatedAt = new Date().toISOString()) {
      add.run(id, JSON.stringify({ cards: [], removed: [], ...content }), JSON.stringify(outputs), updatedAt)
    },
    made: (id: string) =>
      JSON.parse(db.prepare<string, string>('SELECT outputs FROM workflows WHERE id = ?').pluck().get(id) ?? ''),
  }
}

test('what a card has made goes 30 days after its removal, unless anything can still show it', async () => {
  const { root, put, db, workspaceDb, picture, addBoard, made } = await aCanvas()
  const removed = [
    aCard('old', { preferred: { url: image('old').url } }),
    aCard('segment', { segment: { video: 1 }, ...referencesTo('worked-from') }),
    aCard('forgotten', referencesTo('old')),
    aCard('recent', { removedAt: new Date().toISOString(), ...referencesTo('of-recent') }),
    ...['undated', 'making', 'in-cloud', 'of-recent', 'elsewhere', 'worked-from', 'in-chapter', 'in-recovery'].map(
      (id) => aCard(id, id === 'undated' ? { removedAt: undefined } : {}),
    ),
    aCard('film'),
  ]
  const outputs = Object.fromEntries(removed.map(({ id }) => [id, { results: [image(id)] }]))
  Object.assign(outputs.making!, { run: { requestId: 'r' } })
  Object.assign(outputs['in-cloud']!.results[0]!, { arrival: 'failed' })
  outputs.film = { results: [{ kind: 'video', url: '/output/managed-seedance/line/task-1/result.mp4' }] }
  const video = (task: string) => put(`data/tidewren-canvas/outputs/p1/c1/managed-seedance/line/${task}/result.mp4`)
  addBoard('c1', { cards: [aCard('shown')], removed }, outputs)
  const clip = { ...image('clip'), madeWith: [image('old')] }
  addBoard('c2', { cards: [aCard('other', referencesTo('elsewhere'))] }, { other: { results: [clip] } })
  addBoard(
    'c3',
    { removed: [aCard('resting', { removedAt: undefined })] },
    { resting: { results: [image('resting')] } },
    LONG_AGO,
  )
  // The state before the removal, which names the card's own choice, and a picture that the author has since let go of.
  const before = { cards: [...removed.slice(0, 1), aCard('earlier', referencesTo('in-recovery'))] }
  db.prepare("INSERT INTO workflow_recovery_points VALUES ('r1', 'c1', ?)").run(JSON.stringify(before))
  workspaceDb.prepare('UPDATE chapters SET content = ?').run(`<img src="${image('in-chapter').url}">`)

  const files = removed.filter(({ id }) => id !== 'film').map(({ id }) => picture(id))
  files.push(picture('resting'), video('task-1'), video('task-2'))
  const gone = ['old', 'segment', 'forgotten', 'resting'].map(picture).concat(video('task-1'))
  const { removedCardBytes } = scanStorage(root)
  expect(await cleanStorage(root, 'removed-cards')).toMatchObject({ reclaimedBytes: removedCardBytes, warnings: [] })
  expect(files.filter((path) => !existsSync(path)).sort()).toEqual(gone.sort())
  expect(made('c1')).toMatchObject({
    old: { results: [] },
    film: { results: [] },
    recent: { results: [image('recent')] },
  })
  expect(scanStorage(root).removedCardBytes).toBe(0)
})

test('an open canvas and a library that cannot be read keep what removed cards have made', async () => {
  const { root, put, picture, addBoard } = await aCanvas()
  const file = picture('old')
  addBoard('c1', { removed: [aCard('old')] }, { old: { results: [image('old')] } })
  const warnings = [expect.any(String)]
  const open = [stableVqCanvasSessionPartition({ projectId: 'p1' })]
  expect(await cleanStorage(root, 'removed-cards', open)).toMatchObject({ removedFiles: 0, warnings })
  put('data/broken.db', 'no database')
  expect(await cleanStorage(root, 'removed-cards')).toMatchObject({ removedFiles: 0, warnings })
  expect(existsSync(file)).toBe(true)
})
