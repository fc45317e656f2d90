import { asRecord, clampedNumber, recordList, trimmedText } from '@shared/values'
import { MAX_AI_RUNS_PER_PROJECT, normalizeAiRun } from './ai-runs'
import type { AiRunRecord, AiRunToolCall } from './types'

const MAX_LOGGED_KEYWORDS = 8

function readToolCalls(value: unknown): AiRunToolCall[] {
  return recordList(value).map((call) => ({
    tool: trimmedText(call.tool),
    args: asRecord(call.args),
    durationMs: clampedNumber(call.durationMs, 0, Number.MAX_SAFE_INTEGER, 0),
    status: call.status === 'error' ? 'error' : 'ok',
    error: trimmedText(call.error) || undefined,
  }))
}

function loggedRun(run: AiRunRecord, projectId: string): AiRunRecord {
  const { usage, usedKnowledge, usedSkills } = normalizeAiRun(run)
  return {
    ...run,
    projectId,
    usage,
    usedSkills,
    usedKnowledge: usedKnowledge.map(({ documentId, title, sourceType, sourceLabel, snippet, keywords }) => ({
      documentId,
      title,
      sourceType,
      sourceLabel,
      snippet,
      keywords: keywords.slice(0, MAX_LOGGED_KEYWORDS),
    })),
    toolCalls: Array.isArray(run.toolCalls) ? readToolCalls(run.toolCalls) : undefined,
  }
}

/** A project's run log with one more report. A later report of the same run takes the earlier one's place. */
export function withAiRun(log: readonly AiRunRecord[], run: AiRunRecord, projectId: string): AiRunRecord[] {
  const logged = loggedRun(run, projectId)
  const index = log.findIndex(({ id }) => id === run.id)
  return (index < 0 ? [...log, logged] : log.with(index, logged)).slice(-MAX_AI_RUNS_PER_PROJECT)
}

/** Of a workspace, what its runs tell. */
export interface LoggedBook {
  aiRuns: readonly AiRunRecord[]
  chapters: readonly { id: string; title: string }[]
}

/** The runs of all projects, the newest first. */
export function collectAiRuns(workspaces: Record<string, Pick<LoggedBook, 'aiRuns'>>): AiRunRecord[] {
  return Object.entries(workspaces)
    .flatMap(([projectId, { aiRuns }]) => aiRuns.map((run) => ({ ...run, projectId: run.projectId || projectId })))
    .sort((a, b) => b.startedAt.localeCompare(a.startedAt))
}
