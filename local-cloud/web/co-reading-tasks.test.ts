import { openDatabase } from '@main/support/sqlite'
import { CO_READING_PROTOCOL } from '@shared/co-reading/protocol'
import type { CoReadingTask } from '@shared/co-reading/types'
import { expect, it } from 'vitest'
import type { Account } from '../state'
import { createCoReadingTasks, newCoReading } from './co-reading-tasks'

it('finds the tasks that a hard stop has cut short as failed, and leaves the others', () => {
  const backend = { db: openDatabase(':memory:'), projectEnds: [] }
  const account = { id: 'a1' } as Account
  const task = { protocol: CO_READING_PROTOCOL, mode: 'full', kinds: ['props'] } as CoReadingTask
  const tasks = createCoReadingTasks(backend)
  for (const status of ['running', 'review'] as const)
    tasks.save(account, 'p1', newCoReading({ task: { ...task, id: status, status }, chapters: [] }))

  const { find } = createCoReadingTasks(backend)
  expect(find(account, 'p1', 'running')?.task).toMatchObject({ status: 'failed', retryable: true })
  expect(find(account, 'p1', 'review')?.task.status).toBe('review')
})
