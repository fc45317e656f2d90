import type { HostChannels } from '@main/channels/types'
import { withOnePayer } from '@main/cloud/payer'
import type { WorkspaceStore } from '@main/workspace/store'
import type { CharacterAssetValidationProgress } from '@shared/channels/characters'
import { asRecord, trimmedList, trimmedText } from '@shared/values'
import { type ComplianceWorkspace, createCharacterAssetComplianceService } from './compliance'
import { createSeedanceAssets, type SeedanceAssetServices } from './seedance-assets'

interface CharacterCheckOptions extends Pick<SeedanceAssetServices, 'cloudFetch' | 'readSignedUrl'> {
  channels: HostChannels
  workspace: ComplianceWorkspace & Pick<WorkspaceStore, 'assets'>
}

export function startCharacterChecks({ channels, workspace, ...cloud }: CharacterCheckOptions) {
  const quitting = new AbortController()
  const { signal } = quitting
  const checkImage = createSeedanceAssets({ ...cloud, assets: workspace.assets }, signal)
  const service = createCharacterAssetComplianceService({ workspace, checkImage, signal })

  channels.handle('validateCharacterAssets', async (request) => {
    const fields = asRecord(request)
    const projectId = trimmedText(fields.projectId)
    const characterId = trimmedText(fields.characterId)
    if (!projectId || !characterId) return { success: false, error: '缺少项目 ID 或角色 ID' }
    const check = { projectId, characterId, imagePaths: trimmedList(fields.imagePaths), force: fields.force === true }
    return { success: true, compliance: await withOnePayer(() => service.validate(check)) }
  })

  channels.handle('validateAllCharacterAssets', async (request, { windowId }) => {
    const fields = asRecord(request)
    const projectId = trimmedText(fields.projectId)
    if (!projectId) return { success: false, error: '缺少项目 ID' }
    const report = (progress: CharacterAssetValidationProgress) =>
      channels.send(windowId, 'onCharacterAssetValidationProgress', progress)
    const outcome = await withOnePayer(() => service.validateAll(projectId, fields.force !== false, report))
    return { success: true, ...outcome }
  })

  return { stop: () => quitting.abort() }
}
