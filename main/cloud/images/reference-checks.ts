// Refuses scene and prop images that would not follow, or did not follow, their references.
import type { ImageProviderTrace } from '@shared/ai/image-generation'
import { finiteNumber, trimmedText } from '@shared/values'

export function validateReferenceOnlySceneRequest(request: { referenceCount: number; inputFidelity?: string }): void {
  if (request.referenceCount <= 0) throw new Error('纯参考图风格至少需要一张已启用的场景参考图，已拒绝发送图片请求')
  if (request.inputFidelity?.trim().toLowerCase() !== 'high') {
    throw new Error('纯参考图风格必须以 input_fidelity=high 发送，已拒绝发送图片请求')
  }
}

interface TraceRequirements {
  requireNineGrid?: boolean
  /** How many references were sent. */
  referenceCount: number
  referenceOnlyStyle?: boolean
}

export function validateSceneImageProviderTrace(
  trace: ImageProviderTrace | undefined,
  { requireNineGrid, referenceCount, referenceOnlyStyle }: TraceRequirements,
): void {
  const hasReferences = referenceCount > 0
  if (referenceOnlyStyle && !hasReferences)
    throw new Error('纯参考图风格至少需要一张已启用的场景参考图，已拒绝生成图片')
  if (referenceOnlyStyle || (!requireNineGrid && !hasReferences)) return
  if (!trace) {
    throw new Error(
      requireNineGrid ? '云端未返回默认生图模型凭证，已拒绝保存九宫格' : '云端未返回母图图生图凭证，已拒绝保存图片',
    )
  }
  const mode = trimmedText(trace.mode)
  const usedReferences = mode === 'edit' && (finiteNumber(trace.referenceCount) ?? 0) >= 1
  if (hasReferences && !usedReferences) throw new Error('云端未消费母图参考图片，已拒绝保存图片')
  if (!requireNineGrid) return
  if (!trimmedText(trace.model ?? trace.imageModel)) throw new Error('云端未返回实际默认生图模型，已拒绝保存九宫格')
  if (!hasReferences && mode !== 'generate') throw new Error('无母图九宫格没有使用默认模型文生图模式')
}
