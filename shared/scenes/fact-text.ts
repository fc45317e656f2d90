import { trimmedText } from '@shared/values'
import { INTERIOR_EXTERIOR_LABELS } from './types'

/** Models add these to any place, whatever the text says about it. */
const TIDINESS_PHRASES = /干净整洁无垃圾|干净无脏污|保持洁净|无垃圾干净朴素|干净朴素|整体整洁|一尘不染|光洁无尘/g

/** A judgement of look or style. Those belong to the art direction, not to the facts of a place. */
const EMBEDDED_SCENE_AESTHETIC_RE = /电影(?:感|级|质感)|高级感|氛围感|唯美|美学|审美|画风|美术风格|视觉风格|精致美观/

export function normalizeSceneAssetFacts(text: string): string {
  return text
    .trim()
    .replace(TIDINESS_PHRASES, '')
    .replace(/，\s*但\s*，/g, '，')
    .replace(/，\s*。/g, '。')
    .replace(/但\s*。/g, '。')
    .replace(/，\s*。/g, '。')
    .split(/(?<=[。；\n])/)
    .filter((sentence) => !EMBEDDED_SCENE_AESTHETIC_RE.test(sentence))
    .join('')
    .trim()
}

/** "mixed" is also what a scene has until somebody says otherwise. */
export function interiorExteriorLabel(value: unknown): string {
  const side = value === 'mixed' ? '' : trimmedText(value)
  return INTERIOR_EXTERIOR_LABELS[side] ?? side
}
