/*
 * Decides whether the version a skill declares is high enough for a feature. Both versions are
 * parsed into three numbers and a pre-release list, then compared, and the exported assertions
 * throw a message asking for a newer skill when the result falls short.
 */
import { trimmedText } from '@shared/values'

export const STORYBOARD_45S_MIN_SKILL_VERSION = '1.16.0'
const STORYBOARD_ACTING_LONG_TAKE_MIN_SKILL_VERSION = '1.15.0'

/** What a skill package must declare to render the whole martial-arts enhancement. */
export const WUXI_INTEGRATION_VERSION = '1.0.0'

const IDENTIFIERS = String.raw`[\da-z-]+(?:\.[\da-z-]+)*`
/**
 * Build metadata after the plus sign is accepted but not captured, so 1.16.0+a counts as 1.16.0.
 */
const VERSION = new RegExp(String.raw`^v?(\d+)\.(\d+)\.(\d+)(?:-(${IDENTIFIERS}))?(?:\+${IDENTIFIERS})?$`, 'i')

function readVersion(value: unknown): { base: number[]; preRelease: string[] } | undefined {
  const match = VERSION.exec(trimmedText(value))
  return match ? { base: match.slice(1, 4).map(Number), preRelease: match[4]?.split('.') ?? [] } : undefined
}

/** A pre-release of the minimum itself is not enough, and a version that cannot be read never is. */
export function isStoryboardSkillContentVersionAtLeast(version: unknown, minimumVersion: string): boolean {
  const candidate = readVersion(version)
  const minimum = readVersion(minimumVersion)
  if (!candidate || !minimum || candidate.preRelease.some((identifier) => /^0\d+$/.test(identifier))) return false
  // The first part that differs decides, compared as a number: 1.9.0 against 1.16.0 gives 0, −7,
  // 0, so it is lower. A pre-release above the minimum passes, as 1.17.0-rc.1 does for 1.16.0.
  const difference = candidate.base.map((part, index) => part - (minimum.base[index] ?? 0)).find(Boolean)
  return difference === undefined ? candidate.preRelease.length === 0 : difference > 0
}

function versionGate(feature: string, minimum: string) {
  return (skillVersion: unknown): void => {
    if (isStoryboardSkillContentVersionAtLeast(skillVersion, minimum)) return
    throw new Error(`${feature}需要自动分镜 Skill v${minimum} 或更高版本，请先同步新版 Skill。`)
  }
}

export const assertSkillSupports45Seconds = versionGate('45 秒分镜', STORYBOARD_45S_MIN_SKILL_VERSION)
export const assertSkillSupportsActingLongTake = versionGate('演技长镜', STORYBOARD_ACTING_LONG_TAKE_MIN_SKILL_VERSION)
