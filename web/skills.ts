import type { AnswerOf } from '@shared/channels'
import { asRecord, asText, isOneOf, recordList, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import type { WebContext } from './core/context'
import { pickScopedBrowserFiles } from './files/choose-files'
import type { WebMembers } from './members'

const SKILLS = '/api/vq-web/skills'

const versionOf = ({ contentVersion, metadata, version }: UnknownRecord) =>
  contentVersion ?? asRecord(metadata).version ?? version

function toScanEntry(skill: UnknownRecord): UnknownRecord {
  const status = skill.status ?? 'ready'
  return {
    ...skill,
    id: skill.id ?? skill.skillId,
    name: skill.name ?? skill.title,
    description: skill.description ?? skill.summary ?? '',
    version: versionOf(skill) ?? '',
    scope: skill.scope ?? 'project',
    status,
    enabled: skill.enabled ?? !isOneOf(status, ['disabled', 'draft', 'incompatible']),
    stageIds: Array.isArray(skill.stageIds) ? skill.stageIds : [],
  }
}

/** What the runtime says of a skill holds, but a project's own keeps its version. */
function mergeRuntime(skills: UnknownRecord[], runtime: UnknownRecord[]): UnknownRecord[] {
  const merged = new Map(skills.map((skill) => [skill.id, skill]))
  for (const entry of runtime) {
    if (!trimmedText(entry.id)) continue
    const own = merged.get(entry.id)
    const kept = own?.scope === 'project' && { version: own.version, scope: own.scope }
    merged.set(entry.id, { ...own, ...entry, ...kept })
  }
  return [...merged.values()]
}

export function createSkillMembers(context: WebContext) {
  const { request, rawRequest, readRawJson, captureFence } = context
  const { dataOf, failed, failure, queryString } = context

  return {
    async scanProjectSkills(id) {
      const projectId = trimmedText(id)
      if (!projectId) return { success: true, skills: [], cloudSkills: [], storyboardOptionsContract: '' }
      const fence = captureFence()
      const ask = (query: object) =>
        request(`${SKILLS}?${queryString({ ...query, projectId })}`, 'GET', undefined, projectId, fence)
      const answer = await ask({})
      if (!answer.ok) return failure(answer)
      const data = asRecord(dataOf(answer.data))
      const own = recordList(data.skills)
      let runtime: UnknownRecord = {}
      if (!data.storyboardOptionsContract) {
        const told = await ask({ action: 'runtimeContract' })
        if (!told.ok && told.status !== 404) return failure(told)
        if (told.ok) runtime = asRecord(dataOf(told.data))
      }
      const { storyboardOptionsContract, warning } = { ...data, ...runtime }
      return {
        ...data,
        success: true,
        items: own.map((skill) => ({
          ...skill,
          skillId: skill.skillId ?? skill.id,
          contentVersion: versionOf(skill),
          status: skill.status ?? 'ready',
        })),
        ...(storyboardOptionsContract !== undefined && { storyboardOptionsContract }),
        ...(warning !== undefined && { warning }),
        skills: mergeRuntime(own.map(toScanEntry), recordList(runtime.skills)),
        cloudSkills: [],
      } as unknown as AnswerOf<'scanProjectSkills'>
    },

    async getProjectSkillsContext(id) {
      const projectId = trimmedText(id)
      if (!projectId) return { success: true, skills: [] }
      const answer = await request(`${SKILLS}?${queryString({ projectId })}`, 'GET', undefined, projectId)
      if (!answer.ok) return failure(answer)
      const skills = recordList(asRecord(dataOf(answer.data)).skills)
      return { success: true, skills } as unknown as AnswerOf<'getProjectSkillsContext'>
    },

    async importProjectSkillsPackage(id) {
      const projectId = trimmedText(id)
      const fence = captureFence()
      try {
        const [file] = await pickScopedBrowserFiles(context, fence, { accept: '.zip,.skill,application/zip' })
        if (!file) return { success: true, canceled: true, importedSkillIds: [], message: '' }
        const body = new FormData()
        body.append('file', file)
        body.append('projectId', projectId)
        const response = await rawRequest(SKILLS, { method: 'POST', body, projectId }, fence)
        const { importedSkillIds, message } = asRecord(dataOf(await readRawJson(response, fence)))
        return {
          success: true,
          canceled: false,
          importedSkillIds: trimmedList(importedSkillIds),
          message: asText(message),
        }
      } catch (error) {
        return { canceled: false, ...failed(error) }
      }
    },
  } satisfies WebMembers
}
