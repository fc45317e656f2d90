// The method texts that go into a unit's prompt. They are taken whole or not at all.
import { loadSkillReferenceFile, routedReferenceFiles } from '@main/skills/package-files'
import { createSkillRegistry } from '@main/skills/registry'
import { integrationTasks } from '@shared/long-text-decomposition/integration/topics'
import type { MethodSkill } from '@shared/long-text-decomposition/methodology'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { SIMPLE_ASSET_PROMPT_VERSION } from '@shared/long-text-decomposition/vocabulary'
import { SCENE_GRAPH_AUTO_SKILL_ID } from '@shared/scenes/auto-description'
import type { SkillDefinition } from '@shared/skills/types'
import { recordList, type UnknownRecord } from '@shared/values'
import type { SkillRoots } from '../protocol'

const MAX_SKILLS = 4
const MAX_REFERENCE_FILES = 200
const MAX_METHOD_CHARACTERS = 256_000
const REFERENCE_TASK = 'reference-style-analysis'
const TASKS: Record<string, string | undefined> = {
  ...integrationTasks,
  reference: REFERENCE_TASK,
  'full-book': REFERENCE_TASK,
}

interface SkillRequest {
  job: Pick<LongTextJobSummary, 'id' | 'projectId' | 'goals' | 'models'>
  /** "reading", or an integration topic. */
  topic: string
  context: UnknownRecord
}

export type LongTextSkillLoader = (request: SkillRequest) => Promise<MethodSkill[]>

function suitsProject({ manifest: { family } }: SkillDefinition, projectKind: unknown): boolean {
  return family === 'novel' ? projectKind !== 'short-drama' : !family || family === projectKind
}

function selectSkills(catalogue: readonly SkillDefinition[], tasks: string[], context: UnknownRecord) {
  const overrides = new Map(recordList(context.projectSkills).map(({ id, enabled }) => [id, enabled !== false]))
  const suitable = catalogue
    .filter(
      (skill) =>
        skill.compatibility !== 'external-only' &&
        skill.id !== SCENE_GRAPH_AUTO_SKILL_ID &&
        skill.manifest.invocationMode !== 'explicit-only' &&
        (overrides.get(skill.id) ?? skill.enabled) &&
        suitsProject(skill, context.projectKind) &&
        skill.manifest.tasks.some((task) => tasks.includes(task)),
    )
    .sort((a, b) => b.manifest.priority - a.manifest.priority || (a.id < b.id ? -1 : 1))
  const required = suitable.filter((skill) => skill.manifest.required)
  const optional = suitable.filter((skill) => !skill.manifest.required)
  return [...required, ...optional.slice(0, Math.max(0, MAX_SKILLS - required.length))]
}

async function readMethodSkills(skills: SkillDefinition[], tasks: string[], context: UnknownRecord) {
  const loaded: MethodSkill[] = []
  let characters = 0
  for (const skill of skills) {
    const { id, name, content } = skill
    const routed = tasks.flatMap((task) => routedReferenceFiles(skill, { task, context }))
    const files = new Set([...skill.linkedReferenceFiles, ...routed])
    if (files.size > MAX_REFERENCE_FILES) throw new Error(`Skill 参考文件过多：${id}`)
    const referenceContents = []
    for (const file of files) {
      const text = await loadSkillReferenceFile(skill, file)
      if (!text.trim() || text.includes('\0')) throw new Error(`Skill 参考文件无效：${id}/${file}`)
      referenceContents.push({ file, content: text })
      characters += text.length
    }
    characters += content.length
    if (characters > MAX_METHOD_CHARACTERS) throw new Error('长文方法资料超过完整预载预算，已停止；未截断 Skill 或正文')
    loaded.push({ id, name, content, referenceContents })
  }
  return loaded
}

/** A job keeps the skills that it first saw, so that all its units work by one method. */
export function createLongTextSkillLoader(roots: SkillRoots): LongTextSkillLoader {
  const registry = createSkillRegistry({
    builtinDir: roots.builtinRoot,
    projectSkillsDir: roots.projectRoot,
    getActiveCloudSkillRoots: async () => roots.cloudRoots,
  })
  const catalogues = new Map<string, Promise<readonly SkillDefinition[]>>()
  const selections = new Map<string, Promise<MethodSkill[]>>()

  async function load({ job, topic, context }: SkillRequest): Promise<MethodSkill[]> {
    const catalogue =
      catalogues.get(job.id) ?? registry.refreshRegistry(job.projectId).then(() => registry.getAllSkills(job.projectId))
    catalogues.set(job.id, catalogue)
    const tasks = (topic === 'reading' ? job.goals : [topic]).flatMap((name) => TASKS[name] ?? [])
    return readMethodSkills(selectSkills(await catalogue, tasks, context), tasks, context)
  }

  return async (request) => {
    const { job, topic } = request
    const method = job.models.reading.promptVersion
    if (method === SIMPLE_ASSET_PROMPT_VERSION || (topic === 'reading' && method.startsWith('asset-reading-')))
      return []
    const key = `${job.id}:${topic}`
    const selection =
      selections.get(key) ??
      load(request).catch((error) => {
        selections.delete(key)
        catalogues.delete(job.id)
        throw error
      })
    selections.set(key, selection)
    return selection
  }
}
