// Short books in which one person is several, each with what its readings tell and what the next chapter is told.
import { openSeededWorkspace } from '@main/workspace/testing'
import { readStateDelta } from '@shared/story-state/delta'
import { formatStoryStateForPrompt } from '@shared/story-state/prompt-text'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { applyStateDelta } from './apply-delta'
import { narratorNear } from './narrator'
import { buildStoryStateContext } from './read'

const card = (name: string, aliases: string[] = [], more = {}) =>
  aCharacter({ id: name, name, tags: aliases.map((alias) => ({ label: `别名：${alias}` })), ...more })
const person = (character_id: string, physical_state: string, to = '府中') => ({
  ...{ character_id, changes: { physical_state, location: { to } } },
})
const tie = (participants: string[], status_change: string) => ({ relationship_id: '', participants, status_change })
const ME = '<p>我把门关上，我没有点灯，我数着墙上的裂缝。</p>'

it.each([
  {
    book: '马甲',
    cast: [card('沈青禾', ['鬼医', '青鸾', '禾儿']), card('萧珩')],
    readings: [
      { relationships_delta: [tie(['沈青禾', '萧珩'], '夫妻')] },
      {
        relationships_delta: [
          ...[tie(['鬼医', '萧珩'], '悬赏捉拿'), tie(['青鸾', '萧珩'], '笔友')],
          tie(['禾儿', '萧珩'], '和离'),
        ],
      },
    ],
    told: [
      '- 沈青禾 ↔ 萧珩: 和离',
      '- 鬼医 ↔ 萧珩: 悬赏捉拿（“鬼医”就是沈青禾；正文没有写明已经知情的人，都不知道）',
      '- 青鸾 ↔ 萧珩: 笔友（“青鸾”就是沈青禾；正文没有写明已经知情的人，都不知道）',
    ],
  },
  {
    book: '重生',
    cast: [card('林晚')],
    readings: [{ characters_updated: [person('林晚（前世）', '死亡', '冷宫'), person('林晚', '正常')] }],
    told: ['- 林晚: 位置[府中]', '- 林晚（前世）: 位置[冷宫], 身体[死亡]'],
  },
  {
    book: '穿越',
    cast: [card('苏婉')],
    readings: [{ characters_updated: [person('苏婉', '正常'), person('苏婉（原来的魂）', '中毒身亡', '柴房')] }],
    told: ['- 苏婉: 位置[府中]', '- 苏婉（原来的魂）: 位置[柴房], 身体[中毒身亡]'],
  },
  {
    book: '双胞胎',
    cast: [card('林晚'), card('林曦', ['林晚'])],
    readings: [{ characters_updated: [person('林晚', '左腕有疤'), person('林曦', '正常', '祠堂')] }],
    told: ['- 林晚: 位置[府中], 身体[左腕有疤]', '- 林曦: 位置[祠堂]'],
  },
  {
    book: '第一人称',
    cast: [card('何秀兰', [], { description: '全书的“我”。左手食指缺一截。' }), card('孙红霞')],
    readings: [{ characters_updated: [person('我', '高烧', '车间')] }],
    told: ['（前文是第一人称，叙述里的“我”是何秀兰。）', '- 何秀兰: 位置[车间], 身体[高烧]'],
  },
])('$book', async ({ cast, readings, told }) => {
  const chapters = [1, 2, 3].map((n) => aChapter({ id: `c${n}`, title: `第${n}章`, content: ME }))
  const { store } = await openSeededWorkspace(aPayload({ chapters, characters: cast }))
  const db = await store.ensureWorkspaceDb()
  const narrator = narratorNear(db, 'p1', 3)
  for (const [at, answer] of readings.entries()) applyStateDelta(db, 'p1', at + 1, readStateDelta(answer), { narrator })
  const state = {
    ...buildStoryStateContext(
      db,
      'p1',
      cast.map(({ name }) => name),
      3,
    ),
    narrator,
  }
  const lines = formatStoryStateForPrompt(state).split('\n')
  expect(lines.filter((line) => /^- |^（前文/.test(line))).toEqual(told)
})
