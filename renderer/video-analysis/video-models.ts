import type { CloudModelEntry } from '@shared/cloud/types'
import { CLOUD_VIDEO_MODEL } from '@shared/settings/cloud-lines'
import { uniqueBy } from '@shared/values'

type VideoModelOption = Pick<CloudModelEntry, 'value' | 'label'>

/** Offered whatever the account lists. */
const QWEN_VIDEO_MODEL_OPTIONS: readonly VideoModelOption[] = [{ value: CLOUD_VIDEO_MODEL, label: 'Qwen3.6 Plus' }]

const presetOf = (id: string) => QWEN_VIDEO_MODEL_OPTIONS.find(({ value }) => value === id)

/** A preset is known by its bare name on every line; other models keep the key by which the cloud knows them. */
export function normalizeVideoModelId(id: string): string {
  const key = id.trim()
  const bareName = key.split('::').at(-1)?.toLowerCase() ?? ''
  return presetOf(bareName)?.value ?? key
}

export function normalizeVideoModels(models: readonly VideoModelOption[] = []): VideoModelOption[] {
  const listed = models.map(({ value, label }) => {
    const id = normalizeVideoModelId(value)
    return presetOf(id) ?? { value: id, label }
  })
  return uniqueBy([...QWEN_VIDEO_MODEL_OPTIONS, ...listed], ({ value }) => value)
}
