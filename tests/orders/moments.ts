import { expect } from 'vitest'
import type { Studio } from '../harness/studio'
import { TEST_ACCOUNT } from '../harness/studio'
import type { Order, Road } from './road'

interface Blow {
  studio: Studio
  road: Road
  order: Order
  /** Lets the service finish what it was asked. */
  release(): void
}

interface Moment {
  /** Before the order is made. */
  prepare?(blow: Pick<Blow, 'studio' | 'road'>): void
  /** While it is under way. Answers what the studio said to it. */
  strike?(blow: Blow): Promise<string | undefined>
}

const stateOf = async (order: Order) => (await order.find()).state

const NEVER_ARRIVES = 'a connection lost before the order arrives'

/** Everything that comes between an order and its result, in the order in which it is tried. */
export const MOMENTS: Record<string, Moment> = {
  'a quit': {
    async strike({ studio, road }) {
      if (road.stay) {
        process.kill(studio.hostPid!, 'SIGTERM')
        await road.stay(studio)
        return 'asks'
      }
      await studio.restart()
      await road.open(studio)
    },
  },
  'a hard kill': {
    async strike({ studio, road }) {
      await studio.killHost()
      await studio.start()
      await road.open(studio)
    },
  },
  'another account': {
    async strike({ studio, road, order, release }) {
      await studio.call('logoutDuskmere', undefined)
      await studio.signIn({ username: '另一位作者', password: 'another-password' })
      release()
      if (road.isOfAccount) {
        await expect.poll(async () => (await order.find()).message).toContain('另一个砚舟写作账号')
        expect(await stateOf(order)).toBe('under way')
      }
      await studio.call('logoutDuskmere', undefined)
      await studio.signIn(TEST_ACCOUNT)
    },
  },
  'the deletion of the project': {
    async strike({ studio }) {
      const answer = await studio.call('deleteLocalProject', { projectId: 'p1' })
      return answer.success ? 'deletes' : 'refuses'
    },
  },
  'the deletion of the record': {
    strike: async ({ order }) => ((await order.removeRecord()) ? 'deletes' : 'refuses'),
  },
  [NEVER_ARRIVES]: {
    prepare: ({ studio, road }) => road.breakConnection(studio, 'before'),
  },
  'a connection lost after it has arrived': {
    prepare: ({ studio, road }) => road.breakConnection(studio, 'after'),
  },
}

/** Orders one in the moment of that name, and answers what came of it: "made, charged 1". */
export async function tryMoment(studio: Studio, road: Road, name: string): Promise<string> {
  const { prepare, strike } = MOMENTS[name]!
  const before = road.charged(studio)
  const release = road.hold(studio)
  prepare?.({ studio, road })
  const order = await road.order(studio)
  const isLost = name === NEVER_ARRIVES
  if (!isLost) await expect.poll(() => road.charged(studio) - before, { message: name }).toBe(1)
  const said = await strike?.({ studio, road, order, release })
  release()
  if (isLost) await order.cancel?.()
  await expect.poll(() => stateOf(order), { timeout: 60_000, message: name }).not.toBe('under way')
  return [said, await stateOf(order), `charged ${road.charged(studio) - before}`].filter(Boolean).join(', ')
}
