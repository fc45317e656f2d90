import { expect } from 'vitest'
import type { Studio } from '../harness/studio'
import { TEST_ACCOUNT } from '../harness/studio'
import type { Order, Place, Road } from './road'

interface Blow<At extends Place> {
  at: At
  road: Road<At>
  order: Order
  /** Lets the service finish what it was asked. */
  release(): void
}

interface Moment {
  /** Before the order is made. */
  prepare?<At extends Place>(blow: Pick<Blow<At>, 'at' | 'road'>): void
  /** While it is under way. Answers what the studio said to it. */
  strike?<At extends Place>(blow: Blow<At>): Promise<string | undefined>
}

/** As Ctrl+C in the terminal does. */
export const requestQuit = ({ hostPid }: Studio) => process.kill(hostPid!, 'SIGTERM')

const stateOf = async (order: Order) => (await order.find()).state

const NEVER_ARRIVES = 'a connection lost before the order arrives'

/** Everything that comes between an order and its result, in the order in which it is tried. */
export const MOMENTS: Record<string, Moment> = {
  'a quit': {
    async strike({ at, road }) {
      if (road.stay) {
        await road.stay(at)
        return 'asks'
      }
      await at.restart()
      await road.open(at)
    },
  },
  'a hard kill': {
    async strike({ at, road }) {
      await at.killHost()
      await at.start()
      await road.open(at)
    },
  },
  // The host then quits in order, with nobody there to ask.
  'a killed browser': {
    async strike({ at, road }) {
      at.killBrowser()
      await at.ended()
      await at.start()
      await road.open(at)
    },
  },
  'another account': {
    async strike({ at, road, order, release }) {
      await at.call('logoutDuskmere', undefined)
      await at.signIn({ username: '另一位作者', password: 'another-password' })
      release()
      if (road.isOfAccount) {
        await expect.poll(async () => (await order.find()).message).toContain('另一个砚舟写作账号')
        expect(await stateOf(order)).toBe('under way')
      }
      await at.call('logoutDuskmere', undefined)
      await at.signIn(TEST_ACCOUNT)
    },
  },
  'the deletion of the record': {
    strike: async ({ order }) => ((await order.removeRecord()) ? 'deletes' : 'refuses'),
  },
  [NEVER_ARRIVES]: {
    prepare: ({ at, road }) => road.breakConnection(at, 'before'),
  },
  'a connection lost after it has arrived': {
    prepare: ({ at, road }) => road.breakConnection(at, 'after'),
  },
  // Last, since not every road refuses it.
  'the deletion of the project': {
    async strike({ at }) {
      const answer = await at.call('deleteLocalProject', { projectId: at.projectId ?? 'p1' })
      return answer.success ? 'deletes' : 'refuses'
    },
  },
}

/** Orders one in the moment of that name, and answers what came of it: "made, charged 1". */
export async function tryMoment<At extends Place>(at: At, road: Road<At>, name: string): Promise<string> {
  const { prepare, strike } = MOMENTS[name]!
  const before = road.charged(at)
  const release = road.hold(at)
  prepare?.({ at, road })
  const order = await road.order(at)
  const isLost = name === NEVER_ARRIVES
  if (!isLost) await expect.poll(() => road.charged(at) - before, { message: name }).toBe(1)
  const said = await strike?.({ at, road, order, release })
  release()
  if (isLost) await order.cancel?.()
  await expect.poll(() => stateOf(order), { message: name }).not.toBe('under way')
  return [said, await stateOf(order), `charged ${road.charged(at) - before}`].filter(Boolean).join(', ')
}
