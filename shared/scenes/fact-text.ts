import { trimmedText } from '@shared/values'
import { INTERIOR_EXTERIOR_LABELS, type SceneLocationRecord } from './types'

/** Models add these to any place, whatever the text says about it. What an author may say as well goes only as a clause. */
const TIDINESS_PHRASES =
  /干净整洁无垃圾|干净无脏污|无垃圾干净朴素|(?<=^|[，。；\n]但?)(?:保持洁净|干净朴素|整体整洁|光洁无尘)(?=$|[，。；\n])/g

const AESTHETIC = '电影(?:感|级|质感)|高级感|氛围感|唯美|美学|审美|画风|美术风格|视觉风格|精致美观'
/**
 * A clause that judges look or style. That belongs to the art direction, not to the facts of a place; but 美学教室 is a
 * room, and 壁画风化 a fact.
 */
const JUDGES_THE_LOOK = new RegExp(
  `(?:${AESTHETIC})(?:十足|强烈|浓厚)?[。；\\s]*$|^(?:整体|画面|场景|空间)的?(?:${AESTHETIC})`,
)

function withoutJudgements(sentence: string): string {
  const clauses = sentence.split('，')
  const facts = clauses.filter((clause) => !JUDGES_THE_LOOK.test(clause))
  if (facts.length === clauses.length) return sentence
  const end = facts.length && facts.at(-1) !== clauses.at(-1) ? sentence.slice(-1) : ''
  return facts.join('，') + (/[。；\n]/.test(end) ? end : '')
}

export function normalizeSceneAssetFacts(text: string): string {
  return text
    .trim()
    .replace(TIDINESS_PHRASES, '')
    .replace(/，\s*但\s*，/g, '，')
    .replace(/，?\s*但\s*。|，\s*。/g, '。')
    .split(/(?<=[。；\n])/)
    .map(withoutJudgements)
    .join('')
    .trim()
}

/** "mixed" is also what a scene has until somebody says otherwise. */
export function interiorExteriorLabel(value: unknown): string {
  const side = value === 'mixed' ? '' : trimmedText(value)
  return INTERIOR_EXTERIOR_LABELS[side] ?? side
}

/** What an extraction writes for a field that the text says nothing of. */
export const statedFact = (text = '') => (text === '未指定' ? '' : text.trim())

const TIME_OF_DAY = /白天|白昼|日间|[上中正下]午|午后|清[晨早]|早[晨上]|黎明|凌晨|黄昏|傍晚|夜|晚上/

/** The author's 时段 stands above the time that the state was found with, which may still tell the weather. */
export function sceneTime({
  assetState,
  sceneFacts,
}: Pick<SceneLocationRecord, 'assetState'> & Partial<Pick<SceneLocationRecord, 'sceneFacts'>>): string {
  const [own, found] = [statedFact(sceneFacts?.timeOfDay), statedFact(assetState.timeState)]
  const others = found.split(/[，、；,;\s]+/).filter((part) => part && part !== own && !TIME_OF_DAY.test(part))
  return own ? [own, ...others].join('，') : found
}
