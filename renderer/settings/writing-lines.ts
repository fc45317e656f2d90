import { supportedLines } from '@shared/cloud/supported-lines'
import type { CloudModelCatalog } from '@shared/cloud/types'
import type { AiProfile } from '@shared/settings/types'

/** The choice that leaves the line to the cloud. No model key looks like it. */
export const FOLLOW_CLOUD_DEFAULT = '(cloud-default)'

export function chosenLineOf({ model, modelSelectionMode }: AiProfile): string {
  return modelSelectionMode === 'cloud-default' ? FOLLOW_CLOUD_DEFAULT : model
}

export function followCloudLabel(catalog: CloudModelCatalog | null): string {
  const preferred = supportedLines(catalog?.models ?? []).find(({ value }) => value === catalog?.preferredModel)
  return preferred ? `跟随云端默认：${preferred.label}` : '跟随云端默认'
}

/** A line that the profile names but the catalogue does not is shown as it stands, and cannot be chosen again. */
export function lineChoices(profile: AiProfile, catalog: CloudModelCatalog | null) {
  const lines = supportedLines(catalog?.models ?? []).map(({ value, label }) => ({ value, label }))
  const choices = [{ value: FOLLOW_CLOUD_DEFAULT, label: followCloudLabel(catalog) }, ...lines]
  const chosen = chosenLineOf(profile)
  if (choices.some(({ value }) => value === chosen)) return choices
  return [...choices, { value: chosen, label: catalog ? `${chosen}（已下架）` : chosen, disabled: true }]
}

export function applyLineToProfile(profile: AiProfile, choice: string, catalog: CloudModelCatalog | null): void {
  const followsCloud = choice === FOLLOW_CLOUD_DEFAULT
  profile.model = followsCloud ? catalog?.preferredModel || profile.model : choice
  profile.modelSelectionMode = followsCloud ? 'cloud-default' : 'manual'
}
