// Long-text work belongs to one login. It ends before the account changes, and none begins meanwhile.
import { randomUUID } from 'node:crypto'
import type { CloudClient } from '@main/cloud/client'
import { duskmereLoginRequiredError } from '@main/cloud/errors'
import { logError } from '@main/support/log-error'
import { withTimeLimit } from '@shared/async/waits'
import { cloudScopeOf } from '@shared/cloud/scope'
import type { CloudScope } from '@shared/cloud/types'

const WIND_DOWN_MS = 15_000

interface ScopedWork {
  /** Pauses the jobs and ends their process. */
  stop(): Promise<unknown>
  kill(): unknown
}

export type AccountScope = ReturnType<typeof createAccountScope>

export function createAccountScope(cloud: Pick<CloudClient, 'getDuskmerePublicSession'>, work: ScopedWork) {
  const operations = new Set<Promise<unknown>>()
  let sessionGeneration = randomUUID()
  let isChanging = false
  let isClosing = false
  const isOpen = () => !isChanging && !isClosing

  /** Never fails: neither a change of account nor the quit may hang on a damaged job database. */
  async function windDown(): Promise<void> {
    const late = new AbortController()
    const inOrder = Promise.allSettled(operations).then(() => late.signal.aborted || work.stop())
    try {
      await withTimeLimit(inOrder, WIND_DOWN_MS, () => new Error('长文后台未能及时关闭'))
    } catch (error) {
      late.abort()
      logError('[long-text] closing failed:', error)
      await work.kill()
    }
  }

  return {
    isOpen,
    async read(): Promise<CloudScope & { sessionGeneration: string }> {
      const session = await cloud.getDuskmerePublicSession()
      if (!session) throw duskmereLoginRequiredError('unknown')
      return { ...cloudScopeOf(session), sessionGeneration }
    },
    async inCurrentScope<T>(operation: () => Promise<T>): Promise<T> {
      if (!isOpen()) throw new Error('账号作用域正在切换或后台正在退出，请稍后重试')
      const running = operation()
      operations.add(running)
      return running.finally(() => operations.delete(running))
    },
    /** A second change is refused rather than queued: it was meant for the old state. */
    async withScopeTransition<T>(action: () => Promise<T>): Promise<T> {
      if (!isOpen()) throw new Error('账号切换正在进行，请稍后重试')
      isChanging = true
      try {
        await windDown()
        sessionGeneration = randomUUID()
        return await action()
      } finally {
        isChanging = false
      }
    },
    /** Another subject may still cancel the quit, so work is taken again afterwards. */
    async close(): Promise<void> {
      isClosing = true
      await windDown()
      isClosing = false
    },
  }
}
