// The references of required skills, most important first, for as long as their shared budget lasts.
import type { SkillDefinition, SkillTask } from '@shared/skills/types'
import { STAGED_PROFILES, stagedSplitKindOf } from '@shared/storyboard/split-profiles'
import { uniqueBy } from '@shared/values'
import { readSkillFileIfPossible, routedReferenceFiles } from './package-files'

const TOTAL_CHARS = 100_000
const TWO_STAGE_TOTAL_CHARS = 160_000
const MAX_LEGACY_FILE_CHARS = 24_000

const TWO_STAGE_CORE_FILES = [
  'references/stage-a-fixed-template.md',
  'agents/openai.yaml',
  'references/operating-manual.md',
  'references/output-templates.md',
]

interface ReferenceBudget {
  remainingChars: number
}

interface Reference {
  file: string
  route: 'core' | 'markdown' | 'manifest' | 'legacy'
}

function isTwoStageDirector(skill: SkillDefinition, { context }: SkillTask): boolean {
  return (
    stagedSplitKindOf(skill.id) === 'tarvik' && context.scriptSplitExecutionProfile === STAGED_PROFILES.tarvik.profile
  )
}

const isOutputTemplate = ({ file }: Reference) => /(^|\/)output[-_]?template\.[^/]+$/i.test(file)

export function referenceBudgetFor(skills: readonly SkillDefinition[], request: SkillTask): ReferenceBudget {
  const twoStage = skills.some((skill) => isTwoStageDirector(skill, request))
  return { remainingChars: twoStage ? TWO_STAGE_TOTAL_CHARS : TOTAL_CHARS }
}

function referencesInOrder(skill: SkillDefinition, request: SkillTask): Reference[] {
  const via = (route: Reference['route'], files: string[]) => files.map((file) => ({ file, route }))
  if (isTwoStageDirector(skill, request)) return via('core', TWO_STAGE_CORE_FILES)
  const declared = [
    ...via('markdown', skill.linkedReferenceFiles),
    ...via('manifest', routedReferenceFiles(skill, request)),
    ...via('legacy', skill.legacyReferenceFiles),
  ]
  return uniqueBy([...declared.filter(isOutputTemplate), ...declared], ({ file }) => file)
}

/** Takes what it lays in from `budget`. */
export async function budgetedReferenceSections(
  skill: SkillDefinition,
  request: SkillTask,
  budget: ReferenceBudget,
): Promise<string[]> {
  const sections: string[] = []
  for (const reference of referencesInOrder(skill, request)) {
    if (budget.remainingChars <= 0) break
    const { file, route } = reference
    const source = (await readSkillFileIfPossible(skill, file)) ?? ''
    const limit = route === 'legacy' && !isOutputTemplate(reference) ? MAX_LEGACY_FILE_CHARS : source.length
    const text = source.slice(0, Math.min(limit, budget.remainingChars)).trim()
    if (!text) continue
    const diagnostic = {
      skillId: skill.id,
      file,
      route,
      sourceChars: source.length,
      loadedChars: text.length,
      complete: text.length === source.trim().length,
    }
    sections.push(`<!-- VQ_SKILL_PRELOAD ${JSON.stringify(diagnostic)} -->\n### ${skill.name} — ${file}\n${text}`)
    budget.remainingChars -= text.length
  }
  return sections
}
