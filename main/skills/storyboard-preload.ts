// Lays in a storyboard skill with just those references that the author's options and the call at hand ask for.
import { readFile } from 'node:fs/promises'
import { stripSkillFrontmatter } from '@shared/skills/frontmatter'
import type { SkillDefinition, SkillTask } from '@shared/skills/types'
import {
  STORYBOARD_CONTEXT_VERSION,
  type StoryboardContextDiagnostic,
  type StoryboardContextFile,
  type StoryboardContextProfile,
} from '@shared/storyboard/routing/context-knowledge'
import {
  projectStoryboardFocusedBatchReference,
  projectStoryboardFocusedPlanReference,
  projectStoryboardReviewReference,
  type StoryboardProjection,
} from '@shared/storyboard/routing/project'
import { storyboardSelectedReferences } from '@shared/storyboard/routing/select'
import { parseStoryboardRouting } from '@shared/storyboard/routing/table'
import { resolveStoryboardSoftCheckPhase } from '@shared/storyboard/soft-check-report'
import { isStoryboardSegmentRepairTask, resolveStoryboardFocusedPhase } from '@shared/storyboard/split-profiles'
import { asRecord } from '@shared/values'
import { resolveSafeSkillTextResource } from './package-files'
import { STORYBOARD_ROUTING_FILE } from './resources'

interface StoryboardPreload {
  instructions: string
  diagnostic: StoryboardContextDiagnostic
}

type Projector = (file: string, text: string) => StoryboardProjection

/** Throws for a file that is missing or leads out of the package. */
async function readReference(rootDir: string, file: string): Promise<string> {
  const resource = await resolveSafeSkillTextResource(rootDir, file)
  if (!resource) throw new Error(`自动分镜技能资料缺失或不可用：${file}，请重新同步技能包后重试。`)
  return readFile(resource.absolutePath, 'utf8')
}

function projectionFor(request: SkillTask): { profile?: StoryboardContextProfile; project: Projector } {
  const { context } = request
  if (resolveStoryboardSoftCheckPhase(context)) return { profile: 'review', project: projectStoryboardReviewReference }
  const phase = resolveStoryboardFocusedPhase(request)
  if (phase === 'plan') return { profile: 'focused-plan', project: projectStoryboardFocusedPlanReference }
  // A repair writes one segment of a planned document, as a batch does.
  if (phase !== 'batch' && !isStoryboardSegmentRepairTask(request)) {
    return { project: (_file, content) => ({ content, omittedSections: [] }) }
  }
  const isFinalBatch = asRecord(context.scriptSplitFocusedBatchScope).isFinalBatch === true
  return {
    profile: 'focused-batch',
    project: (file, text) => projectStoryboardFocusedBatchReference(file, text, { isFinalBatch }),
  }
}

/** Throws a message for the user when the skill cannot serve the task's options. */
export async function buildStoryboardPreload(skill: SkillDefinition, request: SkillTask): Promise<StoryboardPreload> {
  const { id, name, version, rootDir, content } = skill
  const routing = parseStoryboardRouting(await readReference(rootDir, STORYBOARD_ROUTING_FILE))
  const { options, files, omittedFiles } = storyboardSelectedReferences(request, routing)
  const { profile, project } = projectionFor(request)

  const texts = await Promise.all(files.map((file) => readReference(rootDir, file)))
  const laidIn: StoryboardContextFile[] = []
  const sections = texts.map((text, index) => {
    const path = files[index] ?? ''
    const { content: projected, omittedSections } = project(path, text)
    const section = projected.trim()
    laidIn.push({
      path,
      chars: section.length,
      ...(omittedSections.length > 0 && { sourceChars: text.length, omittedSections }),
    })
    return `### ${name} — ${path}\n${section}`
  })
  const instructions = [`### ${name}（SKILL.md）\n${stripSkillFrontmatter(content).trim()}`, ...sections].join('\n\n')
  return {
    instructions,
    diagnostic: {
      skillId: id,
      skillVersion: version,
      version: STORYBOARD_CONTEXT_VERSION,
      options,
      files: laidIn,
      loadedChars: instructions.length,
      ...(profile && { profile, omittedFiles }),
    },
  }
}
