import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { CANVAS_ACCOUNT_HEADER } from '@shared/canvas/session'
import { isJimengLocalModelId } from '@shared/cloud/supported-lines'
import { asText, errorMessage } from '@shared/values'
import { withStorageAdvice } from '@shared/workspace/storage-error'
import type { CanvasCard } from '../../board/card'
import { type CardChoices, chooseFor, openFrames } from '../../board/choices'
import type { CardResult, CardRun } from '../../board/outputs'
import { mediaOf } from '../../board/voices'
import { type GatewayClient, GatewayError } from '../gateway'
import type { MediaLibrary } from '../library/media'
import { readCatalogFor } from '../models'

export interface GenerationServices {
  gateway: GatewayClient
  media: MediaLibrary
  projectId: string
  readAssets(): Promise<readonly CanvasAssetReference[]>
  /** Waits before asking again; longer each time. */
  pause(attempt: number): Promise<void>
}

/** One generation, as the module that drives it sees it. */
export interface GenerationTask extends GenerationServices {
  readonly run: CardRun
  /** The card as it was when the author asked; absent when the generation is taken up again after a restart. */
  readonly card?: CanvasCard
  /** On disk when it returns: what an order needs to be found again. */
  record(changes: Partial<CardRun>): void
  /** Shown, and on disk as soon as that takes it. No order ends because the disk is full. */
  update(changes: Partial<CardRun>): void
}

export interface GenerationResults {
  results: CardResult[]
  /** What is left to do once the results are on disk. */
  settle?(): Promise<unknown>
}

export const NEVER_ARRIVED = '云端没有这次生成的记录，可以重新生成。'
/** How often in a row the cloud may say that it knows nothing of a request that was cut off on its way. */
export const SEARCHES = 3
/** The same of a task that it has named itself. */
const DENIALS = 10

/** The author has called the generation back. */
export class CanceledError extends Error {}

/** What the settings of a card come to with the models of this moment. */
export async function prepare({ gateway, record, readAssets }: GenerationTask, card: CanvasCard): Promise<CardChoices> {
  const choices = chooseFor(card, await readCatalogFor(card, gateway))
  if (!choices.modelValue) throw new Error('当前账号没有可用的模型。')
  if (!choices.model && isJimengLocalModelId(choices.modelValue)) {
    throw new Error('即梦本地还没有通过验证，请在设置的“本地服务”里检测 SessionID。')
  }
  const [open] = openFrames(card, choices.mode)
  if (open) throw new Error(`还没有生成：请先在参考素材里点选一张图片作${open}。`)
  const madeWith = mediaOf(card, choices, await readAssets())
  record({ model: choices.modelValue, account: gateway.account() || undefined, madeWith })
  return choices
}

/** Whether the failure says for sure that the cloud has begun nothing. */
export function isRefusal(error: unknown): error is GatewayError {
  if (!(error instanceof GatewayError)) return false
  const isRefused = error.status >= 400 && error.status < 500 && error.status !== 408 && error.status !== 409
  return error.submissionState ? error.submissionState === 'not-submitted' : isRefused
}

/** A lost login, another account, a busy or a broken line: asking again can help. */
export function isPassing(error: unknown): boolean {
  return !(error instanceof GatewayError) || error.status >= 500 || [401, 403, 408, 425, 429].includes(error.status)
}

export const isUnknown = (error: unknown) => error instanceof GatewayError && error.status === 404

/** For questions after an order: only its owner is told of it. */
export const asOwner = ({ account }: Pick<CardRun, 'account'>): RequestInit =>
  account ? { headers: { [CANVAS_ACCOUNT_HEADER]: account } } : {}

interface Patience {
  denials?: number
  /** The cloud may still come to know of it, whatever it says now. */
  mayAppear?(): boolean
}

/**
 * Asks until there is an answer. What is paid for is given up only when the service says so, or keeps saying to the
 * owner that there is no such thing.
 */
export async function follow<Answer>(
  task: GenerationTask,
  ask: () => Promise<Answer | undefined>,
  { denials = DENIALS, mayAppear = () => false }: Patience = {},
): Promise<Answer> {
  const { update, pause } = task
  for (let attempt = 1, denied = 0; ; attempt++) {
    try {
      const answer = await ask()
      if (answer !== undefined) return answer
      denied = 0
      if (task.run.message) update({ message: undefined })
    } catch (error) {
      if (isUnknown(error)) {
        if (++denied >= denials && !mayAppear()) throw error
      } else {
        if (!isPassing(error)) throw error
        update({ message: failureOf(error) })
      }
    }
    await pause(attempt)
  }
}

/** For `whenDiskAllows`: the card says what its result waits for. */
export const waitingForDisk =
  ({ update, pause }: Pick<GenerationTask, 'update' | 'pause'>) =>
  (message: string, attempt: number) => {
    update({ message })
    return pause(attempt)
  }

export const failureOf = (error: unknown) => withStorageAdvice(errorMessage(error, '生成没有完成，请重试。'))

export const query = (path: string, fields: Record<string, string>) => `${path}?${new URLSearchParams(fields)}`

export const mimeTypeFrom = (value: unknown, fallback: string) => asText(value).split(';', 1)[0]?.trim() || fallback
