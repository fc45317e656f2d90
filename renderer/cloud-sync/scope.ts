// What the signed-in account may do with a project's cloud copy.
import { findSyncOverview } from '@renderer/store/cloud-projects'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { isOfLeftTeam, type WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'
import { findValidTeamMembership, isTeamMembership } from '@shared/cloud/scope'

export const hasCloudTeamMembership = () => sharedCloudSession.value?.memberships.some(isTeamMembership) ?? false

export const hasActiveTeam = () => Boolean(sharedCloudSession.value?.activeTeamId)

/** A team's copy is written from here only while that team is the active one. */
export const isCloudOverviewWritable = (entry: WorkspaceCloudSyncProject) =>
  entry.ownerType !== 'team' || sharedCloudSession.value?.activeTeamId === entry.ownerId

/** Its text waits to be published, and teammates get its characters, scenes and props with their style only. */
export function isTeamsWork(projectId: string): boolean {
  const entry = findSyncOverview(projectId)
  return entry?.formalChapterSyncMode === 'explicit-team-version' && !isOfLeftTeam(entry, sharedCloudSession.value)
}

/** The team's cloud does not take the style. */
export const keepsTeamsStyle = (projectId: string): boolean =>
  isTeamsWork(projectId) && findSyncOverview(projectId)?.keepsStyle === true

/** Whether the local side of the project's differences can be kept. */
export function canResolveCloudConflictsLocally(projectId: string): boolean {
  const entry = findSyncOverview(projectId)
  return !entry || isCloudOverviewWritable(entry)
}

export function activeTeamName(): string {
  const session = sharedCloudSession.value
  const team =
    session && findValidTeamMembership(session.memberships, session.activeOrganizationId, session.activeTeamId)
  return team?.teamName || team?.organizationName || '当前团队'
}
