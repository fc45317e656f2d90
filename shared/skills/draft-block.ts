// A draft is written without tools, so its skills are laid into the prompt beforehand, within budgets.
import { stripSkillFrontmatter } from './frontmatter'
import type { PickedSkill } from './types'

/**
 * Counts are of trimmed file text; headings and comments come on top. A first skill that fills its
 * 24,000 leaves 16,000 for all others. The key names are written into the summary comment too.
 */
export const DRAFT_SKILL_PRELOAD_LIMITS = {
  maxBodyChars: 8000,
  maxReferenceChars: 8000,
  maxReferencesPerSkill: 6,
  maxCharsPerSkill: 24_000,
  maxCharsAllSkills: 40_000,
} as const

const LIMITS = DRAFT_SKILL_PRELOAD_LIMITS

export interface DraftSkillPreloadDiagnostic {
  skillId: string
  file: string
  kind: 'body' | 'reference'
  required: boolean
  /**
   * Length of the trimmed text, for SKILL.md without its front matter.
   */
  availableChars: number
  loadedChars: number
  complete: boolean
  status: 'loaded' | 'truncated' | 'skipped'
  /**
   * Absent when the whole file went in.
   */
  reason?: 'global-budget' | 'skill-budget' | 'file-limit' | 'reference-count-limit'
}

interface DraftSkillPreload {
  block: string
  diagnostics: DraftSkillPreloadDiagnostic[]
  loadedChars: number
}

type DraftSkill = Pick<PickedSkill, 'id' | 'name' | 'content' | 'referenceContents'>

/** How much of a file fits, and which limit says so. */
interface Room {
  chars: number
  reason: DraftSkillPreloadDiagnostic['reason']
}

interface SkillFile extends Pick<DraftSkillPreloadDiagnostic, 'skillId' | 'file' | 'kind' | 'required'> {
  heading: string
  text: string
  /**
   * True past the sixth reference of a skill. Blank ones count towards the six, because the
   * position is taken before filtering.
   */
  beyondCount: boolean
}

function filesOf(skill: DraftSkill, required: boolean): SkillFile[] {
  const body: SkillFile = {
    skillId: skill.id,
    file: 'SKILL.md',
    kind: 'body',
    required,
    heading: `### ${skill.name}${required ? '（强制 Skill）' : ''} — SKILL.md`,
    text: stripSkillFrontmatter(skill.content).trim(),
    beyondCount: false,
  }
  const references = skill.referenceContents.map<SkillFile>(({ file, content }, position) => ({
    skillId: skill.id,
    file,
    kind: 'reference',
    required,
    heading: `### ${skill.name} — ${file}`,
    text: content.trim(),
    beyondCount: position >= LIMITS.maxReferencesPerSkill,
  }))
  // Blank files vanish without a diagnostic, except beyond the count limit, where they are still
  // reported as skipped.
  return [body, ...references].filter(({ text, beyondCount }) => text || beyondCount)
}

/**
 * Picks the tightest of three limits. On a tie the wider budget is named: with 8000 left overall
 * and a file limit of 8000, the reason is the global budget. A reason is given even if the file
 * fits; diagnose then drops it.
 */
function roomFor(file: SkillFile, skillRoom: number, overallRoom: number): Room {
  if (file.beyondCount) return { chars: 0, reason: 'reference-count-limit' }
  const fileLimit = file.kind === 'body' ? LIMITS.maxBodyChars : LIMITS.maxReferenceChars
  if (overallRoom <= Math.min(skillRoom, fileLimit)) return { chars: overallRoom, reason: 'global-budget' }
  if (skillRoom <= fileLimit) return { chars: skillRoom, reason: 'skill-budget' }
  return { chars: fileLimit, reason: 'file-limit' }
}

function diagnose({ skillId, file, kind, required, text }: SkillFile, room: Room): DraftSkillPreloadDiagnostic {
  const loadedChars = Math.min(text.length, room.chars)
  const counts = { skillId, file, kind, required, availableChars: text.length, loadedChars }
  // Without the first test a blank file beyond the count limit would pass as loaded, since 0
  // equals its length.
  if (loadedChars > 0 && loadedChars === text.length) return { ...counts, complete: true, status: 'loaded' }
  return { ...counts, complete: false, status: loadedChars ? 'truncated' : 'skipped', reason: room.reason }
}

function summaryLine(diagnostics: DraftSkillPreloadDiagnostic[], loadedChars: number): string {
  const count = (status: string) => diagnostics.filter((diagnostic) => diagnostic.status === status).length
  const files = { loadedFiles: count('loaded'), truncatedFiles: count('truncated'), skippedFiles: count('skipped') }
  return `<!-- VQ_DRAFT_SKILL_PRELOAD_SUMMARY ${JSON.stringify({ ...LIMITS, loadedChars, ...files })} -->`
}

/**
 * Required skills go first and so draw on the overall budget first, yet no limit is lifted for
 * them. Within both groups the given order holds.
 */
export function buildDraftSkillPreloadBlock(
  skills: readonly DraftSkill[],
  { requiredSkillIds = new Set() }: { requiredSkillIds?: ReadonlySet<string> } = {},
): DraftSkillPreload {
  const isRequired = (skill: DraftSkill) => requiredSkillIds.has(skill.id)
  const diagnostics: DraftSkillPreloadDiagnostic[] = []
  const sections: string[] = []
  let loadedChars = 0

  for (const skill of [...skills.filter(isRequired), ...skills.filter((entry) => !isRequired(entry))]) {
    // The running total at which this skill's share ends, fixed before the inner loop because
    // loadedChars grows there. A second skill that starts at 24,000 gets 48,000, so the overall
    // 40,000 stops it first.
    const skillLimit = loadedChars + LIMITS.maxCharsPerSkill
    for (const file of filesOf(skill, isRequired(skill))) {
      const diagnostic = diagnose(file, roomFor(file, skillLimit - loadedChars, LIMITS.maxCharsAllSkills - loadedChars))
      const comment = `<!-- VQ_DRAFT_SKILL_PRELOAD ${JSON.stringify(diagnostic)} -->`
      const text = file.text.slice(0, diagnostic.loadedChars)
      diagnostics.push(diagnostic)
      // A skipped file leaves just its comment, so the prompt still records what was left out and
      // why.
      sections.push(text ? `${comment}\n${file.heading}\n${text}` : comment)
      loadedChars += text.length
    }
  }

  if (!sections.length) return { block: '', diagnostics, loadedChars }
  const heading = '## 写作 Skill 与技法参考（客户端已按精确路由和预算直接预载，无需工具加载）'
  // The summary stands above the sections but needs the final totals, so it is built after the
  // loop.
  const block = ['', '', heading, '', summaryLine(diagnostics, loadedChars), sections.join('\n\n')].join('\n')
  return { block, diagnostics, loadedChars }
}
