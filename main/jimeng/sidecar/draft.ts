// What the drafts of all generations have in common.
import { randomUUID } from 'node:crypto'
import { asRecord, scalarText } from '@shared/values'

/** What nearly every object of a draft begins with. */
export const part = () => ({ type: '', id: randomUUID() })

/** An uploaded picture. Its size is what the service's own page sends, not that of the file. */
export const uploadedImage = (uri: string, side: number) => ({
  type: 'image',
  id: randomUUID(),
  source_from: 'upload',
  platform_type: 1,
  name: '',
  image_uri: uri,
  width: side,
  height: side,
  format: '',
  uri,
})

/** Videos alone give the time as a number. */
export const metadata = (createdAtMs: string | number) => ({
  ...part(),
  created_platform: 3,
  created_platform_version: '',
  created_time_in_ms: createdAtMs,
  created_did: '',
})

interface DraftVersions {
  min_version: string
  min_features?: string[]
  version: string
}

export function draftContent({ min_version, min_features, version }: DraftVersions, component: { id: string }): string {
  return JSON.stringify({
    type: 'draft',
    id: randomUUID(),
    min_version,
    min_features,
    is_from_tsn: true,
    version,
    main_component_id: component.id,
    component_list: [component],
  })
}

/** The record that the service has opened for a submission; empty when it names none. */
export const historyIdOf = (answer: unknown) => scalarText(asRecord(asRecord(answer).aigc_data).history_record_id)
