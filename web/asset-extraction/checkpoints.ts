import type { AssetExtractionKey } from '@shared/extraction/view'
import { asRecord, asText, isRecord } from '@shared/values'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'
import type { StoredRun } from './checkpoint-state'
import type { SavedRun } from './commands'

const REVIEWS = '/api/vq-web/reviews'
const STALE_AFTER_MS = 360_000
const DRIVEN_RUNS = 'vq-web:extraction:'

export const CONFLICT_MESSAGE = '其他页面已更新提取进度，请检查最新进度后重试'

export class CheckpointConflictError extends Error {
  override readonly name = 'CheckpointConflictError'

  constructor(message = CONFLICT_MESSAGE) {
    super(message)
  }
}

/** A run as the backend keeps it. */
export type Checkpoint = StoredRun & { updatedAt?: string }

const placeOf = ({ projectId, assetType }: AssetExtractionKey) => `${DRIVEN_RUNS}${projectId}:${assetType}`
const versionOf = ({ id, revision }: Pick<StoredRun, 'id' | 'revision'>) => `${id}:${revision}`

/** This tab has saved the state, and outlives its pages: after a reload it knows that nobody goes on with the run. */
function noteDriven(run: SavedRun): void {
  try {
    sessionStorage.setItem(placeOf(run), versionOf(run))
  } catch {
    // Then the run counts as abandoned some minutes later.
  }
}

function wasDrivenHere(run: Checkpoint): boolean {
  try {
    return sessionStorage.getItem(placeOf(run)) === versionOf(run)
  } catch {
    return false
  }
}

/** Tells all tabs of the browser that one of them has the run, for as long as the work goes on. */
export function whileDriving(key: AssetExtractionKey, work: () => Promise<void>): Promise<void> {
  return navigator.locks.request(placeOf(key), work)
}

async function isDriven(key: AssetExtractionKey): Promise<boolean> {
  const { held = [] } = await navigator.locks.query()
  return held.some(({ name }) => name === placeOf(key))
}

/** For a run that says "running" while no loop of this page has it. A duplicated tab has the notes of the first. */
export async function isAbandoned(run: Checkpoint, now = Date.now()): Promise<boolean> {
  const age = now - Date.parse(asText(run.updatedAt))
  return !(age < STALE_AFTER_MS) || (wasDrivenHere(run) && !(await isDriven(run)))
}

function isCheckpointOf({ projectId, assetType }: AssetExtractionKey, run: unknown): run is Checkpoint {
  if (!isRecord(run) || run.projectId !== projectId || run.assetType !== assetType) return false
  return asText(run.id) !== '' && Number.isSafeInteger(run.revision)
}

export function createCheckpoints({ request, dataOf, queryString }: WebContext) {
  return {
    async read(key: AssetExtractionKey, includeChapters: boolean, fence: Fence): Promise<Checkpoint | undefined> {
      const { projectId, assetType } = key
      const query = { kind: 'asset-extraction-run', projectId, assetType, includeChapters: includeChapters ? '1' : '0' }
      const answer = await request(`${REVIEWS}?${queryString(query)}`, 'GET', undefined, projectId, fence)
      if (!answer.ok && answer.status === 404) return undefined
      if (!answer.ok) throw new Error(answer.error.message || '读取提取进度失败')
      const data = dataOf(answer.data)
      const run = isRecord(data) && 'run' in data ? data.run : data
      if (!run) return undefined
      if (!isCheckpointOf(key, run)) throw new Error('提取进度与当前项目不匹配')
      return run
    },

    async save(run: SavedRun, fence: Fence): Promise<void> {
      const answer = await request(REVIEWS, 'POST', run.request, run.projectId, fence)
      if (answer.ok) return noteDriven(run)
      if (answer.status === 409) throw new CheckpointConflictError()
      throw new Error(asText(asRecord(answer.error).message) || '提取进度云端保存失败')
    },
  }
}
