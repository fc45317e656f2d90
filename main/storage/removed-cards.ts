// What canvas cards have made that were removed long ago, and that nothing else shows. In doubt it stays.
import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { getBackupRootPath, SAFETY_DIR_NAME, WORKSPACE_DATABASE_KEY } from '@main/backups/layout'
import { jimengTaskDatabasePath } from '@main/projects/jimeng-tasks'
import { canvasPath } from '@main/projects/places'
import { readTableCatalog } from '@main/projects/table-catalog'
import { isMissing } from '@main/support/missing'
import { inTransaction, openDatabase, type SqliteDatabase } from '@main/support/sqlite'
import { safeCanvasPath } from '@shared/canvas/local-media'
import { stableVqCanvasSessionPartition } from '@shared/canvas/scope-storage'
import { isProjectId } from '@shared/projects/id'
import { DAYS_BEFORE_CLEANUP } from '@shared/storage/types'
import { asRecord, asText, errorMessage, groupBy, isRecord, parseJson, recordList } from '@shared/values'
import { readCheckedDatabase } from './checks'
import { filesAt, foldersIn, type Inventory, type StorageInventoryFile } from './inventory'
import { createNameSearch, PICTURE_EXTENSIONS } from './named-files'
import { removeFiles } from './remove-files'

const KEPT_MS = DAYS_BEFORE_CLEANUP * 24 * 60 * 60 * 1000
const LIBRARY_DATABASE = 'workflows.db'
const BOARD_TABLES = ['workflows', 'workflow_recovery_points']
const BOARD_COLUMNS = ['folder_id', 'content', 'outputs', 'updated_at']
const MEDIA = '/library/media/'
const OUTPUT = '/output/'

// Every video of the cloud has the same name, in the folder of its task.
const search = createNameSearch([...PICTURE_EXTENSIONS, 'm4a', 'mov', 'mp3', 'mp4', 'ogg', 'pcm', 'wav', 'webm'], 1)

interface Board {
  id: string
  projectId: string
  content: string
  outputs: string
  updatedAt: string
}

/** One medium that a card has made, with its files. */
interface CardMedium {
  boardId: string
  projectId: string
  cardId: string
  url: string
  files: StorageInventoryFile[]
}

interface Library {
  path: string
  /** Tells whether anybody has worked on a board since. */
  state: string
  media: CardMedium[]
}

/** None where another canvas keeps its boards in a form of its own. */
function readBoards(db: SqliteDatabase): Board[] {
  const table = readTableCatalog(db).find(({ name }) => name === 'workflows')
  if (!BOARD_COLUMNS.every((column) => table?.columns.some(({ name }) => name === column))) return []
  const sql = 'SELECT id, folder_id AS projectId, content, outputs, updated_at AS updatedAt FROM workflows ORDER BY id'
  return db.prepare<[], Board>(sql).all()
}

const stateOf = (boards: readonly Board[]) => JSON.stringify(boards.map(({ id, updatedAt }) => [id, updatedAt]))

/** The cards that were removed long ago. What is under way, or still lies in the cloud, is not given up. */
function oldCards(board: Board) {
  const { cards, removed } = asRecord(parseJson(board.content))
  const outputs = asRecord(parseJson(board.outputs))
  const shown = recordList(cards).map(({ id }) => id)
  return recordList(removed).flatMap(({ id: given, removedAt, segment }) => {
    const id = asText(given)
    const { run, results } = asRecord(outputs[id])
    const made = recordList(results)
    // Earlier versions did not note the time. It was before the last change of the board.
    const time = Date.parse(asText(removedAt) || board.updatedAt)
    const isOld = time < Date.now() - KEPT_MS && !run && made.every(({ arrival }) => !arrival)
    return isOld && !shown.includes(id) ? [{ id, isOfSegment: isRecord(segment), made }] : []
  })
}

/** All that the boards show, or would show again, but for what the old cards have made. */
function addNamesOfBoards(db: SqliteDatabase, names: Set<string>): void {
  const boards = readBoards(db)
  const old = new Map(boards.map((board) => [board.id, oldCards(board)]))
  function add(boardId: string, text: string): void {
    const cards = old.get(boardId) ?? []
    const made = new Set(cards.map(({ id }) => id))
    // That of a segment can be put back, with the pictures that it works from.
    const gone = new Set<unknown>(cards.filter(({ isOfSegment }) => !isOfSegment).map(({ id }) => id))
    const isLeftOut = (key: string, value: unknown) =>
      key === 'preferred' || key === 'madeWith' || made.has(key) || gone.has(asRecord(value).id)
    const known = parseJson(text)
    const rest =
      known !== undefined && JSON.stringify(known, (key, value) => (isLeftOut(key, value) ? undefined : value))
    search.addNames(names, rest || text)
  }

  for (const { id, content, outputs } of boards) {
    add(id, content)
    add(id, outputs)
  }
  if (boards.length > 0) {
    const sql = 'SELECT workflow_id AS id, content FROM workflow_recovery_points'
    for (const { id, content } of db.prepare<[], Pick<Board, 'id' | 'content'>>(sql).iterate()) add(id, content)
  }
  search.addNamesOf(db, (table) => (boards.length > 0 && BOARD_TABLES.includes(table) ? undefined : names))
}

