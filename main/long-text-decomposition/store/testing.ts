// A real job database in a folder of the running test, and the steps that most tests take with it.
import { join } from 'node:path'
import type { LongTextClaim } from '@shared/long-text-decomposition/records'
import { TANSY_ASSET_WORKFLOW } from '@shared/long-text-decomposition/vocabulary'
import { nowIso } from '@shared/values'
import { onTestFinished } from 'vitest'
import { temporaryDirectory } from '../../support/testing'
import { openLongTextStore } from '.'
import type { LongTextFence, LongTextJobDefinition } from './api'

export const scope = { userId: 'u1', teamId: 't1', sessionGeneration: 'first' }
export const nextLogin = { ...scope, sessionGeneration: 'second' }

export function modelsWith(promptVersion: string, limits = { contextWindow: 128_000, maxOutputTokens: 32_000 }) {
  const names = { catalogId: 'm', model: 'm', route: 'm', schemaVersion: '1', promptVersion }
  const model = { ...names, ...limits, protocol: 'chat-completions', reasoningEffort: 'high' } as const
  return { reading: model, integration: model }
}

export function sourceOf(...texts: string[]) {
  return { revision: 'v1', chapters: texts.map((text, at) => ({ id: `c${at + 1}`, title: `第${at + 1}章`, text })) }
}

export const PLAIN_JOB: LongTextJobDefinition = {
  projectId: 'p1',
  scope,
  goals: ['full-book'],
  source: sourceOf('林晚推开门。', '船夫撑篙而来。'),
  models: modelsWith('longtext-3'),
  chunking: { maxCharacters: 6500, overlapCharacters: 240 },
}

/** Two reading blocks, of two chapters and of one. */
export const ASSET_JOB: LongTextJobDefinition = {
  ...PLAIN_JOB,
  goals: ['characters'],
  source: sourceOf('林晚，人称阿晚。', '船夫撑篙而来。', '阿晚上了船。'),
  models: modelsWith('asset-simple-1'),
  configuration: { workflowVersion: TANSY_ASSET_WORKFLOW },
}

export function fenceOf(claim: LongTextClaim | null): LongTextFence {
  if (!claim) throw new Error('nothing was claimed')
  const { job, unit, attempt } = claim
  return { projectId: job.projectId, jobId: job.id, unitId: unit.id, attemptId: attempt.id, generation: job.generation }
}

export function openTestStore() {
  const dbPath = join(temporaryDirectory(), 'jobs.sqlite')
  const store = openLongTextStore(dbPath)
  onTestFinished(store.close)

  function start(definition = PLAIN_JOB) {
    const access = { projectId: definition.projectId, jobId: store.createJob(definition).id }
    const scoped = { ...access, scope: definition.scope }
    store.resume(scoped)
    const units = () => store.listUnits({ ...access, limit: 200 }).items
    return {
      access,
      scoped,
      units,
      statuses: () => units().map(({ status }) => status),
      claim: () => store.claim(scoped),
    }
  }

  return {
    dbPath,
    store,
    start,
    send: (fence: LongTextFence) => store.setAttemptState({ ...fence, state: 'running', requestSentAt: nowIso() }),
    save(fence: LongTextFence, data: unknown = {}) {
      store.stageResult({ ...fence, data })
      return store.commitResult(fence)
    },
  }
}
