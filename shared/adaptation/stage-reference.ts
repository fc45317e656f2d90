// Which stage a model means when it writes an id, a title or 阶段2.
import { clean } from './draft-values'
import type { AdaptationStage } from './run-types'

/** Titles of this length are too common to be found inside others. */
const SHORT_TITLE_LENGTH = 2

export const stageKey = (value: unknown): string =>
  clean(value)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s_\p{Pd}]/gu, '')

export function resolveStage(
  reference: unknown,
  stages: readonly AdaptationStage[],
  /** The stage that was asked for: it is the answer whatever the model wrote. */
  fallback?: AdaptationStage,
): AdaptationStage | undefined {
  if (fallback) return fallback
  const key = stageKey(reference)
  if (!key) return stages[0]
  const isNamed = ({ id, title }: AdaptationStage) => stageKey(id) === key || stageKey(title) === key
  function isAlike({ title }: AdaptationStage): boolean {
    const name = stageKey(title)
    return name.length > SHORT_TITLE_LENGTH && (name.includes(key) || key.includes(name))
  }
  return (
    stages.find(isNamed) ??
    stages.find(isAlike) ??
    stages.find(({ index }) => key === `阶段${index}` || key === `stage${index}`)
  )
}
