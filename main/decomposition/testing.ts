import type { JobInput } from '@shared/decomposition/types'
import { onTestFinished } from 'vitest'
import type { AgentCore } from './agent/protocol'
import { createDecompositionCore } from './core/core'
import { createDecompositionStore } from './store/job-store'
import { openJobDatabase } from './store/schema'
import { createAssetWriter } from './writer/asset-writer'

export const TEST_MODEL = { modelId: 'm', displayName: 'm', contextWindow: 128_000 }

/** Over one chapter, unless others are given. */
export function aJobInput(input: Partial<JobInput> = {}): JobInput {
  const chapters = input.chapters ?? [{ id: 'c1', title: '', order: 1, text: '正文' }]
  return {
    projectId: 'p1',
    projectTitle: '书',
    chapters,
    range: { start: 1, end: chapters.length },
    extractionMode: 'full',
    models: { reading: TEST_MODEL, integration: TEST_MODEL },
    ...input,
  }
}

/** A job in memory. `call` reaches its core as an agent does. */
export function startTestJob(input: Partial<JobInput> = {}) {
  const db = openJobDatabase(':memory:')
  onTestFinished(() => void db.close())
  const core = createDecompositionCore(createDecompositionStore(db), {
    ...createAssetWriter(''),
    requireProject() {},
    findDeleted: () => [],
  })
  const job = core.create(aJobInput(input))
  const call: AgentCore = async (method, ...args) => Reflect.apply(core[method], core, args)
  return { core, job, call }
}
