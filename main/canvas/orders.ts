import { existsSync } from 'node:fs'
import { readDatabase } from '@main/support/sqlite'
import { isJimengLocalModelId } from '@shared/cloud/supported-lines'
import { asRecord, asText, isRecord, parseJson, recordList } from '@shared/values'
import { findProjectDatabase } from './migration/migrate'

const KIND_NAMES: Record<string, string> = { image: '图片', video: '视频', audio: '音频' }

interface CanvasOrder {
  chapterId: string
  kind: string
  /** What the author calls it. */
  name: string
  /** On the author's own Jimeng account, whose tasks have a list of their own. */
  isOnJimeng: boolean
}

interface BoardRow {
  id: string
  content: string
  outputs: string
}

function ordersOf({ id: chapterId, content, outputs }: BoardRow): CanvasOrder[] {
  const cards = recordList(asRecord(parseJson(content)).cards)
  return Object.entries(asRecord(parseJson(outputs))).flatMap(([cardId, output]) => {
    const { run } = asRecord(output)
    if (!isRecord(run)) return []
    const kind = asText(run.kind)
    const title = asText(cards.find(({ id }) => id === cardId)?.title)
    const name = `${KIND_NAMES[kind] ?? '素材'}${title && `“${title}”`}`
    return [{ chapterId, kind, name, isOnJimeng: isJimengLocalModelId(asText(run.model)) }]
  })
}

function hasMade({ outputs }: BoardRow): boolean {
  const made = Object.values(asRecord(parseJson(outputs))).map(asRecord)
  return made.some(({ run, results }) => isRecord(run) || recordList(results).length > 0)
}

/** Reads the boards of a project, whether its canvas is open or not. */
async function readBoards<Found>(
  dataRoot: string,
  projectId: string,
  find: (board: BoardRow) => Found[],
): Promise<Found[]> {
  const file = await findProjectDatabase(dataRoot, projectId)
  if (!existsSync(file)) return []
  return readDatabase(file, (db) => {
    try {
      return db.prepare<[], BoardRow>('SELECT id, content, outputs FROM workflows').all().flatMap(find)
    } catch {
      // Another canvas keeps its boards in a form of its own.
      return []
    }
  })
}

/** What the cards of a project are still making. */
export const readCanvasOrders = (dataRoot: string, projectId: string): Promise<CanvasOrder[]> =>
  readBoards(dataRoot, projectId, ordersOf)

/** The chapters whose cards have made something, or are about to. */
export const readFilmedChapters = (dataRoot: string, projectId: string): Promise<string[]> =>
  readBoards(dataRoot, projectId, (board) => (hasMade(board) ? [board.id] : []))
