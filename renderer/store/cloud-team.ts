// The choice of the active team. A choice is one text: organization id and team id.
import type { Confirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { isTeamMembership } from '@shared/cloud/scope'
import { uniqueBy } from '@shared/values'
import { computed } from 'vue'
import { namesOfTasks } from './ai-tasks'
import { loadWorkspaceCloudProjectPreviews, refreshCloudSyncOverview } from './cloud-projects'
import { setSharedCloudSession, sharedCloudSession } from './cloud-session'
import type { AppStore } from './index'

const SEPARATOR = '::'

export const teamChoices = computed(() => {
  const teams = (sharedCloudSession.value?.memberships ?? []).filter(isTeamMembership).map((team) => ({
    value: [team.organizationId, team.teamId].join(SEPARATOR),
    label: `${team.organizationName || team.organizationId} / ${team.teamName || team.teamId}`,
  }))
  return uniqueBy(teams, ({ value }) => value)
})

/** Empty for an account without teams. */
export const activeTeamChoice = computed(() => {
  const session = sharedCloudSession.value
  return session?.activeTeamId ? [session.activeOrganizationId, session.activeTeamId].join(SEPARATOR) : ''
})

/** What the AI has begun was paid for, and its next step needs the login and the team. */
export async function mayLeaveWork(
  { runningAiTasks }: AppStore,
  ask: Confirm,
  { title, leave }: { title: string; leave: string },
): Promise<boolean> {
  if (runningAiTasks.length === 0) return true
  return ask({
    title,
    content: `${namesOfTasks(runningAiTasks)}正在进行，现在${leave}可能收不到结果。`,
    positiveText: `仍要${leave}`,
    danger: true,
  })
}

/**
 * False when the author would rather stay. Rejects with the host's text. What is cached for the old team goes with its
 * session; the new one's is read.
 */
export async function switchActiveTeam(store: AppStore, choice: string, ask: Confirm): Promise<boolean> {
  if (!(await mayLeaveWork(store, ask, { title: '切换团队？', leave: '切换' }))) return false
  const [organizationId, teamId] = choice.split(SEPARATOR)
  await store.saveBeforeAccountChange()
  const answer = await platformApi.setDuskmereScope({
    activeOrganizationId: organizationId || null,
    activeTeamId: teamId || null,
  })
  if (!answer.success) throw new Error(answer.error)
  setSharedCloudSession(answer.result)
  await Promise.all([refreshCloudSyncOverview(), loadWorkspaceCloudProjectPreviews({ force: true, silent: true })])
  // What the team's works could not send under the old one would otherwise wait for the next edit.
  void platformApi.scheduleWorkspaceCloudSync({ reason: 'startup-pending', immediate: true })
  if (store.persistenceError) await store.persistWorkspace()
  return true
}
