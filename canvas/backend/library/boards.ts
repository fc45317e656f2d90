/*
 * Keeps boards in SQLite as two JSON texts per row, content and outputs, and brings back a
 * readable state when either can no longer be read. Boards are handed out through read, which
 * parses the row and turns to #restore when that fails; new content or outputs for an existing row
 * go through #write, which also moves updated_at. open and saveOutput run in immediate
 * transactions, so no other writer comes between their reading and writing. A board has to be
 * opened before it can be read or saved, since only open inserts its row.
 */
import { nowIso, parseJson, uniqueId } from '@shared/values'
import { type BoardContent, boardContentSchema, type CardReference } from '../../board/card'
import { EMPTY_BOARD, fileNameOf } from '../../board/new-card'
import type { BoardOutputs, CardOutput } from '../../board/outputs'
import type { LibraryDatabase } from './database'

const RECOVERY_POINTS_PER_BOARD = 10

interface StoredBoard {
  content: BoardContent
  outputs: BoardOutputs
}

interface BoardRow {
  content: string
  outputs: string
}

interface NamedRecord {
  id: string
  name: string
}

function readContent(text: string): BoardContent | undefined {
  return boardContentSchema.safeParse(parseJson(text)).data
}

/** Written by this backend alone, so only a text that is no JSON at all is refused. */
const readOutputs = (text: string) => parseJson(text) as BoardOutputs | undefined

/** One board for each chapter of the project. The page writes its content, generations write its outputs. */
export class BoardStore {
  readonly #db: LibraryDatabase
  readonly #onDamage: (message: string) => void

  constructor(db: LibraryDatabase, onDamage: (message: string) => void) {
    this.#db = db
    this.#onDamage = onDamage
  }

  /** Makes the board where there is none, and keeps how it was when it was opened. */
  open(project: NamedRecord, chapter: NamedRecord): StoredBoard {
    return this.#db
      .transaction(() => {
        const now = nowIso()
        this.#db
          .prepare(
            'INSERT INTO folders (id, name, created_at) VALUES (?, ?, ?) ON CONFLICT (id) DO UPDATE SET name = excluded.name',
          )
          .run(project.id, project.name, now)
        // A board that exists keeps its content and outputs; only its name and folder are brought
        // up to date. The empty board and '{}' are for a new row.
        this.#db
          .prepare(
            `INSERT INTO workflows (id, folder_id, name, content, outputs, created_at, updated_at)
             VALUES (?, ?, ?, ?, '{}', ?, ?)
             ON CONFLICT (id) DO UPDATE SET name = excluded.name, folder_id = excluded.folder_id`,
          )
          .run(chapter.id, project.id, chapter.name, JSON.stringify(EMPTY_BOARD), now, now)
        // Reading comes first because it may replace damaged content, and the recovery point then
        // holds the repaired text.
        const board = this.read(chapter.id)
        this.keepRecoveryPoint(chapter.id)
        return board
      })
      .immediate()
  }

  read(chapterId: string): StoredBoard {
    const row = this.#db.prepare<string, BoardRow>('SELECT content, outputs FROM workflows WHERE id = ?').get(chapterId)
    if (!row) throw new Error('这一集还没有画布')
    const content = readContent(row.content)
    const outputs = readOutputs(row.outputs)
    return content && outputs ? { content, outputs } : this.#restore(chapterId, row)
  }

  saveContent(chapterId: string, content: BoardContent): void {
    this.#write(chapterId, 'content', content)
  }

  /** A card whose scene was moved stands on several boards, and has made the same on each. Answers on which. */
  saveOutput(chapterId: string, cardId: string, output: CardOutput): string[] {
    return this.#db
      .transaction(() => {
        // Finds the card as a key in the stored JSON. The quotes and the colon matter: card c1 is
        // sought as "c1": and so does not match c12. The chapter itself is matched by id, as its
        // outputs may not name the card yet.
        const sql = 'SELECT id FROM workflows WHERE id = ? OR instr(outputs, ?)'
        const boards = this.#db.prepare<string[], string>(sql).pluck().all(chapterId, `"${cardId}":`)
        // Replaces this card's whole entry and leaves those of other cards. Each board is read
        // inside the transaction, so an output saved just before is not overwritten.
        for (const id of boards) this.#write(id, 'outputs', { ...this.read(id).outputs, [cardId]: output })
        return boards
      })
      .immediate()
  }

