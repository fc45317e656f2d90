import { rememberingDeletions } from '@shared/extraction/deletions'
import { rememberingFormerName } from '@shared/opening/known-material'
import {
  NEW_MEMBERSHIP_NOTES,
  NEW_MOTTO,
  NEW_ORGANIZATION_DESCRIPTION,
  NEW_ORGANIZATION_TYPE,
} from '@shared/stand-ins/texts'
import { toIsoTimestamp, uniqueId } from '@shared/values'
import type { OrganizationMembership, OrganizationRecord, ProjectWorkspace } from '@shared/workspace/types'
import type { StoreCore } from '../core'
import { removeById, renumbered, updateById } from '../core/lists'
import { creationTimes, type FieldsOf, optionalText, type UpdateOptions } from './fields'

type OrganizationFields = FieldsOf<OrganizationRecord>
type MembershipFields = FieldsOf<OrganizationMembership>

/** Stands for none. */
export const NEW_ORGANIZATION_COLOR = 'linear-gradient(135deg, #eff6ff 0%, #dbeafe 100%)'

export function createOrganizations({ state, workspaces, persistence, changeProject }: StoreCore) {
  const { selectedProjectId } = state

  function change(projectId: string, update: (organizations: OrganizationRecord[]) => OrganizationRecord[]): void {
    changeProject(projectId, (held) => ({ ...held, organizations: renumbered(update(held.organizations)) }))
  }

  function createOrganization(fields: OrganizationFields = {}, projectId = selectedProjectId.value): string {
    const id = uniqueId('org')
    change(projectId, (organizations) => [
      {
        id,
        name: fields.name?.trim() || `新组织 ${organizations.length + 1}`,
        type: fields.type?.trim() || NEW_ORGANIZATION_TYPE,
        description: fields.description?.trim() || NEW_ORGANIZATION_DESCRIPTION,
        motto: fields.motto?.trim() || NEW_MOTTO,
        color: fields.color || NEW_ORGANIZATION_COLOR,
        sortOrder: 0,
        ...creationTimes(fields),
      },
      ...organizations,
    ])
    return id
  }

  function updateOrganization(id: string, fields: OrganizationFields, options: UpdateOptions = {}): void {
    const { projectId = selectedProjectId.value, fromForm } = options
    const update = (organization: OrganizationRecord) =>
      rememberingFormerName('organizations', organization, {
        ...organization,
        name: fields.name?.trim() || organization.name,
        type: optionalText(fields.type, organization.type, fromForm),
        description: fields.description?.trim() || organization.description,
        motto: optionalText(fields.motto, organization.motto, fromForm),
        color: fields.color || organization.color,
        updatedAt: toIsoTimestamp(fields.updatedAt),
      })
    change(projectId, (organizations) => updateById(organizations, id, update))
  }

  function deleteOrganization(id: string, projectId = selectedProjectId.value): void {
    persistence.queueExplicitCloudDelete(projectId, 'organization', id)
    for (const membership of workspaces.getProjectWorkspace(projectId).organizationMemberships) {
      if (membership.organizationId === id)
        persistence.queueExplicitCloudDelete(projectId, 'organization_membership', membership.id)
    }
    changeProject(projectId, (held) =>
      rememberingDeletions(held, {
        ...held,
        organizations: renumbered(removeById(held.organizations, id)),
        organizationMemberships: held.organizationMemberships.filter(({ organizationId }) => organizationId !== id),
      }),
    )
  }

  return { createOrganization, updateOrganization, deleteOrganization }
}

export function createMemberships({ state, persistence, changeProject }: StoreCore) {
  const { selectedProjectId } = state

  function change(projectId: string, update: (workspace: ProjectWorkspace) => OrganizationMembership[]): void {
    changeProject(projectId, (held) => ({ ...held, organizationMemberships: update(held) }))
  }

  function createOrganizationMembership(fields: MembershipFields = {}, projectId = selectedProjectId.value): void {
    change(projectId, ({ characters, organizations, organizationMemberships }) => [
      {
        id: uniqueId('membership'),
        characterId: fields.characterId || (characters[0]?.id ?? ''),
        organizationId: fields.organizationId || (organizations[0]?.id ?? ''),
        role: fields.role?.trim() || '普通成员',
        notes: fields.notes?.trim() || NEW_MEMBERSHIP_NOTES,
        ...creationTimes(fields),
      },
      ...organizationMemberships,
    ])
  }

  function updateOrganizationMembership(id: string, fields: MembershipFields, options: UpdateOptions = {}): void {
    const { projectId = selectedProjectId.value, fromForm } = options
    const update = (membership: OrganizationMembership) => ({
      ...membership,
      characterId: fields.characterId || membership.characterId,
      organizationId: fields.organizationId || membership.organizationId,
      role: fields.role?.trim() || membership.role,
      notes: optionalText(fields.notes, membership.notes, fromForm),
      updatedAt: toIsoTimestamp(fields.updatedAt),
    })
    change(projectId, (held) => updateById(held.organizationMemberships, id, update))
  }

  function deleteOrganizationMembership(id: string, projectId = selectedProjectId.value): void {
    persistence.queueExplicitCloudDelete(projectId, 'organization_membership', id)
    change(projectId, (held) => removeById(held.organizationMemberships, id))
  }

  return { createOrganizationMembership, updateOrganizationMembership, deleteOrganizationMembership }
}
