import { useAppStore } from '@renderer/store'
import { useAiAction } from '@renderer/workbench/ai-action'
import { assertNewMaterial } from '@shared/opening/known-material'
import { normalizeOrganizations } from '@shared/workspace/story-records'
import { membershipRequest, organizationRequest, RELATIONS_TASK, readIntensity, relationshipRequest } from './requests'

const drawFrom = <Entry>(entries: readonly Entry[]): Entry | undefined =>
  entries[Math.floor(Math.random() * entries.length)]

function useGeneration(key: string, label: string) {
  const { running, run } = useAiAction({ ...RELATIONS_TASK, key, label, fallback: `${label}失败，请检查模型配置` })
  return { label, running, run, failureText: `${label}失败` }
}

/** The AI makes a new record; who it is about is drawn by lot. */
export function useGenerations() {
  const store = useAppStore()
  const organization = useGeneration('organization-generate', 'AI 生成组织')
  const relationship = useGeneration('relationship-generate', 'AI 生成关系')
  const membership = useGeneration('membership-generate', 'AI 生成归属')

  /** The author goes on while the AI writes. */
  function assertHeld(projectId: string, ids: string[]): void {
    const { characters, organizations } = store.getProjectWorkspace(projectId)
    const isHeld = (id: string) => [...characters, ...organizations].some((record) => record.id === id)
    if (!ids.every(isHeld)) throw new Error('相关的角色或组织已删除，本次结果未保存')
  }

  async function handleGenerateOrganization(): Promise<void> {
    await organization.run(
      '正在根据项目上下文生成新组织',
      { ...(await organizationRequest(store)), failureText: organization.failureText },
      ({ name = '新组织', type, description, motto }, projectId) => {
        const fields = { name, type, description, motto }
        const { organizations } = store.getProjectWorkspace(projectId)
        assertNewMaterial('organizations', organizations, normalizeOrganizations([fields]))
        store.createOrganization(fields, projectId)
        return 'AI 已生成新的组织草稿'
      },
    )
  }

  async function handleGenerateRelationship(): Promise<void> {
    const from = drawFrom(store.characters)
    const to = drawFrom(store.characters.filter((character) => character !== from))
    if (!from || !to) return
    const pair = { fromCharacterId: from.id, toCharacterId: to.id }
    await relationship.run(
      `正在为 ${from.name} 和 ${to.name} 生成关系`,
      { ...(await relationshipRequest(store, pair)), failureText: relationship.failureText },
      ({ type = '待设定', description, intensity }, projectId) => {
        assertHeld(projectId, Object.values(pair))
        store.createCharacterRelationship(
          { ...pair, type, description, intensity: readIntensity(intensity) },
          projectId,
        )
        return `AI 已生成 ${from.name} 与 ${to.name} 的关系`
      },
    )
  }

  async function handleGenerateMembership(): Promise<void> {
    const character = drawFrom(store.characters)
    const camp = drawFrom(store.organizations)
    if (!character || !camp) return
    const pair = { characterId: character.id, organizationId: camp.id }
    await membership.run(
      `正在为 ${character.name} 生成在 ${camp.name} 的归属`,
      { ...(await membershipRequest(store, pair)), failureText: membership.failureText },
      ({ role = '成员', notes }, projectId) => {
        assertHeld(projectId, Object.values(pair))
        store.createOrganizationMembership({ ...pair, role, notes }, projectId)
        return `AI 已生成 ${character.name} 在 ${camp.name} 的归属`
      },
    )
  }

  return {
    organizations: { ...organization, start: handleGenerateOrganization, isPossible: () => true },
    relationships: {
      ...relationship,
      start: handleGenerateRelationship,
      isPossible: () => store.characters.length > 1,
    },
    memberships: {
      ...membership,
      start: handleGenerateMembership,
      isPossible: () => store.characters.length > 0 && store.organizations.length > 0,
    },
  }
}
