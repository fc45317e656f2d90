import { rememberingDeletions } from '@shared/extraction/deletions'
import { newPropItem, type PropItemFields, updatedPropItem } from '@shared/props/editing'
import { trimmedText, uniqueId } from '@shared/values'
import type { StoreCore } from '../core'
import { removeById, updateById } from '../core/lists'
import type { ImageUnread } from '../images/unread'
import { type AssetWriteOptions, writeAssets } from './writing'

export function createPropItems(core: StoreCore, unread: ImageUnread) {
  const { selectedProjectId } = core.state
  const propsOf = (projectId: string) => core.workspaces.getProjectWorkspace(projectId).propItems

  /** Answers the id of the new prop, or of the one that has the given id already. */
  function createPropItem(fields: PropItemFields = {}, projectId = selectedProjectId.value): string {
    const id = trimmedText(fields.id) || uniqueId('prop')
    const props = propsOf(projectId)
    if (props.some((prop) => prop.id === id)) return id
    const prop = newPropItem(fields, id, props.length)
    core.changeProject(projectId, (held) => ({ ...held, propItems: [...props, prop] }))
    return id
  }

  function updatePropItemInProject(
    projectId: string,
    id: string,
    fields: PropItemFields,
    options?: AssetWriteOptions,
  ): void {
    const propItems = updateById(propsOf(projectId), id, (prop) => updatedPropItem(prop, fields))
    writeAssets(core, projectId, (held) => ({ ...held, propItems }), options)
  }

  function deletePropItem(id: string): void {
    const projectId = selectedProjectId.value
    core.persistence.queueExplicitCloudDelete(projectId, 'prop_item', id)
    unread.clearWorkspaceImageUnread(projectId, 'prop_item', id)
    core.changeProject(projectId, (held) =>
      rememberingDeletions(held, { ...held, propItems: removeById(held.propItems, id) }),
    )
  }

  return {
    createPropItem,
    updatePropItem: (id: string, fields: PropItemFields, options?: AssetWriteOptions) =>
      updatePropItemInProject(selectedProjectId.value, id, fields, options),
    updatePropItemInProject,
    deletePropItem,
    getPropImagesInProject: (projectId: string, id: string): string[] =>
      propsOf(projectId).find((prop) => prop.id === id)?.propImages ?? [],
  }
}
