import { expect, test } from 'vitest'
import { buildStateLists } from './state-lists'

test('a thread is listed with its chapters, whatever a model stored as its status and clues', () => {
  const thread = {
    foreshadowingId: 'f1',
    type: '',
    description: '铜铃',
    status: 'dormant',
    plantedChapter: 0,
    plantedMethod: '',
    payoffChapter: 0,
    resolvedChapter: null,
    clues: [{ chapter: 7, clue: '铃内有字' }, { chapter: 2, clue: '铃响了' }, { chapter: -1, clue: '旧闻' }, null],
    connections: [{}],
    rewrittenIn: 2,
  }
  const state = {
    characterStates: [],
    activeForeshadowing: [thread],
    relationships: [],
    recentTimeline: [],
    worldRules: [],
    activeClocks: [],
    untoldChapters: [],
    chapterTitles: ['序章', '第1集：夜航'],
  }
  expect(buildStateLists(state, { counter: '集', characters: [] })).toMatchObject([
    {
      items: [
        {
          tag: { text: 'dormant', tone: 'warning' },
          lines: ['类型：未分类', '埋设：起始'],
          tags: [
            { text: '据改写前的第1集：夜航' },
            { text: '第 7 集：铃内有字' },
            { text: '第1集：夜航：铃响了' },
            { text: '—：旧闻' },
          ],
        },
      ],
    },
  ])
})
