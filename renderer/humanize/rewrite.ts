// What the rewrite of a selection and the batch have in common.
import { whileAwaited } from '@renderer/ai/awaited'
import type { TrackedRun } from '@renderer/ai/tracked'
import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { NEVER_CONNECTED } from '@shared/ai/line-faults'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { DEFAULT_HUMANIZE_LEVEL } from '@shared/humanize/request'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import type { ProjectKind } from '@shared/projects/types'
import { isSameText } from '@shared/text/digest'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { isRichTextDocument } from '@shared/text/plain-text'
import { cutText } from '@shared/values'

/** An expected failure, which the view shows as a warning. Without a reason there is nothing to tell. */
export type Outcome = { ok: true; reason?: undefined } | { ok: false; reason?: string }

export const refused = (reason: string): Outcome => ({ ok: false, reason })

function formatCloudFailure(failure: { error?: string; code?: string; status?: number }, fallback: string): string {
  const details = [failure.status && `HTTP ${failure.status}`, failure.code].filter(Boolean).join(' · ')
  return (failure.error?.trim() || fallback) + (details && `（${details}）`)
}

interface RewriteContext {
  projectId: string
  projectKind?: ProjectKind
  chapterId: string
}

/** Whoever stops the run ends the request, too. */
export async function rewriteInCloud(
  text: string,
  context: RewriteContext,
  fallback: string,
  run?: TrackedRun,
): Promise<string> {
  const { projectId } = context
  const clientTaskId = run?.clientTaskId
  run?.signal.addEventListener('abort', () => platformApi.cancelAiTask(run.clientTaskId).catch(() => undefined))
  const type = context.projectKind === 'short-drama' ? 'script' : 'novel'
  const answer = await whileAwaited(
    { task: 'chapter-humanize', context },
    platformApi.humanizeTextCloud({ text, type, level: DEFAULT_HUMANIZE_LEVEL, projectId, clientTaskId }),
  )
  if (!answer.success) {
    const { status: statusCode, error = '' } = answer
    const [code] = NEVER_CONNECTED.exec(error) ?? []
    throw Object.assign(new Error(formatCloudFailure(answer, fallback)), { statusCode, code })
  }
  if (!answer.result.text.trim()) throw new Error(fallback)
  return answer.result.text.trim()
}

/**
 * What it replaces stays in the history, except for the version that the author has just corrected. Answers what kept it from
 * being stored, if anything did: then nothing is replaced.
 */
export async function storeHumanizedText(store: AppStore, address: ChapterAddress, text: string, corrected = '') {
  const { projectId, chapterId } = address
  async function put(humanizedContent: string) {
    store.updateChapter(chapterId, { humanizedContent }, { projectId })
    await store.flushChapterMutations()
    return store.persistenceError
  }
  const replaced = await store.readHumanizedText(chapterId, projectId)
  const kept = await store.readHumanizedVersion(chapterId, projectId)
  // A plain line such as <System> would be read back as markup.
  const error = await put(isRichTextDocument(text) ? serializePlainTextToHtml(text) : text)
  if (error) await put(replaced)
  else if (kept && !isSameText(replaced, corrected)) store.keepVersion(kept, projectId)
  return error
}

const PREVIEW_LENGTH = 240

/** For a de-AI text that may find no place in its chapter, or has lost it: it was paid for, and can still be read. */
export function logHumanizedText(store: AppStore, projectId: string, chapterId: string, text: string): void {
  const now = new Date().toISOString()
  const run = {
    task: 'chapter-humanize',
    model: '雾刃',
    chapterId,
    startedAt: now,
    finishedAt: now,
    responsePreview: cutText(text, PREVIEW_LENGTH, '…'),
    output: { text },
  }
  store.appendAiRun(projectId, normalizeAiRun(run))
}
