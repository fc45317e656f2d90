// The checks of a review run and the stages at which it can be resumed. Stored reports refer to these ids.
import { isOneOf } from '@shared/values'
import type { ReviewCheckpointStage } from './types'
import type { ReviewCheckMethod } from './vocabulary'

export interface ReviewCheckDefinition {
  id: string
  label: string
  method: ReviewCheckMethod
  group: 'range' | 'story' | 'language' | 'filmability'
}

/** The angles from which a deep review reads a whole range. An id is also that of the specialty's check. */
export const RANGE_SPECIALTIES = [
  { id: 'story-contract', task: 'short-drama-review-story-contract', label: '故事契约与阶段结构' },
  { id: 'character-motivation', task: 'short-drama-review-character-motivation', label: '人物、关系与动机' },
  { id: 'continuity-ledger', task: 'short-drama-review-continuity-ledger', label: '连续性、伏笔与资源账' },
  {
    id: 'pattern-emotion-hook',
    task: 'short-drama-review-pattern-emotion-hook',
    label: '情绪曲线、强度、节奏、重复与钩子',
  },
  { id: 'filmability', task: 'short-drama-review-filmability-global', label: '调度、可拍性与镜头因果' },
] as const

export type RangeSpecialty = (typeof RANGE_SPECIALTIES)[number]
export type RangeSpecialtyId = RangeSpecialty['id']

/** The checks of what is asked episode by episode. */
export const EPISODE_CHECK_IDS = {
  story: 'episode-story',
  language: 'episode-language',
  filmability: 'episode-filmability',
  dialogueDoctor: 'episode-dialogue-doctor',
} as const

const checkBy =
  (method: ReviewCheckMethod) =>
  (id: string, label: string, group: ReviewCheckDefinition['group']): ReviewCheckDefinition => ({
    id,
    label,
    method,
    group,
  })
const localCheck = checkBy('deterministic')
const aiCheck = checkBy('ai')

export const DETERMINISTIC_CHECKS: readonly ReviewCheckDefinition[] = [
  localCheck('deterministic-format', '剧本格式与场号', 'language'),
  localCheck('deterministic-dialogue', '台词长度', 'language'),
  localCheck('deterministic-filmable', '动作行可拍', 'filmability'),
  localCheck('deterministic-progress', '事件与局面推进', 'story'),
  localCheck('deterministic-genre', '题材要素', 'story'),
]

export const LIGHT_CHECKS: readonly ReviewCheckDefinition[] = [
  aiCheck(EPISODE_CHECK_IDS.language, '逐集台词与语言', 'language'),
  aiCheck(EPISODE_CHECK_IDS.filmability, '逐集调度与可拍性', 'filmability'),
]

/** A deep review of a single episode leaves out the group "range". */
export const DEEP_SPECIALTY_CHECKS: readonly ReviewCheckDefinition[] = [
  ...RANGE_SPECIALTIES.map(({ id, label }) => aiCheck(id, label, 'range')),
  aiCheck(EPISODE_CHECK_IDS.story, '逐集剧情与跨集修复', 'story'),
  ...LIGHT_CHECKS,
]

export const DIALOGUE_DOCTOR_CHECKS: readonly ReviewCheckDefinition[] = [
  aiCheck(EPISODE_CHECK_IDS.dialogueDoctor, '台词医生七维诊断', 'language'),
]

/** An AI check is a range check when it stands here. */
export const RANGE_STAGE_BY_CHECK: Readonly<Record<RangeSpecialtyId, ReviewCheckpointStage>> &
  Readonly<Partial<Record<string, ReviewCheckpointStage>>> = {
  'story-contract': 'range:story-contract',
  'character-motivation': 'range:character-motivation',
  'continuity-ledger': 'range:continuity-ledger',
  'pattern-emotion-hook': 'range:pattern-emotion-hook',
  filmability: 'range:filmability',
}

const EPISODE_STAGES = ['episode:story', 'episode:language', 'episode:dialogue-doctor'] as const

/** Only these stages name an episode. */
export const isEpisodeStage = (stage: unknown) => isOneOf(stage, EPISODE_STAGES)

export function isShortDramaReviewCheckpointStage(stage: unknown): stage is ReviewCheckpointStage {
  return stage === 'batch:snapshot' || isEpisodeStage(stage) || (typeof stage === 'string' && /^range:\S/.test(stage))
}