  /** Those of all but these chapters, the latest first. */
  others(projectId: string, chapterIds: readonly string[]): (StoredBoard & NamedRecord)[] {
    return this.#db
      .prepare<string, NamedRecord>('SELECT id, name FROM workflows WHERE folder_id = ? ORDER BY updated_at DESC')
      .all(projectId)
      .filter(({ id }) => !chapterIds.includes(id))
      .map((chapter) => ({ ...chapter, ...this.read(chapter.id) }))
  }

  /** What chapters have made that the project has no more. */
  leftBehind(projectId: string, chapterIds: readonly string[]): CardReference[] {
    // Removed cards count too, since saving content leaves their outputs in place. A card without
    // results adds nothing.
    return this.others(projectId, chapterIds).flatMap(({ name, content, outputs }) =>
      [...content.cards, ...content.removed].flatMap((card) =>
        (outputs[card.id]?.results ?? []).map(({ kind, url }) => ({ kind, url, label: fileNameOf(card, name) })),
      ),
    )
  }

  chapterIds(): string[] {
    return this.#db.prepare<[], string>('SELECT id FROM workflows').pluck().all()
  }

  /** Of the newest states, each once. */
  keepRecoveryPoint(chapterId: string): void {
    const { content } = this.#db
      .prepare<string, BoardRow>('SELECT content, outputs FROM workflows WHERE id = ?')
      .get(chapterId)!
    const points = this.#db
      .prepare<string, { id: string; content: string }>(
        'SELECT id, content FROM workflow_recovery_points WHERE workflow_id = ? ORDER BY rowid DESC',
      )
      .all(chapterId)
    // Opening an unchanged board again adds no point, so it does not push older ones out.
    if (points[0]?.content === content) return
    this.#db
      .prepare('INSERT INTO workflow_recovery_points (id, workflow_id, content, created_at) VALUES (?, ?, ?, ?)')
      .run(uniqueId('point'), chapterId, content, nowIso())
    const remove = this.#db.prepare('DELETE FROM workflow_recovery_points WHERE id = ?')
    // The list was read before the insert, so the new point is not in it. With 10 older points,
    // slice(9) yields the tenth, leaving 9 and the new one.
    for (const { id } of points.slice(RECOVERY_POINTS_PER_BOARD - 1)) remove.run(id)
  }

  #write(chapterId: string, column: 'content' | 'outputs', value: BoardContent | BoardOutputs): void {
    const { changes } = this.#db
      .prepare(`UPDATE workflows SET ${column} = ?, updated_at = ? WHERE id = ?`)
      .run(JSON.stringify(value), nowIso(), chapterId)
    // An update that touches no row would lose the value silently, so a board that does not exist
    // is an error.
    if (!changes) throw new Error('这一集还没有画布')
  }

  /** Puts what cannot be read aside, and takes the newest state that can. */
  #restore(chapterId: string, { content, outputs }: BoardRow): StoredBoard {
    const points = this.#db
      .prepare<string, string>('SELECT content FROM workflow_recovery_points WHERE workflow_id = ? ORDER BY rowid DESC')
      .pluck()
      .all(chapterId)
    // Each column falls back alone: readable content stays when only the outputs are damaged. The
    // points, newest first, help with content only, because they hold no outputs; unreadable
    // outputs start empty.
    const restored = {
      content: readContent(content) ?? points.map(readContent).find(Boolean) ?? EMPTY_BOARD,
      outputs: readOutputs(outputs) ?? {},
    }
    // The texts as they were go into quarantine before the writes below replace them.
    this.#db
      .prepare(
        `INSERT INTO workflow_quarantine (id, workflow_id, content, outputs, reason, created_at)
         VALUES (?, ?, ?, ?, ?, ?)`,
      )
      .run(uniqueId('damaged'), chapterId, content, outputs, '内容无法读取', nowIso())
    this.#write(chapterId, 'content', restored.content)
    this.#write(chapterId, 'outputs', restored.outputs)
    this.#onDamage('一集的画布内容损坏，已恢复到最近可读的版本')
    return restored
  }
}
