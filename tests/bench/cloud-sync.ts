import { startLocalCloud } from '@local-cloud/start'
import { APP_STORE } from '../harness/interface'
import { Studio, TEST_ACCOUNT } from '../harness/studio'
import { createLibrary } from './library'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 7
const projectId = 'book-0'

async function sync(studio: Studio): Promise<void> {
  const answer = await studio.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId })
  const error = answer.success ? answer.result.errors[0]?.error : answer.error
  if (error) throw new Error(error)
}

let changes = 0

/** Stored, and still to be sent. */
async function changeCharacter({ page }: Studio): Promise<void> {
  await page.evaluate(`(async (store) => {
    const [character] = store.projectWorkspaces['${projectId}'].characters
    store.updateCharacterInProject('${projectId}', character.id, { description: '第 ${++changes} 版' })
    await store.flushBeforeClose()
  })(${APP_STORE})`)
}

/** One machine has the whole library, the other only the book that both share. */
export async function measureCloudSync(): Promise<Figure[]> {
  const cloud = await startLocalCloud()
  const options = { cloud: { shared: true, url: cloud.url }, account: TEST_ACCOUNT } as const
  const studios: Studio[] = []
  try {
    const large = await Studio.open({ ...options, workspace: createLibrary() })
    studios.push(large)
    const ownerType = 'personal'
    const imported = await large.call('importLocalCloudProject', { projectId, userConfirmed: true, ownerType })
    if (!imported.success) throw new Error(imported.error)
    const small = await Studio.open(options)
    studios.push(small)
    const { cloudProjectId = '' } = imported.result.import
    const opened = await small.call('pullWorkspaceCloudProject', { cloudProjectId, ownerType })
    if (!opened.success) throw new Error(opened.error)

    const against = 'in a library of one'
    const compare = (measure: (studio: Studio, other: Studio) => Promise<number>) =>
      sideBySide(ROUNDS, { measured: () => measure(large, small), reference: () => measure(small, large) })
    const sending = await compare(async (studio) => {
      await sync(studio)
      await changeCharacter(studio)
      return timed(() => sync(studio))
    })
    const pulling = await compare(async (studio, other) => {
      await sync(studio)
      await sync(other)
      await changeCharacter(other)
      await sync(other)
      return timed(() => sync(studio))
    })
    return [
      { name: 'One character goes to the cloud from a library of 50 × 200', ...sending, against, atMost: 1.5 },
      { name: '  and comes from it', ...pulling, against, atMost: 1.5 },
    ]
  } finally {
    for (const studio of studios) await studio.dispose()
    await cloud.stop()
  }
}
