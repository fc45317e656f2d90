// A Base as the bridge reads it. A row of the wrong shape has empty fields.
import { sha256Of } from '@main/support/file-digests'
import { ASSET_KIND_LIST } from '@shared/assets/kinds'
import { FEISHU_TAG_PREFIX } from '@shared/characters/read-tags'
import type { AssetEntityType } from '@shared/images/types'
import { isNamedUnit } from '@shared/text/unit-names'
import { readUnitTitle } from '@shared/text/unit-titles'
import { asList, asRecord, recordList, scalarText, textFields, trimmedText, uniqueTrimmedList } from '@shared/values'

export interface FeishuAttachment {
  name: string
  mimeType: string
  url: string
  fileToken: string
  authorizationUrl: string
}

export interface FeishuAssetRow {
  displayName: string
  /** The local record that it was published from, if any. */
  sourceId: string
  isVariant: boolean
  key: string
  parentKey: string
  /** Of the table's type and the row's key: the same in every import. */
  marker: string
  originalDescription: string
  notes: string
  firstEpisode: string
  episodes: string[]
  images: FeishuAttachment[]
  voiceAttachments: FeishuAttachment[]
}

export interface FeishuAssetTable {
  libraryType: AssetEntityType
  tableName: string
  rows: FeishuAssetRow[]
}

function readAttachments(value: unknown): FeishuAttachment[] {
  return recordList(value).map((attachment) => ({
    name: trimmedText(attachment.name),
    mimeType: trimmedText(attachment.mimeType),
    url: trimmedText(attachment.url),
    fileToken: trimmedText(attachment.fileToken),
    authorizationUrl: trimmedText(attachment.authorizationUrl),
  }))
}

const SEPARATOR = /[、,，;；\r\n]/g

const opensTitle = (text: string) => readUnitTitle(text) !== undefined || isNamedUnit(text)

/** Titles hold commas of their own: 第三章 她说，别回头, and 第1、2、3集. */
function splitTitles(text: string): string[] {
  const marks = [...text.matchAll(SEPARATOR)].map(({ index }) => index)
  const isTitle = readUnitTitle(text) || /^第\d+[、,，]\s*\d/.test(text)
  const ends = isTitle ? marks.filter((at) => opensTitle(text.slice(at + 1))) : marks
  return [...ends, text.length].map((end, at) => text.slice(at && (ends[at - 1] ?? 0) + 1, end))
}

function splitEpisodes(value: unknown): string[] {
  const texts = (Array.isArray(value) ? value : [value]).map((text) => scalarText(text))
  return uniqueTrimmedList(texts.flatMap(splitTitles))
}

function readRow(value: unknown, libraryType: AssetEntityType, position: number): FeishuAssetRow {
  const row = asRecord(value)
  const key = scalarText(row.syncKey) || scalarText(row.recordId)
  const displayName = scalarText(row.displayName)
  return {
    displayName,
    sourceId: scalarText(row.sourceId),
    isVariant: libraryType === 'character' && row.rowRole === 'variant',
    key,
    parentKey: scalarText(row.parentSyncKey),
    marker: `${libraryType}:${key || `#${displayName || position}`}`,
    ...textFields(row, 'originalDescription', 'notes', 'firstEpisode'),
    episodes: splitEpisodes(row.episodes),
    images: readAttachments(row.images),
    voiceAttachments: readAttachments(row.voiceAttachments),
  }
}

/** One table per kind, in the order in which they are worked; a kind that the Base lacks is left out. */
export function readFeishuTables(answer: unknown): FeishuAssetTable[] {
  const tables = recordList(asRecord(answer).tables)
  return ASSET_KIND_LIST.flatMap(({ kind, label }) => {
    const own = tables.filter(({ libraryType }) => libraryType === kind)
    const rows = own.flatMap((table) => asList(table.rows)).map((row, position) => readRow(row, kind, position))
    return own[0] ? { libraryType: kind, tableName: scalarText(own[0].tableName) || label, rows } : []
  })
}

/** Each row has its own, since a tag is the one mark of a record that lasts. */
export const tagForRow = ({ marker }: FeishuAssetRow) => FEISHU_TAG_PREFIX + sha256Of(marker).slice(0, 8)

export interface Tagged {
  tags?: readonly (string | { label: string })[]
}

export const tagLabelsOf = ({ tags = [] }: Tagged) => tags.map((tag) => (typeof tag === 'string' ? tag : tag.label))

export const hasFeishuSourceTag = (record: Tagged) =>
  tagLabelsOf(record).some((tag) => tag.startsWith(FEISHU_TAG_PREFIX))

/** Signed addresses change with every reading; what stands before their query does not. */
export const sourceIdentityOf = ({ fileToken, url }: FeishuAttachment) => fileToken || url.replace(/[?#].*/s, '')
