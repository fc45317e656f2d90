import { openSeededWorkspace } from '@main/workspace/testing'
import { toldSummary } from '@shared/chapters/outline-summary'
import { readStateDelta } from '@shared/story-state/delta'
import { formatStoryStateForPrompt } from '@shared/story-state/prompt-text'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { applyStateDelta } from './apply-delta'
import { narratorNear } from './narrator'
import { buildStoryStateContext, withEvents } from './read'

it('stays with the characters and chapters of the book when these are renamed and deleted', async () => {
  const chapters = [aChapter(), aChapter({ id: 'c2', title: '第2章' }), aChapter({ id: 'c3', title: '第3章' })]
  const { store, load, save } = await openSeededWorkspace(
    aPayload({ chapters, characters: [aCharacter({ name: '阿汐' })] }),
  )
  const db = await store.ensureWorkspaceDb()
  const delta = readStateDelta({
    characters_updated: [{ character_id: '阿汐', changes: { location: { to: '码头' } } }],
    relationships_delta: [{ relationship_id: '旧债', participants: ['阿汐', '老周'] }],
  })
  applyStateDelta(db, 'p1', 2, delta)

  const page = await load()
  const { characters, chapters: held } = page.workspaces.p1!
  characters[0]!.name = '阿潮'
  held.shift()
  await save(page)
  expect(buildStoryStateContext(db, 'p1', ['阿潮'], 2)).toMatchObject({
    characterStates: [{ characterId: '阿潮', chapterIndex: 1, location: '码头' }],
    relationships: [{ participantA: '阿潮', participantB: '老周', lastInteractionChapter: 1 }],
  })
})

it('forgets what a chapter has told that stays only as the copy of a deleted one, and does not ask for it', async () => {
  const text = '船到江心，灯灭了。'.repeat(9)
  const content = `<p>${text}</p>`
  const chapters = ['c1', 'c2', 'c3'].map((id, at) => aChapter({ id, title: `第${at + 1}章`, content }))
  const { store, load, save } = await openSeededWorkspace(aPayload({ chapters }))
  const db = await store.ensureWorkspaceDb()
  const moved = (to: string) =>
    readStateDelta({ characters_updated: [{ character_id: '阿汐', changes: { location: { to } } }] })
  applyStateDelta(db, 'p1', 1, moved('码头'))
  applyStateDelta(db, 'p1', 2, moved('墓地'))
  const page = await load()
  page.workspaces.p1!.chapters[1]!.title += '（冲突副本）'
  await save(page)
  expect(buildStoryStateContext(db, 'p1', ['阿汐'])).toMatchObject({
    characterStates: [{ location: '码头' }],
    untoldChapters: [{ place: 3 }],
  })
})

it('tells of a chapter that nobody has summed up what was read of its text as it is, else beside its plot how it ends', async () => {
  const text = '船到江心，灯灭了。'.repeat(9)
  const content = `<p>${text}</p>`
  const ending = `${'雾越来越大，'.repeat(25)}他说：“灯不能灭。”`
  const long = `<p>${'船离了岸，'.repeat(20)}没有回头。${ending}</p>`
  const chapters = ['c1', 'c2', 'c3'].map((id) => aChapter({ id, content: id === 'c3' ? long : content }))
  const { store } = await openSeededWorkspace(aPayload({ chapters }))
  const db = await store.ensureWorkspaceDb()
  for (const [at, read] of [text, '他下了船。'.repeat(20)].entries())
    applyStateDelta(db, 'p1', at + 1, readStateDelta({ timeline: { events: ['灯灭', '船沉'] } }), { text: read })
  const summary = '灯没有灭'
  const planned = ['c1', 'c2', 'c3'].map((id) => ({ id, summary, isPlan: true }))
  const earlier = [{ id: 'c1' }, { id: 'c2' }, { id: 'c3' }, ...planned, { id: 'c1', summary }]
  const told = withEvents(db, 'p1', earlier, buildStoryStateContext(db, 'p1'))
  const plan = '（原计划，正文可能已改）灯没有灭'
  expect(told.map(toldSummary)).toEqual([
    '灯灭；船沉',
    '',
    '',
    `${plan}（正文里：灯灭；船沉）`,
    `${plan}（正文结尾：${text}）`,
    `${plan}（正文结尾：${ending}）`,
    summary,
  ])
})

it('tells of a character under the name on her card, and also of who has no card', async () => {
  const { store } = await openSeededWorkspace(
    aPayload({
      characters: [
        aCharacter({ name: '林晚', tags: [{ label: '别名：晚晚' }] }),
        aCharacter({ id: 'b', name: '沈砚' }),
      ],
    }),
  )
  const db = await store.ensureWorkspaceDb()
  const at = (character_id: string, to: string) => ({ character_id, changes: { location: { to } } })
  const delta = readStateDelta({
    characters_updated: [at('沈砚', '桥洞'), at('老周', '墓地'), at('晚晚', '码头')],
    relationships_delta: [{ relationship_id: '旧债', participants: ['晚晚', '老周'] }],
  })
  applyStateDelta(db, 'p1', 1, delta)
  expect(buildStoryStateContext(db, 'p1', ['林晚'])).toMatchObject({
    characterStates: [{ location: '码头' }, { characterId: '老周' }],
    relationships: [{ participantA: '林晚', participantB: '老周' }],
  })
})

it('knows who tells a first-person novel, and keeps what a reading says of 我 for her', async () => {
  const told = '<p>我把手揣进袖子里，数着墙上的裂缝。</p><p>孙红霞不看我，我也不看她。</p><p>“你想好了？”她问我。</p>'
  const chapters = ['c1', 'c2', 'c3'].map((id, at) => aChapter({ id, title: `第${at + 1}章`, content: told }))
  const lead = aCharacter({ name: '何秀兰', description: '全书的“我”。左手食指缺一截。' })
  const other = aCharacter({ id: 'b', name: '孙红霞', description: '“我”的师傅。' })
  const { store } = await openSeededWorkspace(aPayload({ chapters, characters: [lead, other] }))
  const db = await store.ensureWorkspaceDb()
  const narrator = narratorNear(db, 'p1', 3)
  expect([narrator, narratorNear(db, 'p1', 1), narratorNear(db, 'p1', 3, '沈砚推开门。')]).toEqual([
    '何秀兰',
    undefined,
    undefined,
  ])
  const delta = readStateDelta({ characters_updated: [{ character_id: '我', changes: { location: { to: '车间' } } }] })
  applyStateDelta(db, 'p1', 2, delta, { narrator })
  const state = { ...buildStoryStateContext(db, 'p1', ['何秀兰'], 3), narrator }
  expect(formatStoryStateForPrompt(state)).toMatch(/^（.*“我”是何秀兰。）\n\n### 角色当前状态\n- 何秀兰: 位置\[车间\]/)
})