/** The files that the canvas serves under the address. */
function filesOf(inventory: Inventory, library: string, projectId: string, url: string): StorageInventoryFile[] {
  const path = safeCanvasPath(url) ?? ''
  const at = (...paths: string[]) => filesAt(inventory, paths).filter((file) => paths.includes(file.path))
  if (path.startsWith(MEDIA)) return at(join(dirname(library), 'media', path.slice(MEDIA.length)))
  if (!path.startsWith(OUTPUT) || !isProjectId(projectId)) return []
  const folder = canvasPath(join(inventory.root, 'data'), 'outputs', projectId)
  const output = path.slice(OUTPUT.length)
  if (output.startsWith(`${projectId}/`)) return at(join(folder, output.slice(projectId.length + 1)))
  return at(...foldersIn(inventory, folder).map((chapter) => join(folder, chapter, output)))
}

function readLibrary(inventory: Inventory, path: string): Library {
  const boards = readCheckedDatabase(inventory.root, path, readBoards)
  const media = boards.flatMap((board) =>
    oldCards(board).flatMap(({ id: cardId, made }) =>
      made.map(({ url: given }): CardMedium => {
        const url = asText(given)
        const files = filesOf(inventory, path, board.projectId, url)
        return { boardId: board.id, projectId: board.projectId, cardId, url, files }
      }),
    ),
  )
  return { path, state: stateOf(boards), media: media.filter(({ files }) => files.length > 0) }
}

function findLibraries(inventory: Inventory): Library[] {
  const { root, warnings } = inventory
  const databasesIn = (folder: string) =>
    filesAt(inventory, [folder]).flatMap(({ path }) => (basename(path) === LIBRARY_DATABASE ? path : []))
  const databases = databasesIn(join(root, 'data'))
  try {
    const libraries = databases.map((path) => readLibrary(inventory, path)).filter(({ media }) => media.length > 0)
    if (libraries.length === 0) return []
    const names = new Set<string>()
    const addAll = (db: SqliteDatabase) => search.addNamesOf(db, () => names)
    readCheckedDatabase(root, join(root, WORKSPACE_DATABASE_KEY), addAll)
    // The tasks of the author's own account name nothing but what they have made.
    search.addNamesElsewhere(inventory, names, [...databases, jimengTaskDatabasePath(root)])
    // A whole backup has the media as well.
    const copies = databasesIn(join(getBackupRootPath(root), SAFETY_DIR_NAME))
    for (const path of [...databases, ...copies]) readCheckedDatabase(root, path, (db) => addNamesOfBoards(db, names))
    const isUnused = ({ path }: StorageInventoryFile) => {
      const name = search.nameOf(path)
      return name !== undefined && !names.has(name)
    }
    return libraries.map((library) => ({
      ...library,
      media: library.media.filter(({ files }) => files.every(isUnused)),
    }))
  } catch (error) {
    if (!isMissing(error)) warnings.add(`无法确认移除的卡片是否还有用，均已保留：${errorMessage(error)}`)
    return []
  }
}

export function removedCardFiles(inventory: Inventory): StorageInventoryFile[] {
  const files = findLibraries(inventory).flatMap(({ media }) => media.flatMap((medium) => medium.files))
  return [...new Set(files)]
}

/** Takes the media from the outputs of their cards. */
function forgetMedia(db: SqliteDatabase, media: readonly CardMedium[]): void {
  for (const [boardId, gone] of groupBy(media, (medium) => medium.boardId)) {
    const text = db.prepare<string, string>('SELECT outputs FROM workflows WHERE id = ?').pluck().get(boardId)
    const outputs = asRecord(parseJson(text))
    for (const { cardId, url } of gone) {
      const output = asRecord(outputs[cardId])
      outputs[cardId] = { ...output, results: recordList(output.results).filter((result) => result.url !== url) }
    }
    // The time of the last change stays: nobody has worked on the board.
    db.prepare('UPDATE workflows SET outputs = ? WHERE id = ?').run(JSON.stringify(outputs), boardId)
  }
}

/** The boards of the open canvas sessions are left alone: their page shows what it has read. */
export function cleanRemovedCards(inventory: Inventory, openSessions: readonly string[]) {
  const { warnings } = inventory
  const removed: string[] = []
  let reclaimedBytes = 0

  function clean(db: SqliteDatabase, { state, media }: Library): void {
    // A card may have been put back while all texts were read.
    if (stateOf(readBoards(db)) !== state) {
      warnings.add('画布刚刚有改动，其中移除的卡片未清理，请重试。')
      return
    }
    const isOpen = ({ projectId }: CardMedium) => openSessions.includes(stableVqCanvasSessionPartition({ projectId }))
    if (media.some(isOpen)) warnings.add('画布正打开，其中移除的卡片未清理，请关闭画布后重试。')
    const gone = media.filter((medium) => {
      if (isOpen(medium)) return false
      const result = removeFiles(inventory, medium.files)
      removed.push(...result.removed)
      reclaimedBytes += result.reclaimedBytes
      return !medium.files.some(({ path }) => existsSync(path))
    })
    forgetMedia(db, gone)
  }

  for (const library of findLibraries(inventory)) {
    if (library.media.length === 0) continue
    const db = openDatabase(library.path, { fileMustExist: true })
    try {
      inTransaction(db, () => clean(db, library))
    } catch (error) {
      warnings.add(`移除的卡片未清理：${errorMessage(error)}`)
    } finally {
      db.close()
    }
  }
  return { removed, reclaimedBytes }
}
