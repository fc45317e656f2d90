// What a skill is for: its manifest where that is valid, else a guess from its id and description.
import { type AiTaskKind, NOVEL_OPENING_TASKS } from '@shared/ai/task-kinds'
import { choice, finiteNumber, scalarText, trimmedList } from '@shared/values'
import type { SkillFrontmatter } from './frontmatter'
import type { SkillCategory, SkillLoadCondition, SkillManifest, SkillTask } from './types'
import { SKILL_CATEGORIES } from './types'

interface InferredSkillMeta {
  category: SkillCategory
  stages: string[]
  tasks: AiTaskKind[]
  triggers: string[]
  priority: number
  enabled: boolean
  compatibility: string
  compatibilityNote: string
}

// No short-drama kind: naming one would keep the skill out of every novel.
const WRITING_TASKS: AiTaskKind[] = [
  'project-bootstrap',
  ...NOVEL_OPENING_TASKS,
  'outline-item',
  'outline-batch',
  'outline-chain',
  'chapter-assistant',
  'chapter-first-draft',
]

/**
 * The base under each guess. The cover and tool rows do not spread USABLE and so keep enabled:
 * false from here; priority 5 holds for all rows, as none sets its own.
 */
const UNRECOGNIZED: InferredSkillMeta = {
  category: 'writing',
  stages: [],
  tasks: [],
  triggers: [],
  priority: 5,
  enabled: false,
  compatibility: 'partial',
  compatibilityNote: '已识别为通用 skill，可手动决定是否启用并绑定到对应阶段。',
}

const USABLE = { enabled: true, compatibility: 'native', compatibilityNote: '可直接用于对应的创作任务。' }

/**
 * The first matching row wins, so the order is part of the rule. Ids and descriptions are
 * lowercased before the test, so Latin letters in a pattern must be lower case: 去掉AI味 is found by
 * ai味.
 */
const GUESSES: ReadonlyArray<{ id: RegExp; description?: RegExp; meta: Partial<InferredSkillMeta> }> = [
  {
    id: /scan/,
    description: /市场|排行/,
    meta: { ...USABLE, category: 'market', stages: ['reference'], triggers: ['排行', '市场', '趋势'] },
  },
  {
    id: /analyze/,
    description: /拆书|拆文/,
    meta: {
      ...USABLE,
      category: 'analysis',
      stages: ['reference'],
      tasks: ['reference-style-chunk', 'reference-style-analysis'],
      triggers: ['拆书', '分析', '对标'],
    },
  },
  {
    id: /write/,
    description: /写作|创作/,
    meta: {
      ...USABLE,
      stages: ['premise', 'setting', 'outline', 'draft'],
      tasks: WRITING_TASKS,
      triggers: ['写正文', '写章节', '大纲', '开书'],
    },
  },
  {
    id: /deslop|polish/,
    description: /润色|ai味/,
    meta: {
      ...USABLE,
      category: 'polish',
      stages: ['draft'],
      tasks: ['chapter-assistant', 'chapter-first-draft'],
      triggers: ['润色', '去AI味', '降低AI感'],
    },
  },
  {
    id: /cover/,
    meta: {
      category: 'cover',
      compatibility: 'external-only',
      compatibilityNote: '当前项目还没有封面生成工作台，此 skill 会作为资料保留。',
    },
  },
  {
    id: /cdp|browser/,
    meta: {
      category: 'tool',
      compatibility: 'external-only',
      compatibilityNote: '当前项目没有浏览器 CDP 执行能力，此 skill 会作为外部工具说明保留。',
    },
  },
]

/**
 * A match in either the id or the description is enough: Rank-Scan becomes rank-scan and gives
 * market. Without a match the spread adds nothing and the defaults come back in a new object.
 */
export function inferSkillMeta(id: string, description: string): InferredSkillMeta {
  const guess = GUESSES.find((row) => row.id.test(id.toLowerCase()) || row.description?.test(description.toLowerCase()))
  return { ...UNRECOGNIZED, ...guess?.meta }
}

/**
 * Fields are checked one by one, so an invalid category falls back to the guess while valid tasks
 * beside it still count.
 */
export function buildFullManifest(
  { manifest, references }: Pick<SkillFrontmatter, 'manifest' | 'references'>,
  inferred: InferredSkillMeta,
): SkillManifest {
  const list = (key: 'tasks' | 'stages' | 'triggers') => {
    // An empty list counts as not written, so "tasks: []" brings back the guessed tasks and does
    // not clear them.
    const written = trimmedList(manifest[key])
    // Copied because the guessed arrays belong to module constants. Changing one manifest in place
    // would otherwise change the guess for later skills.
    return written.length ? written : [...inferred[key]]
  }
  // The value is still unchecked, so its type is tested first. Both 0 and 10 are allowed; 11 is
  // not capped but replaced by the guess.
  const { priority } = manifest
  // There is no guess for family or onlyFor. An unknown family or an empty list leaves the key out
  // of the manifest.
  const family = choice(manifest.family, ['novel', 'short-drama', 'screenplay'], undefined)
  const onlyFor = trimmedList(manifest.onlyFor)
  return {
    category: choice(manifest.category, SKILL_CATEGORIES, inferred.category),
    tasks: list('tasks'),
    stages: list('stages'),
    triggers: list('triggers'),
    priority: typeof priority === 'number' && priority >= 0 && priority <= 10 ? priority : inferred.priority,
    references,
    required: manifest.required === true,
    ...(family && { family }),
    ...(onlyFor.length > 0 && { onlyFor }),
    invocationMode: manifest.invocationMode === 'explicit-only' ? 'explicit-only' : 'auto',
  }
}

/**
 * The conditions that are given must all hold, and a reference without any loads for each task.
 */
export function shouldLoadReference(condition: SkillLoadCondition | undefined, { task, context }: SkillTask): boolean {
  if (condition?.task && condition.task !== task) return false
  if (condition?.stageId && condition.stageId !== scalarText(context.stageId)) return false
  if (condition?.chapterIndexMax === undefined) return true
  // A missing or unreadable index becomes -1 and fails whatever the limit is, while 0 can pass.
  // This line is reached just when a limit is set.
  const chapterIndex = finiteNumber(context.chapterIndex) ?? -1
  return chapterIndex >= 0 && chapterIndex <= condition.chapterIndexMax
}
