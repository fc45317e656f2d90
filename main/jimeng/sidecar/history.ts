// What the service answers about the record of a video.
import { asRecord, asText, finiteNumber, isRecord, recordList, scalarText, type UnknownRecord } from '@shared/values'
import { jimengSettings } from './settings'

export interface VideoHistoryInspection {
  state: 'missing' | 'processing' | 'failed' | 'completed'
  status: number
  failCode: string
  itemList: UnknownRecord[]
  /** Of a completed record that has a usable one. */
  url?: string
}

export const WAITING_STATUS = 20
export const FAILED_STATUS = 30

const AUDIO_FILE_EXTENSION = /(?:^|\.)(?:mp3|wav|m4a|aac|ogg|flac|opus)$/i

export const isProcessing = (status: number) =>
  status === WAITING_STATUS || jimengSettings().processingStates.includes(status)

const idOf = ({ history_record_id, history_id, id }: UnknownRecord) => String(history_record_id ?? history_id ?? id)

function recordIn(root: UnknownRecord, historyId: string): UnknownRecord | undefined {
  const records = [...recordList(root.history_list), ...recordList(root.history_records)]
  // Another generation's record must not pass for this one.
  const found = records.find((record) => idOf(record) === historyId) ?? (records.length === 1 ? records[0] : undefined)
  const named = root[historyId]
  return found ?? (isRecord(named) ? named : undefined)
}

function resolveVideoHistoryRecord(result: unknown, historyId: string): UnknownRecord | undefined {
  const { data, result: inner } = asRecord(result)
  return [result, data, inner]
    .filter(isRecord)
    .map((root) => recordIn(root, historyId))
    .find(Boolean)
}

/** The service also offers the sound alone, which must not be taken for the video. */
export function isVideoResultUrl(candidate: unknown): candidate is string {
  const address = asText(candidate).trim()
  if (!URL.canParse(address)) return false
  const { protocol, pathname, searchParams } = new URL(address)
  const namesSound = [...searchParams].some(([key, rawValue]) => {
    const value = rawValue.trim().toLowerCase()
    return /^audio[/_]/.test(value) || (/mime|format|type|name/i.test(key) && AUDIO_FILE_EXTENSION.test(value))
  })
  return /^https?:$/.test(protocol) && !AUDIO_FILE_EXTENSION.test(pathname) && !namesSound
}

function extractVideoUrl(itemList: readonly UnknownRecord[]): string | undefined {
  const candidates = itemList.flatMap((item) => {
    const { transcoded_video, play_url, download_url, url } = asRecord(item.video)
    return [asRecord(asRecord(transcoded_video).origin).video_url, play_url, download_url, url]
  })
  return candidates.find(isVideoResultUrl)
}

export function inspectVideoHistoryResponse(result: unknown, historyId: string): VideoHistoryInspection {
  const record = asRecord(resolveVideoHistoryRecord(result, historyId))
  const itemList = recordList(Array.isArray(record.item_list) ? record.item_list : record.items)
  const status = finiteNumber(record.status)
  const known = { status: status ?? 0, failCode: scalarText(record.fail_code), itemList }
  if (status === undefined) return { ...known, state: 'missing' }
  if (isProcessing(status)) return { ...known, state: 'processing' }
  if (status === FAILED_STATUS) return { ...known, state: 'failed' }
  return { ...known, state: 'completed', url: extractVideoUrl(itemList) }
}
