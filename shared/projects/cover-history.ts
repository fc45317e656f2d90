import { asText, idText, nowIso, recordList, scalarTextList, trimmedText, uniqueId } from '@shared/values'
import type { CoverWorkbenchHistoryItem } from './types'

/** The cover workbench's own history: exactly the known fields, in the stored order. */
export function normalizeCoverWorkbenchHistory(value: unknown): CoverWorkbenchHistoryItem[] {
  return recordList(value)
    .map((item) => ({
      id: idText(item.id),
      createdAt: asText(item.createdAt),
      cover: asText(item.cover),
      promptTitle: asText(item.promptTitle),
      prompt: asText(item.prompt),
      summary: asText(item.summary),
      keywords: scalarTextList(item.keywords),
      genre: asText(item.genre),
      targetPlatform: asText(item.targetPlatform),
      authorName: asText(item.authorName),
      extraNotes: asText(item.extraNotes),
    }))
    .filter((item) => item.id)
}

/** A project's covers, newest first. */
export function normalizeCoverHistory(value: unknown): CoverWorkbenchHistoryItem[] {
  return recordList(value)
    .map((item) => ({
      ...item,
      id: trimmedText(item.id) || uniqueId('cover-history'),
      createdAt: asText(item.createdAt) || nowIso(),
      cover: trimmedText(item.cover),
      promptTitle: trimmedText(item.promptTitle) || '未命名提示词',
      prompt: trimmedText(item.prompt),
      summary: trimmedText(item.summary),
      keywords: scalarTextList(item.keywords, 20),
      genre: trimmedText(item.genre),
      targetPlatform: trimmedText(item.targetPlatform),
      authorName: trimmedText(item.authorName),
      extraNotes: trimmedText(item.extraNotes),
    }))
    .filter((item) => item.cover && item.prompt)
    .sort((a, b) => b.createdAt.localeCompare(a.createdAt))
}
