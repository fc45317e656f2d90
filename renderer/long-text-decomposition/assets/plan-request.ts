// What the page asks of the planner, and the call of its worker.
import { abortable, withTimeLimit } from '@shared/async/waits'
import { aliasesOfCast } from '@shared/characters/former-names'
import type { AssetAutoPlan } from '@shared/extraction/auto-plan'
import type { QuotedChapter } from '@shared/extraction/review/character-writes'
import type { AssetExtractionType } from '@shared/extraction/types'
import { withFormerNames } from '@shared/scenes/former-names'
import { pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { FinalAssetReview } from './results'

const PLAN_LIMIT_MS = 60_000

/** Names and order only: no picture travels to the worker. Former names come as aliases. */
export function snapshotAssets(
  assets: Pick<
    ProjectWorkspace,
    'characters' | 'sceneFamilies' | 'sceneLocations' | 'propItems' | 'assetExtractionState'
  >,
) {
  const called = aliasesOfCast(assets.characters)
  return {
    characters: assets.characters.map(({ id, name, sortOrder }, at) => ({ id, name, sortOrder, aliases: called[at] })),
    sceneFamilies: withFormerNames(pickFields(assets.sceneFamilies, 'id', 'name', 'formerNames', 'sortOrder')),
    sceneLocations: withFormerNames(pickFields(assets.sceneLocations, 'id', 'name', 'formerNames', 'sortOrder')),
    propItems: pickFields(assets.propItems, 'id', 'name', 'sortOrder', 'aliases'),
    deletions: assets.assetExtractionState.deleted,
  }
}

export interface AssetAutoPlanRequest
  extends ReturnType<typeof snapshotAssets>,
    Pick<FinalAssetReview, 'projection' | 'resultId' | 'sidecar'> {
  chapters: readonly QuotedChapter[]
  projectId: string
  jobId: string
  assetType: AssetExtractionType
}

export interface AssetAutoPlanReply {
  plan?: AssetAutoPlan
  error?: string
}

export function requestAssetAutoPlan(request: AssetAutoPlanRequest, signal?: AbortSignal): Promise<AssetAutoPlan> {
  const worker = new Worker(new URL('./assetAutoPlan.worker.ts', import.meta.url), { type: 'module' })
  const answer = new Promise<AssetAutoPlan>((resolve, reject) => {
    const fail = (text: string) => reject(new Error(text))
    worker.onmessage = ({ data }: MessageEvent<AssetAutoPlanReply | null>) => {
      const plan = data?.plan
      if (plan?.receipt?.jobId === request.jobId && plan.receipt.resultId === request.resultId) resolve(plan)
      else fail(data?.error || '资产自动入库规划回包无效')
    }
    worker.onerror = () => fail('资产自动入库 Worker 执行失败')
    worker.onmessageerror = () => fail('无法读取资产自动入库规划')
    try {
      worker.postMessage(JSON.parse(JSON.stringify(request)))
    } catch {
      fail('无法将资产快照发送到规划 Worker')
    }
  })
  const timedOut = () => new Error('资产自动入库规划超时')
  return withTimeLimit(abortable(answer, signal), PLAN_LIMIT_MS, timedOut).finally(() => worker.terminate())
}
