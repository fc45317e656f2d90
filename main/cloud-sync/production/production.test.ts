import type { AnswerOf, RequestMember, RequestOf } from '@shared/channels'
import { aChapter, aCharacter, aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { edit, type Machine, openOnTwoMachines, retrySync, startSharedCloud } from '../testing'

const drama = () =>
  aPayload(
    {
      chapters: ['c1', 'c2'].map((id) => aChapter({ id, title: `第${id}集`, content: `<p>${id}</p>` })),
      characters: [aCharacter({ id: 'hero', name: '林晚' })],
      propItems: [
        { id: 'lamp', name: '灯' },
        { id: 'map', name: '图' },
      ],
    },
    { projects: [aProject({ projectKind: 'short-drama' })] },
  )

type ResultOf<M extends RequestMember> = Extract<AnswerOf<M>, { success: true }> extends { result: infer R } ? R : never

/** The result of a request that succeeds. */
async function ask<M extends RequestMember>({ channels }: Machine, member: M, request: RequestOf<M>) {
  const answer = await channels.invoke(member, request)
  expect(answer).toMatchObject({ success: true })
  return Reflect.get(answer, 'result') as ResultOf<M>
}

const SCRIPT = { projectId: 'p1', resourceKey: 'chapter:c1:main' }

async function submit(machine: Machine, content: string) {
  const { workItems } = await ask(machine, 'teamProductionBoard', { projectId: 'p1' })
  const { id: workItemId } = workItems.find(({ stage, targetId }) => stage === 'script' && targetId === 'c1')!
  const target = { projectId: 'p1', workItemId, targetType: 'chapter', targetId: 'c1' }
  const revision = await ask(machine, 'teamProductionRevisionCreate', { ...target, payload: { title: '新', content } })
  return { projectId: 'p1', workItemId, revisionId: revision.id }
}

const textOf = ({ db }: Machine) => db.prepare("SELECT content FROM chapters WHERE id = 'c1'").pluck().get()
const versionsOf = ({ db }: Machine) => db.prepare('SELECT content FROM chapter_versions').pluck().all()

it('only who holds the lease publishes, and the text reaches the whole team', async () => {
  const { a, b } = await openOnTwoMachines('team', drama())
  expect((await ask(a, 'teamProductionBoard', { projectId: 'p1' })).workItems).toHaveLength(11)
  const held = await ask(a, 'teamProductionLeaseAcquire', SCRIPT)
  expect(await ask(b, 'teamProductionLeaseAcquire', SCRIPT)).toMatchObject({ acquired: false, reason: 'held-by-other' })
  const late = await submit(a, '<p>甲的稿</p>')

  const { leaseId } = held.lease
  await ask(b, 'teamProductionLeaseForceRelease', { projectId: 'p1', leaseId, reason: '换人' })
  const next = await ask(b, 'teamProductionLeaseAcquire', SCRIPT)
  expect(next.lease.fencingToken).toBeGreaterThan(held.lease.fencingToken)
  expect(await a.channels.invoke('teamProductionRevisionPublish', { ...late, lease: held.lease })).toEqual({
    success: false,
    error: '编辑租约已失效，候选版本已保留但不能覆盖正式版',
    code: expect.anything(),
  })

  const published = await submit(b, '<p>乙的稿</p>')
  const result = await ask(b, 'teamProductionRevisionPublish', { ...published, lease: next.lease })
  expect(result).toMatchObject({ revision: { state: 'published' }, workItem: { status: 'done', baseRevision: 1 } })
  expect([textOf(b), versionsOf(b)]).toEqual(['<p>乙的稿</p>', ['<p>c1</p>']])
  expect(await retrySync(b)).toMatchObject({ errors: [], state: { status: 'synced', pendingEntities: 0 } })
  await retrySync(a)
  expect(textOf(a)).toBe('<p>乙的稿</p>')
})
