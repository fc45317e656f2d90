// What a video model offers, and what is asked of it.
import { clamp } from '@shared/values'
import { JimengError } from './error'
import { type JimengVideoModelConfig, longestDuration, longestReferenceDuration } from './model-tables'

export interface VideoTerms {
  modelReqKey: string
  resolution: string
  /** What the service charges for. */
  benefitType: string
}

/** With reference media, some models have a key, resolutions and benefits of their own. */
export function videoTerms(
  config: JimengVideoModelConfig,
  requestedResolution?: string,
  isReference = false,
): VideoTerms {
  const reference: Partial<JimengVideoModelConfig> = isReference ? config : {}
  const allowed = reference.referenceSupportedResolutions ?? config.supportedResolutions
  const resolution = requestedResolution?.trim().toLowerCase() || config.defaultResolution
  if (!allowed.includes(resolution)) {
    const message = `${config.name} 不支持视频分辨率 ${resolution}，请选择 ${allowed.join(' / ')}`
    throw new JimengError('INVALID_RESOLUTION', message)
  }
  return {
    modelReqKey: reference.referenceModelReqKey ?? config.modelReqKey,
    resolution,
    benefitType:
      reference.referenceBenefits?.[resolution] ??
      reference.referenceDefaultBenefit ??
      config.benefits[resolution] ??
      config.defaultBenefit,
  }
}

const SECONDS = String.raw`[为是约:：\s]*(\d+(?:\.\d+)?)\s*(?:秒|s\b)`
const WHOLE_LENGTH = new RegExp(`(?:总|全片|视频)时长${SECONDS}`, 'i')
const LENGTH = new RegExp(`时长${SECONDS}`, 'gi')

/** The length that a prompt states for the whole video. Several lengths are those of its shots. */
export function detectVideoDuration(prompt: string): number | undefined {
  const lengths = [...prompt.matchAll(LENGTH)]
  const stated =
    WHOLE_LENGTH.exec(prompt) ??
    /(?<![\d.第前后~—–-])(\d+(?:\.\d+)?)\s*秒钟?的?(?:短?视频|短片)/.exec(prompt) ??
    (lengths.length === 1 && !/镜/.test(prompt) ? lengths[0] : undefined)
  return Number(stated?.[1]) || undefined
}

/** In seconds, for a video without reference media. */
export function videoDuration(config: JimengVideoModelConfig, requested: number | undefined, prompt: string): number {
  if (!config.supportsLongDuration) return 5
  const longest = longestDuration(config)
  const wanted = requested && requested > 0 ? requested : (detectVideoDuration(prompt) ?? 10)
  if (longest > 10) return clamp(Math.round(wanted), 4, longest)
  return wanted > 5 ? 10 : 5
}

/** In seconds, for a video with reference media. */
export const referenceVideoDuration = (config: JimengVideoModelConfig, requested?: number) =>
  clamp(Math.round(requested || 5), 4, longestReferenceDuration(config))
