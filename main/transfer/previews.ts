import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { unitWordsOf } from '@shared/text/unit-words'
import { BLANK_FILE_MESSAGE } from '@shared/transfer/imported-text'
import { isUnnamedOutlineVolume, readOutline } from '@shared/transfer/outline-units'
import { buildChapterTextImportPayload, buildOutlineTextImportPayload } from '@shared/transfer/payloads'
import type { TextUnit } from '@shared/transfer/sections'
import type { TextImportRequest } from '@shared/transfer/types'
import { readManuscript } from '@shared/transfer/units'
import { readReferenceNovelTextFromFile } from './reading/read-text'

type Request = Required<TextImportRequest>

const PREVIEW_TITLE_COUNT = 12

async function readSource(filePath: string, { projectKind }: Request, isOutline = false) {
  const source = await readReferenceNovelTextFromFile(filePath, projectKind, isOutline)
  const { text, extraction, commentCount = 0, hasHiddenText = false, hasDeletedText = false } = source
  const { size: fileSize } = await stat(filePath)
  const failedDocuments = extraction?.failedDocuments ?? []
  const fileName = basename(filePath)
  const leftOut = { failedDocuments, commentCount, hasHiddenText, hasDeletedText }
  return { text, file: { filePath, fileName, fileSize, ...leftOut } }
}

function describeUnits(units: readonly TextUnit[], unitLabel: string) {
  return {
    unitLabel,
    unitCount: units.length,
    totalCharacters: units.reduce((sum, { content }) => sum + getChapterCharacterCount(content), 0),
    previewTitles: units.slice(0, PREVIEW_TITLE_COUNT).map(({ title }) => title),
  }
}

export async function previewChapterText(filePath: string, request: Request) {
  const { text, file } = await readSource(filePath, request)
  const read = (source: string) => readManuscript(source, request.projectKind, file.fileName)
  const whole = read(text)
  // The episodes of a script may be the numbered rows of a DOCX's table.
  const inRows = whole.units[0]?.isHeadless && read((await readSource(filePath, request, true)).text)
  const { units, bareHeadings = [] } = inRows && !inRows.units[0]?.isHeadless ? inRows : whole
  if (units.length === 0) throw new Error(BLANK_FILE_MESSAGE)
  const payload = buildChapterTextImportPayload(request, file.fileName, units)
  const volumeTitles = payload.outlineVolumes.map(({ title }) => title)
  return {
    ...file,
    ...describeUnits(units, unitWordsOf(request.projectKind).unit),
    volumeTitles,
    bareHeadings: bareHeadings.slice(0, 2),
    isHeadless: units[0]?.isHeadless,
    payload,
  }
}

export async function previewOutlineText(filePath: string, request: Request) {
  const { text, file } = await readSource(filePath, request, true)
  const outline = readOutline(text, request.projectKind)
  if (outline.volumes.length === 0)
    throw new Error('导入的文件没有可用大纲，请确认文件里包含“第1集 / Episode 1 / 第1章”等标题。')
  const payload = buildOutlineTextImportPayload(request, file.fileName, outline)
  const titles = payload.outlineVolumes.map(({ title }) => title)
  const isPlanned = outline.units.length > 0
  const planned = outline.volumes.map(({ title, introduction }) => ({ title, content: introduction }))
  const words = unitWordsOf(request.projectKind)
  return {
    ...file,
    ...(isPlanned
      ? describeUnits(outline.units, request.projectKind === 'short-drama' ? '集纲' : '大纲节点')
      : describeUnits(planned, words.volume)),
    volumeTitles: isPlanned ? titles.filter((title) => !isUnnamedOutlineVolume(title, request.projectKind)) : [],
    bareHeadings: [],
    payload,
  }
}
