/*
 * Checks the client against a faked cloud fetch: how stated capabilities are judged, what an error
 * carries, which reads share a request and how lease renewal behaves without the batch or with the
 * feature off. The helper open builds a fresh client for each case, with a contract that states
 * READY, so only the answers and the environment vary.
 */
import type { CloudRequestInit } from '@main/cloud/transport/request'
import { evaluateTeamProductionCapabilities } from '@shared/cloud-sync/production'
import { expect, it, vi } from 'vitest'
import { createTeamProductionClient } from './client'

/**
 * Enough to be compatible, yet it states nothing about optimized realtime; the renewal test relies
 * on that to reach the one-by-one path.
 */
const READY = {
  protocolVersion: 1,
  workItems: true,
  leases: true,
  revisions: true,
  comments: true,
  members: true,
  assignmentProtectedResources: false,
}
const LEASES = ['a', 'b'].map((leaseId) => ({ leaseId, resourceKey: `review:${leaseId}`, fencingToken: 1 }))

function open(answer: (path: string, init?: CloudRequestInit) => Response, options: { env?: NodeJS.ProcessEnv } = {}) {
  const cloudFetch = vi.fn(async (path: string, init?: CloudRequestInit) => answer(path, init))
  const fetchCloudWorkspaceSyncContract = async () => ({ capabilities: { teamProduction: READY } })
  return { cloudFetch, client: createTeamProductionClient({ cloudFetch, fetchCloudWorkspaceSyncContract, ...options }) }
}

// The version may be numeric text, but "new" fails; a flag must be true itself, so 1 is lacking;
// the last flag must be stated as false, so undefined is lacking; an array states nothing.
it.each([
  [READY, []],
  [{ ...READY, protocolVersion: '1' }, []],
  [{ ...READY, protocolVersion: 'new', leases: 1 }, ['protocolVersion>=1', 'leases']],
  [{ ...READY, assignmentProtectedResources: undefined }, ['assignmentProtectedResources=false']],
  [[READY], expect.arrayContaining(['protocolVersion>=1', 'workItems', 'assignmentProtectedResources=false'])],
])('a cloud that states %o lacks %o', (stated, missing) => {
  expect(evaluateTeamProductionCapabilities(stated)).toMatchObject({ missing })
})

// The cloud's own message and code win. An empty body falls back to the caller's sentence with the
// status, and a successful answer that is not JSON is reported as 502.
it.each([
  [
    Response.json({ error: { message: '已被占用', details: { code: 'HELD' } } }, { status: 409 }),
    409,
    'HELD',
    '已被占用',
  ],
  [new Response('', { status: 500 }), 500, '', '读取团队制作台失败（HTTP 500）'],
  [new Response('<html></html>'), 502, 'CLOUD_RECEIPT_INVALID', expect.stringContaining('读取团队制作台失败')],
])('a failure keeps what the cloud says: %#', async (response, status, code, message) => {
  const { client } = open(() => response)
  await expect(client.fetchCloudTeamProductionBoard('w1')).rejects.toMatchObject({ status, code, message })
})

// The two overlapping reads of w1 count once, w2 counts once, and the read after they have
// finished is sent again, which makes three.
it('reads that overlap are one request', async () => {
  const { client, cloudFetch } = open(() => Response.json({}))
  const read = () => client.fetchCloudTeamProductionBoard('w1')
  await Promise.all([read(), read(), client.fetchCloudTeamProductionBoard('w2')])
  await read()
  expect(cloudFetch).toHaveBeenCalledTimes(3)
})

it('a cloud without the batch renews leases one by one', async () => {
  // Only the path of lease "a" is accepted, so "b" is refused and has to appear as lost without
  // spoiling the renewal of "a".
  const { client } = open((path) =>
    path.includes('/leases/a/')
      ? Response.json({ leaseId: 'a' })
      : Response.json({ message: '已释放' }, { status: 409 }),
  )
  expect(await client.heartbeatCloudTeamProductionLeasesBatch('w1', LEASES)).toEqual({
    leases: [{ leaseId: 'a' }],
    lost: [{ leaseId: 'b', resourceKey: 'review:b', reason: '已释放' }],
  })
})

it('turned off, nothing is sent', async () => {
  const { client, cloudFetch } = open(() => Response.json({}), { env: { VQ_TEAM_PRODUCTION_V1: '0' } })
  await expect(client.fetchCloudTeamProductionBoard('w1')).rejects.toThrow(/缺少：desktop:teamProductionV1$/)
  // Switched off, the batch does not throw: each lease is refused before anything is sent and is
  // listed as lost.
  const { lost } = await client.heartbeatCloudTeamProductionLeasesBatch('w1', LEASES)
  expect(lost).toHaveLength(2)
  expect(cloudFetch).not.toHaveBeenCalled()
})
