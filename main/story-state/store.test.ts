import { openDatabase } from '@main/support/sqlite'
import { ensureStoryStateSchema } from '@main/workspace/schema/19-story-state'
import { ensureStoryStateChapters } from '@main/workspace/schema/40-story-state-chapters'
import { ensureRelationshipSteps } from '@main/workspace/schema/43-relationship-steps'
import { ensureStoryStateTexts } from '@main/workspace/schema/44-story-state-texts'
import { ensureStoryStateReadings } from '@main/workspace/schema/51-story-state-readings'
import { ensureReadTextsOfStates } from '@main/workspace/schema/58-read-texts-of-states'
import { readStateDelta, STATE_DELTA_SKELETON } from '@shared/story-state/delta'
import { runLightCheck } from '@shared/story-state/light-check'
import { formatStoryStateForPrompt, recordsTelling } from '@shared/story-state/prompt-text'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import type { UnknownRecord } from '@shared/values'
import { describe, expect, it, onTestFinished } from 'vitest'
import { applyStateDelta } from './apply-delta'
import { withdrawReplacedText } from './follow-chapters'
import { buildStoryStateContext } from './read'

function openState() {
  const db = openDatabase(':memory:')
  onTestFinished(() => void db.close())
  ensureStoryStateSchema(db)
  ensureStoryStateChapters(db)
  ensureRelationshipSteps(db)
  ensureStoryStateTexts(db)
  ensureStoryStateReadings(db)
  db.exec(
    "CREATE TABLE chapters (id TEXT, project_id TEXT, sort_order INTEGER, word_count INTEGER DEFAULT 0, title TEXT, content TEXT DEFAULT '')",
  )
  ensureReadTextsOfStates(db)
  db.exec('CREATE TABLE plot_threads (project_id TEXT, sort_order INTEGER)')
  db.exec('CREATE TABLE project_workspace_settings (id TEXT, asset_extraction_state_json TEXT)')
  db.exec(
    "CREATE TABLE characters (id TEXT PRIMARY KEY, project_id TEXT, name TEXT, tags_json TEXT, character_profile_json TEXT DEFAULT '{}')",
  )
  for (const [table, former] of [
    ['scene_locations', 'former_names_json'],
    ['scene_families', 'extra_json'],
    ['prop_items', 'aliases_json'],
  ])
    db.exec(`CREATE TABLE ${table} (project_id TEXT, name TEXT, ${former} TEXT)`)
  const addCard = (name: string, aliases: readonly string[] = [], formerNames: readonly string[] = []) =>
    db
      .prepare(
        'REPLACE INTO characters (id, project_id, name, tags_json, character_profile_json) VALUES (?, ?, ?, ?, ?)',
      )
      .run(
        ...[name, 'p1', name, JSON.stringify(aliases.map((alias) => ({ label: `别名：${alias}` })))],
        JSON.stringify({ formerNames }),
      )
  for (const name of ['沈砚', '林晚']) addCard(name)
  return {
    db,
    addCard,
    /** The book's chapters, in this order. */
    arrange(...ids: string[]) {
      db.exec('DELETE FROM chapters')
      for (const [place, id] of ids.entries())
        db.prepare("INSERT INTO chapters (id, project_id, sort_order, title) VALUES (?, 'p1', ?, ?)").run(id, place, id)
    },
    apply: (chapter: number, answer: UnknownRecord, projectId = 'p1') =>
      applyStateDelta(db, projectId, chapter, readStateDelta(answer)),
    read: (names?: string[]) => buildStoryStateContext(db, 'p1', names),
    addRule: (text: string, binds = 1) =>
      db
        .prepare("INSERT INTO story_world_rules VALUES (@text, 'p1', @text, @text, 1, '[]', @binds, '')")
        .run({ text, binds }),
  }
}

const change = (changes: UnknownRecord, character_id = '沈砚') => ({ characters_updated: [{ character_id, changes }] })
const aThread = (id: string, more = {}) => ({ id, type: '物件', description: '剑上的刻字', method: '细节', ...more })

describe('the story state', () => {
  it('follows the chapters and reads as a prompt', () => {
    const { db, apply, read, addRule } = openState()
    apply(1, {
      ...change({
        location: { to: '桥洞' },
        mental_state: '惊惶',
        inventory_delta: { added: ['青霜剑', '干粮'] },
        goals_update: { added: ['进城'] },
      }),
      relationships_delta: [
        { relationship_id: '沈-林', participants: ['沈砚', '林晚'], new_tension_points: ['欠债'] },
        { relationship_id: '无人', status_change: { to: '敌对' } },
      ],
      foreshadowing_delta: {
        planted: [aThread('刻字', { payoff_chapter: '9' }), aThread('旧信'), aThread('脚印', { payoff_chapter: 0 })],
      },
      timeline: { current_story_date: '腊月初三', events: ['捡剑', '遇雪'] },
    })
    apply(2, {
      ...change({
        physical_state: '负伤',
        mental_state: '正常',
        power_level: '炼气',
        inventory_delta: { removed: ['干粮'] },
        goals_update: { completed: ['进城'], added: ['寻主'] },
      }),
      relationships_delta: [{ relationship_id: '沈-林', status_change: { to: '同盟' }, new_tension_points: ['隐瞒'] }],
      foreshadowing_delta: {
        planted: [aThread('刻字', { description: '另一种说法' })],
        advanced: [{ id: '刻字', clue: '是个林字' }, { id: '没埋过' }],
        resolved: [{ id: '旧信' }],
      },
      timeline: { events: ['入城'] },
    })
    apply(3, {})
    apply(3, change({ location: { to: '别处' } }), 'p2')
    addRule('凡人不能御剑')
    db.exec(
      `INSERT INTO story_countdown_clocks VALUES ('a', 'p1', 'a', '封城', 5, 'active', 'high', ''), ('b', 'p1', 'b', '婚期', 0, 'done', 'low', '')`,
    )

    expect(formatStoryStateForPrompt(read()).split('\n\n')).toEqual([
      '### 角色当前状态\n- 沈砚: 位置[桥洞], 身体[负伤], 能力[炼气], 持有[青霜剑], 目标[寻主]',
      '### 活跃伏笔 (2条)\n- 刻字[advanced]: 剑上的刻字 (第1章埋设, 已释放1条线索, 预定第9章揭示)\n- 脚印[active]: 剑上的刻字 (第1章埋设, 已释放0条线索, 揭示时间待定)',
      '### 关系网络\n- 沈砚 ↔ 林晚: 同盟, 矛盾[欠债/隐瞒]',
      '### 近期时间线\n- 第1章[腊月初三]: 捡剑; 遇雪\n- 第2章: 入城',
      '### 世界规则\n- 凡人不能御剑 (第1章确立)',
      '### 倒计时事件\n- [high] 封城 (截止第5章)',
    ])
    expect(read(['林晚'])).toMatchObject({ characterStates: [], relationships: [{ currentStatus: '同盟' }] })
    expect(read(['路人']).relationships).toEqual([])
  })

  it('tells of a long book what the next chapter goes on with, and the book what has waited longest', () => {
    const { db, apply } = openState()
    for (let chapter = 1; chapter <= 60; chapter++) {
      apply(chapter, {
        ...change({ mental_state: '惊惶'.repeat(100) }, `客${chapter}`),
        relationships_delta: [{ relationship_id: `r${chapter}`, participants: [`客${chapter}`, '沈砚'] }],
        foreshadowing_delta: {
          planted: [aThread(`线${chapter}`)],
          advanced: chapter === 59 ? [{ id: '线3', clue: '血' }] : [],
        },
      })
    }
    const names = Array.from({ length: 60 }, (_, index) => `客${((index + 49) % 60) + 1}`)
    const next = buildStoryStateContext(db, 'p1', names, 61)
    expect(next.activeForeshadowing.slice(0, 3).map((thread) => thread.foreshadowingId)).toEqual([
      '线60',
      '线3',
      '线59',
    ])
    expect(next.characterStates.slice(0, 2)).toMatchObject([{ characterId: '客50' }, { characterId: '客51' }])
    expect(next.relationships[0]).toMatchObject({ participantA: '客50' })
    expect(formatStoryStateForPrompt(next).length).toBeLessThan(20_000)
    expect(formatStoryStateForPrompt(next, true, 32_000).length).toBeLessThan(10_000)
    expect(buildStoryStateContext(db, 'p1').activeForeshadowing[0]).toMatchObject({ foreshadowingId: '线1' })
  })

  it('knows for a new draft what a later chapter closes, by the names of the chapters, and leaves it closed', () => {
    const { db, apply, arrange, read } = openState()
    const spoken = (clue: string) => ({ foreshadowing_delta: { advanced: [{ id: '旧信', clue }] } })
    arrange('序章', '第1章 渡口', '第2章 桥洞', '第3章 城门')
    apply(2, { foreshadowing_delta: { planted: [aThread('旧信')] } })
    apply(3, spoken('有血'))
    apply(4, { foreshadowing_delta: { advanced: [{ id: '旧信', clue: '是父亲写的' }], resolved: [{ id: '旧信' }] } })
    const before = buildStoryStateContext(db, 'p1', [], 3)
    expect(before.activeForeshadowing).toMatchObject([{ status: 'active', clues: [] }])
    expect(formatStoryStateForPrompt(before)).toContain('《第1章 渡口》埋设, 已释放0条线索')
    apply(3, spoken('少了一页'))
    expect(read().activeForeshadowing).toEqual([])
    apply(3, { foreshadowing_delta: { resolved: [{ id: '旧信' }] } })
    apply(3, {})
    expect(read().activeForeshadowing).toEqual([])
  })

  it("lets a chapter's second draft replace its clues", () => {
    const { apply, read } = openState()
    const advance = (...advanced: UnknownRecord[]) => ({ foreshadowing_delta: { advanced } })
    apply(1, { foreshadowing_delta: { planted: [aThread('刻字'), aThread('旧信')] } })
    apply(2, advance({ id: '刻字', clue: '有字' }))
    apply(3, advance({ id: '刻字', clue: '是林字' }, { id: '旧信', clue: '有血' }))
    apply(3, advance({ id: '刻字', clue: '是沈字' }))
    expect(read().activeForeshadowing).toMatchObject([
      { status: 'advanced', clues: [{ clue: '有字' }, { clue: '是沈字' }] },
      { status: 'active', clues: [] },
    ])
  })

  it('builds a chapter on those before it, however often it is applied', () => {
    const { apply, read } = openState()
    const finds = (item: string) => change({ inventory_delta: { added: item } }).characters_updated
    apply(1, { characters_updated: finds('干粮') })
    for (const _draft of [1, 2]) apply(2, { characters_updated: [...finds('青霜剑'), ...finds('剑鞘')] })
    apply(1, { characters_updated: finds('火折子') })
    expect(read().characterStates).toMatchObject([{ chapterIndex: 2, inventory: ['火折子', '青霜剑', '剑鞘'] }])
  })

  it('tells of a character what the chapters tell that are still there, in their order', () => {
    const { apply, arrange, read } = openState()
    const latest = () => {
      const { characterStates } = read()
      return characterStates.map(({ location, physicalState, inventory }) => [location, physicalState, ...inventory])
    }
    arrange('桥洞', '断臂', '渡口', '桥上')
    apply(1, change({ location: { to: '桥洞' }, inventory_delta: { added: ['干粮', '火折子'] } }))
    apply(2, change({ physical_state: '断了右臂', inventory_delta: { added: ['青铜镜'], removed: ['干粮'] } }))
    apply(3, change({ location: { to: '渡口' }, inventory_delta: { added: ['船票'], removed: ['火折子'] } }))
    apply(4, change({ mental_state: '平静' }))
    expect(latest()).toEqual([['渡口', '断了右臂', '青铜镜', '船票']])

    apply(2, change({ location: { to: '城门' }, physical_state: '发热', inventory_delta: { added: ['玉佩'] } }))
    expect(latest()).toEqual([['渡口', '发热', '干粮', '玉佩', '船票']])
    arrange('桥洞', '渡口', '桥上', '断臂')
    expect(latest()).toEqual([['城门', '发热', '干粮', '船票', '玉佩']])
    arrange('桥洞', '渡口', '桥上')
    expect(latest()).toEqual([['渡口', '正常', '干粮', '船票']])
  })

  it('forgets what an earlier draft of a chapter has told', () => {
    const { db, apply, read } = openState()
    apply(1, { foreshadowing_delta: { planted: [aThread('旧信')] } })
    apply(2, {
      ...change({ physical_state: '死亡' }, '老周'),
      foreshadowing_delta: { planted: [aThread('钥匙'), aThread('刻字')], resolved: [{ id: '旧信' }] },
    })
    apply(3, { foreshadowing_delta: { advanced: [{ id: '刻字', clue: '是林字' }] } })
    // What a later chapter goes on from is told to the new draft, and stays.
    const before = buildStoryStateContext(db, 'p1', [], 2)
    expect(before.activeForeshadowing).toMatchObject([{ foreshadowingId: '旧信' }, { foreshadowingId: '刻字' }])
    apply(2, change({ location: { to: '码头' } }, '阿汐'))
    expect(read()).toMatchObject({
      characterStates: [{ characterId: '阿汐' }],
      activeForeshadowing: [
        { foreshadowingId: '旧信', status: 'active', resolvedChapter: null },
        { foreshadowingId: '刻字', status: 'advanced' },
      ],
    })
  })

  it('takes back what a discarded draft has told of a relationship, and tells no chapter what comes later', () => {
    const { db, apply, read } = openState()
    const tie = (to: string, tension: string) => ({
      relationships_delta: [
        {
          relationship_id: '沈-林',
          participants: ['沈砚', '林晚'],
          status_change: { to },
          new_tension_points: [tension],
        },
      ],
    })
    apply(1, tie('设防', '欠债'))
    apply(2, tie('决裂', '背叛'))
    apply(3, tie('夫妻', '隐瞒'))
    const at = (chapter?: number) =>
      buildStoryStateContext(db, 'p1', [], chapter).relationships.map(({ currentStatus, tensionPoints }) => [
        currentStatus,
        ...tensionPoints,
      ])
    expect([at(1), at(3)]).toEqual([[], [['决裂', '欠债', '背叛']]])
    apply(2, tie('同盟', '旧伤'))
    expect([at(3), at()]).toEqual([[['同盟', '欠债', '旧伤']], [['夫妻', '欠债', '旧伤', '隐瞒']]])
    apply(3, {})
    expect(at()).toEqual([['同盟', '欠债', '旧伤']])

    // Where another machine has brought it counts, without any way there.
    db.exec("UPDATE story_relationships SET current_status = '陌路', tension_points_json = '[\"遗忘\"]'")
    apply(3, {})
    expect(read().relationships).toMatchObject([{ currentStatus: '陌路', tensionPoints: ['遗忘'] }])
  })

  it('follows the chapters when one is deleted, added or moved', () => {
    const { db, apply, arrange, read } = openState()
    arrange('序章', '雾夜', '债主')
    for (const [index, name] of ['序', '雾', '债'].entries()) {
      apply(index + 1, {
        ...change({ location: { to: name } }, name),
        relationships_delta: [{ relationship_id: name, participants: [name, '阿汐'] }],
        foreshadowing_delta: { planted: [aThread(name)] },
        timeline: { events: [name] },
      })
    }
    const places = () => {
      const { characterStates, activeForeshadowing, recentTimeline, relationships } = read()
      return {
        states: characterStates.map(({ characterId, chapterIndex }) => `${characterId}${chapterIndex}`).sort(),
        threads: activeForeshadowing.map(
          ({ foreshadowingId, plantedChapter }) => `${foreshadowingId}${plantedChapter}`,
        ),
        events: recentTimeline.map(({ events, chapterIndex }) => `${events}${chapterIndex}`),
        ties: relationships.map(
          ({ participantA, lastInteractionChapter }) => `${participantA}${lastInteractionChapter}`,
        ),
      }
    }
    arrange('雾夜', '债主')
    const shifted = ['雾1', '债2']
    expect(places()).toEqual({ states: ['债2', '雾1'], threads: shifted, events: shifted, ties: shifted })
    expect(buildStoryStateContext(db, 'p1', [], 2).characterStates).toMatchObject([{ characterId: '雾' }])

    arrange('债主', '插叙', '雾夜')
    const swapped = ['债1', '雾3']
    expect(places()).toMatchObject({ states: swapped, threads: swapped, events: swapped })
    apply(2, change({ location: { to: '插' } }, '插'))
    expect(places().states).toEqual(['债1', '插2', '雾3'])
  })

  it('keeps the context short in a long book', () => {
    const { apply, read } = openState()
    for (let chapter = 35; chapter > 0; chapter--)
      apply(chapter, { foreshadowing_delta: { planted: [aThread(`线${chapter}`)] } })
    expect(read().recentTimeline.map(({ chapterIndex }) => chapterIndex)).toEqual([31, 32, 33, 34, 35])
    const [heading, ...lines] = formatStoryStateForPrompt({ ...read(), recentTimeline: [] }).split('\n')
    expect([heading, lines.length, lines[0]?.slice(0, 5)]).toEqual(['### 活跃伏笔 (35条)', 15, '- 线1['])
  })

  it('takes no character, relationship or thread from a skeleton that was copied back', () => {
    const { apply, read } = openState()
    apply(1, STATE_DELTA_SKELETON)
    expect(read()).toMatchObject({ characterStates: [], relationships: [], activeForeshadowing: [] })
  })

  it('keeps a chapter whose threads and relationships are not fully described', () => {
    const { apply, read } = openState()
    const tie = { relationship_id: '沈-林', participants: ['沈砚', '林晚'] }
    apply(1, { relationships_delta: [{ ...tie, status_change: '同门' }] })
    apply(2, {
      relationships_delta: [{ ...tie, status_change: { pivot_event: '夜谈' } }],
      foreshadowing_delta: { planted: [{ id: '刻字' }] },
    })
    expect(read()).toMatchObject({
      relationships: [{ currentStatus: '同门', lastInteractionChapter: 2 }],
      activeForeshadowing: [{ description: '刻字', type: '' }],
    })
  })

  it('names new threads and relationships by their own words, and takes one entry for a list', () => {
    const { apply, read } = openState()
    for (const _draft of [1, 2]) {
      apply(1, {
        relationships_delta: { relationship_id: '', participants: ['沈砚', '林晚'], status_change: '设防' },
        foreshadowing_delta: { planted: [{ description: '剑上的刻字' }, { id: '', description: '脚是肿的' }] },
      })
    }
    apply(2, { relationships_delta: { participants: '沈砚-林晚', status_change: '决裂' } })
    expect(read()).toMatchObject({
      relationships: [{ relationshipId: '沈砚-林晚', currentStatus: '决裂' }],
      activeForeshadowing: [{ foreshadowingId: '剑上的刻字' }, { foreshadowingId: '脚是肿的' }],
    })
  })

  it('takes words for the records that were asked for', () => {
    const { apply, read } = openState()
    apply(1, {
      relationships_delta: { relationship_id: 'r1', participants: '沈砚 ↔ 林晚', status_change: '设防' },
      foreshadowing_delta: { planted: ['剑上的刻字', '脚印'], resolved: ['无'] },
      timeline: ['捡剑', { time: '夜', event: '遇雪' }],
    })
    apply(2, {
      relationships_delta: [
        { relationship_id: 'r2', participants: ['周远（账房，已死）', '林晚'] },
        { relationship_id: 'r3', participants: '林晚和沈和平' },
        { relationship_id: 'r4', participants: '众人' },
      ],
      foreshadowing_delta: { planted: ['无'], resolved: ['脚印'] },
    })
    expect(read()).toMatchObject({
      relationships: [
        { participantA: '沈砚', participantB: '林晚' },
        { participantB: '林晚' },
        { participantB: '沈和平' },
      ],
      activeForeshadowing: [{ foreshadowingId: '剑上的刻字', description: '剑上的刻字' }],
      recentTimeline: [{ events: ['捡剑', '夜，遇雪'] }, { events: [] }],
    })
  })

  it('takes a power with its origin and wounds as a list, as the form has places and things', () => {
    const { apply, read } = openState()
    apply(1, {
      ...change({
        power_level: { from: '炼气', to: '筑基' },
        physical_state: ['左臂骨折', '高烧'],
        mental_state: { to: '' },
      }),
      timeline: { current_story_date: '无变化', events: ['突破'] },
    })
    expect(read()).toMatchObject({
      characterStates: [{ powerLevel: '筑基', physicalState: '左臂骨折，高烧', mentalState: '' }],
      recentTimeline: [{ storyDate: '' }],
    })
  })

  it('knows a relationship by its people, whatever key the model gives it', () => {
    const { apply, read } = openState()
    const tie = (relationship_id: string, participants: string[], to: string) => ({
      relationships_delta: [{ relationship_id, participants, status_change: { to } }],
    })
    apply(1, tie('rel_1', ['沈砚', '林晚'], '师徒'))
    apply(2, tie('rel_1', ['沈砚', '老周'], '死敌'))
    apply(3, tie('林晚与沈砚', ['林晚', '沈砚'], '决裂'))
    expect(read().relationships).toMatchObject([
      { participantA: '沈砚', participantB: '林晚', currentStatus: '决裂' },
      { participantA: '沈砚', participantB: '老周', currentStatus: '死敌' },
    ])
  })

  it('does not say that two have just met when a chapter tells of their quarrel alone', () => {
    const { db, apply, read } = openState()
    const tie = { relationship_id: 'r', participants: ['林晚', '沈砚'] }
    apply(1, { relationships_delta: [{ ...tie, new_tension_points: ['隐瞒身世'] }] })
    const told = () => formatStoryStateForPrompt(read()).match(/^- 林晚 ↔.*/m)?.[0]
    expect(told()).toBe('- 林晚 ↔ 沈砚: 矛盾[隐瞒身世]')
    // Another machine brings the row without its steps.
    db.exec("UPDATE story_relationships SET steps_json = '[]'")
    expect(told()).toBe('- 林晚 ↔ 沈砚: 矛盾[隐瞒身世]')
    apply(2, { relationships_delta: [{ ...tie, status_change: { to: '母子' } }] })
    expect(told()).toBe('- 林晚 ↔ 沈砚: 母子, 矛盾[隐瞒身世]')
  })

  it('takes no blank of the form for a change, whatever stands for it, and restores what blanks have wiped', () => {
    const { db, apply, read } = openState()
    const known = { location: { to: '桥洞' }, physical_state: '右臂已断', power_level: '炼气三层' }
    const tie = { relationship_id: 'r', participants: ['沈砚', '林晚'] }
    apply(1, {
      ...change({ ...known, inventory_delta: { added: ['剑'] } }),
      relationships_delta: [{ ...tie, status_change: { to: '夫妻' } }],
    })
    for (const [index, blank] of [
      '',
      '无',
      '无变化',
      '暂无明显变化。',
      '不变',
      '同上',
      '与上章相同',
      '未提及',
      null,
    ].entries())
      apply(index + 2, {
        ...change({
          location: { from: '', to: blank },
          physical_state: blank,
          mental_state: blank,
          power_level: blank,
          inventory_delta: { added: [blank], removed: [] },
        }),
        relationships_delta: [{ ...tie, status_change: { to: blank }, new_tension_points: [blank] }],
        foreshadowing_delta: { planted: [{ id: blank, description: blank }] },
      })
    const whole = {
      characterStates: [{ location: '桥洞', physicalState: '右臂已断', powerLevel: '炼气三层', inventory: ['剑'] }],
      relationships: [{ currentStatus: '夫妻', tensionPoints: [] }],
      activeForeshadowing: [],
    }
    expect(read()).toMatchObject(whole)

    db.exec(`ALTER TABLE story_timeline DROP COLUMN due;
      UPDATE story_character_state SET location = '', physical_state = '无变化' WHERE chapter_index > 3;
      UPDATE story_relationships SET current_status = '无变化', tension_points_json = '["无变化"]',
        steps_json = json_insert(steps_json, '$[#]', json('{"chapter":99,"status":"无变化","tensions":["无变化"]}'))`)
    ensureStoryStateReadings(db)
    expect(read()).toMatchObject(whole)
    apply(11, change({ physical_state: '正常', mental_state: '正常' }))
    expect(formatStoryStateForPrompt(read())).toContain('沈砚: 位置[桥洞], 能力[炼气三层], 持有[剑]\n')
  })

  it('takes out what was given away, done or settled in other words, if these fit one entry', () => {
    const { apply, read } = openState()
    apply(1, {
      ...change({
        inventory_delta: { added: ['母亲留下的玉佩', '剑鞘', '回春丹', '疗伤丹'] },
        goals_update: { added: ['找到失踪的父亲', '为父报仇'] },
      }),
      relationships_delta: [
        { relationship_id: 'r', participants: ['沈砚', '林晚'], new_tension_points: ['欠她三百两', '瞒着身世'] },
      ],
    })
    apply(2, {
      ...change({
        inventory_delta: { removed: ['玉佩', '剑', '丹'] },
        goals_update: { completed: ['找到父亲'] },
      }),
      relationships_delta: [{ relationship_id: 'r', resolved_tension_points: ['瞒着身世'] }],
    })
    const after = {
      characterStates: [{ inventory: ['剑鞘', '回春丹', '疗伤丹'], goals: ['为父报仇'] }],
      relationships: [{ tensionPoints: ['欠她三百两'] }],
    }
    expect(read()).toMatchObject(after)
    apply(1, { ...change({ inventory_delta: { added: ['母亲的玉佩'] } }) })
    expect(read()).toMatchObject({ characterStates: [{ inventory: [], goals: [] }] })
  })

  it('tells of everybody in a long book: of long lists the newest entries, and how many there are', () => {
    const { apply, read } = openState()
    const leads = ['沈砚', '林晚', '老周', '阿汐']
    for (let chapter = 1; chapter <= 120; chapter++)
      apply(chapter, {
        characters_updated: leads.flatMap(
          (name) =>
            change(
              {
                inventory_delta: { added: [`第${chapter}夜在渡口得来的一件旧物`] },
                goals_update: { added: [`替第${chapter}个死者讨回公道`] },
                new_knowledge: [`第${chapter}件旧事`],
              },
              name,
            ).characters_updated,
        ),
      })
    const text = formatStoryStateForPrompt(read())
    for (const name of leads) expect(text).toMatch(new RegExp(`- ${name}: .*第120夜在渡口得来的一件旧物\\]等120项`))
    expect(read().characterStates[0]?.knowledge).toHaveLength(100)
  })

  it('closes every thread that a reading names as it was shown, and keeps new ones apart from those it was not', () => {
    const { db, apply, read } = openState()
    const planted = (id: string, description: string) => aThread(id, { description })
    for (let chapter = 1; chapter <= 60; chapter++)
      apply(chapter, { foreshadowing_delta: { planted: [planted(`F${chapter}`, `谜团之${chapter}`)] } })
    const shown = formatStoryStateForPrompt(buildStoryStateContext(db, 'p1', [], 61), true)
    expect(shown).toContain('- F1[active]: 谜团之1 (')
    apply(61, {
      foreshadowing_delta: {
        resolved: ['F1[active]', 'F2: 谜团之2', { id: 'F3[active]: 谜团之3 (第3章埋设)' }, { description: '谜团之4' }],
      },
    })
    const open = () => read().activeForeshadowing.map((thread) => `${thread.foreshadowingId} ${thread.description}`)
    expect(open().slice(0, 2)).toEqual(['F5 谜团之5', 'F6 谜团之6'])
    expect(open()).toContain('F12 谜团之12')

    apply(5, {
      foreshadowing_delta: {
        planted: [planted('F5', '谜团之5'), planted('F30', '井里的哭声')],
        advanced: [{ id: 'F30', clue: '是个女人' }],
      },
    })
    expect(buildStoryStateContext(db, 'p1', [], 6).activeForeshadowing.slice(-2)).toMatchObject([
      { foreshadowingId: 'F5' },
      { foreshadowingId: '井里的哭声', clues: [{ clue: '是个女人' }] },
    ])
  })

  it('says which chapters nobody has read, and how old the news from before them is', () => {
    const { db, apply, arrange } = openState()
    arrange(...Array.from({ length: 9 }, (_, index) => `题${index + 1}`))
    db.exec('UPDATE chapters SET word_count = 2000')
    const tie = { relationship_id: 'r', participants: ['沈砚', '林晚'], status_change: '决裂' }
    apply(2, { ...change({ location: { to: '地牢' } }), relationships_delta: [tie] })
    apply(7, change({ location: { to: '城门' } }, '林晚'))
    expect(buildStoryStateContext(db, 'p1').untoldChapters.map(({ place }) => place)).toEqual([1, 3, 4, 5, 6, 8, 9])
    const told = (chapter: number) => formatStoryStateForPrompt(buildStoryStateContext(db, 'p1', [], chapter))
    expect(told(3)).not.toContain('没有记录')
    expect(told(8)).toContain('（《题3》至《题6》的内容没有记录。')
    expect(told(8)).toContain('沈砚: 位置[地牢]（截至《题2》）\n')
    expect(told(8)).toContain('林晚: 位置[城门]\n')
    expect(told(8)).toContain('决裂（截至《题2》）')

    arrange('第1章', '第一卷完结感言', '第2章')
    db.exec('UPDATE chapters SET word_count = 2000')
    apply(1, change({ location: { to: '地牢' } }))
    expect(told(3)).not.toMatch(/没有记录|截至/)
  })

  it('tells of one person what was told of two, once the card knows both names', () => {
    const { db, apply, read, addCard } = openState()
    const tie = (participants: string[], to: string) => ({
      relationship_id: participants.join(),
      participants,
      status_change: { to },
    })
    apply(1, change({ location: { to: '账房' }, inventory_delta: { added: ['账本'] } }, '周远'))
    apply(2, {
      ...change({ physical_state: '左肩中箭', inventory_delta: { added: ['匕首'] } }, '黑衣人'),
      relationships_delta: [tie(['黑衣人', '沈砚'], '死敌'), tie(['黑衣人', '周远'], '主仆')],
    })
    apply(3, { ...change({ location: { to: '渡口' } }, '周远'), relationships_delta: [tie(['沈砚', '周远'], '盟友')] })
    addCard('周远', ['黑衣人'])
    expect(read()).toMatchObject({
      characterStates: [
        { characterId: '周远', location: '渡口', physicalState: '左肩中箭', inventory: ['账本', '匕首'] },
      ],
    })
    const ties = (chapter?: number) =>
      buildStoryStateContext(db, 'p1', [], chapter).relationships.map(
        (row) => `${row.participantA}${row.participantB} ${row.currentStatus}`,
      )
    // As 黑衣人 he stays what others know of 黑衣人.
    expect([ties(), ties(3)]).toEqual([['黑衣人沈砚 死敌', '沈砚周远 盟友'], ['黑衣人沈砚 死敌']])

    apply(4, change({ location: { to: '客栈' } }, '云深'))
    addCard('楚云深')
    expect(read().characterStates.map(({ characterId }) => characterId)).toEqual(['周远', '楚云深'])
  })

  it('keeps what a disguise is to others apart from what its bearer is, as long as the card has that name', () => {
    const { db, apply, read, addCard } = openState()
    const tie = (participants: string[], status_change: string) => ({
      relationships_delta: [{ relationship_id: '', participants, status_change }],
    })
    addCard('萧珩')
    addCard('沈青禾', ['鬼医', '青禾', '豆豆'], ['沈小满'])
    apply(1, tie(['沈青禾', '萧珩'], '奉旨成婚'))
    apply(2, tie(['鬼医', '萧珩'], '悬赏捉拿'))
    apply(3, tie(['鬼医', '沈青禾'], '同出一门'))
    apply(4, tie(['萧珩', '沈小满'], '相敬如冰'))
    apply(5, tie(['青禾', '萧珩'], '渐生情愫'))
    const told = () =>
      formatStoryStateForPrompt(buildStoryStateContext(db, 'p1', ['沈青禾'])).split('### 关系网络\n')[1]
    expect(told()).toBe(
      '- 沈青禾 ↔ 萧珩: 渐生情愫\n- 鬼医 ↔ 萧珩: 悬赏捉拿（“鬼医”就是沈青禾；正文没有写明已经知情的人，都不知道）',
    )
    expect(read(['沈砚']).relationships).toEqual([])
    addCard('沈青禾', [], ['沈小满'])
    expect(told()).toBe('- 沈青禾 ↔ 萧珩: 渐生情愫\n- 鬼医 ↔ 沈青禾: 同出一门\n- 鬼医 ↔ 萧珩: 悬赏捉拿')
  })

  it('takes a name with a note for somebody else where one reading lists both', () => {
    const { db, apply, read } = openState()
    const died = change({ physical_state: '死亡' }, '沈砚（被调包的）').characters_updated
    apply(1, { characters_updated: [...change({ location: { to: '密道' } }).characters_updated, ...died] })
    apply(2, change({ location: { to: '义庄' } }, '沈砚（被调包的）'))
    apply(3, change({ physical_state: '左肩中箭' }, '沈砚（重伤）'))
    const states = () =>
      buildStoryStateContext(db, 'p1').characterStates.map((state) => `${state.characterId} ${state.physicalState}`)
    expect(states()).toEqual(['沈砚（被调包的） 死亡', '沈砚 左肩中箭'])
    expect(read(['沈砚']).characterStates[0]).toMatchObject({ location: '密道' })
  })

  it('leaves a person as they are when a double dies or a memory tells of them', () => {
    const { apply, read } = openState()
    apply(1, change({ location: { to: '桥洞' } }, '沈砚（少侠）'))
    for (const self of ['沈砚（分身）', '沈砚（替身）', '沈砚（童年）', '沈砚(回憶中)', '沈砚·前世'])
      apply(2, change({ physical_state: '死亡' }, self))
    expect(read(['沈砚']).characterStates[0]).toMatchObject({ characterId: '沈砚', physicalState: '正常' })
  })

  it('keeps both entries of a chapter for one pair, and takes what holds for three only for pairs without a tie', () => {
    const { apply, read } = openState()
    const tie = (relationship_id: string, participants: string[], status_change: string) => ({
      relationship_id,
      participants,
      status_change,
    })
    apply(1, { relationships_delta: [tie('r1', ['沈砚', '林晚'], '夫妻')] })
    apply(2, {
      relationships_delta: [
        tie('r1', ['沈砚', '林晚', '老周'], '三人决裂'),
        tie('r2', ['林晚', '阿汐'], '师徒'),
        tie('r3', ['阿汐', '林晚'], '仇人'),
      ],
    })
    expect(read().relationships.map((row) => `${row.participantA}${row.participantB} ${row.currentStatus}`)).toEqual([
      '沈砚林晚 夫妻',
      '林晚阿汐 师徒、仇人',
      '沈砚老周 三人决裂',
      '林晚老周 三人决裂',
    ])
  })

  it('keeps what came of an answer that broke off, unless the chapter was read whole before', () => {
    const { db, arrange, read } = openState()
    arrange('一')
    db.exec("UPDATE chapters SET content = '雪停了。', word_count = 4")
    const read1 = (to: string, isPartial: boolean) =>
      applyStateDelta(db, 'p1', 1, readStateDelta(change({ location: { to } })), { text: '雪停了。', isPartial })
    read1('桥洞', true)
    expect(read()).toMatchObject({ characterStates: [{ location: '桥洞' }], untoldChapters: [{ reason: 'due' }] })
    expect(formatStoryStateForPrompt(read())).not.toContain('改写过')
    read1('渡口', false)
    read1('城门', true)
    expect(read()).toMatchObject({ characterStates: [{ location: '渡口' }], untoldChapters: [] })
  })

  it('keeps what a text has told that the author has brought back, and not what the one in its place has', () => {
    const { db, arrange, read } = openState()
    arrange('c1')
    const write = (text: string) =>
      db.prepare('UPDATE chapters SET content = ?, word_count = ?').run(text, getChapterCharacterCount(text))
    const tell = (text: string, to: string) =>
      applyStateDelta(db, 'p1', 1, readStateDelta(change({ location: { to } })), { text })
    const places = () => read().characterStates.map(({ location }) => location)
    write('<p>他到了渡口。</p>')
    tell('<p>他到了渡口。</p>', '渡口')
    // Nobody has read the draft in between.
    write('<p>他去了客栈，不肯走。</p>')
    write('<p>他到了渡口。</p>')
    withdrawReplacedText(db, 'p1', 'c1')
    expect(places()).toEqual(['渡口'])

    write('<p>他去了客栈，不肯走。</p>')
    tell('<p>他去了客栈，不肯走。</p>', '客栈')
    write('<p>他到了渡口。</p>')
    withdrawReplacedText(db, 'p1', 'c1')
    expect(places()).toEqual([])
  })

  it('says of each line which rewritten chapter it still repeats, and of none that is told anew', () => {
    const { db, apply, arrange } = openState()
    arrange('一', '二', '三')
    const tie = (more: UnknownRecord) => ({ relationship_id: 'r', participants: ['沈砚', '林晚'], ...more })
    apply(1, change({ location: { to: '桥洞' }, inventory_delta: { added: ['剑'] } }))
    apply(2, {
      characters_updated: ['沈砚', '林晚'].flatMap(
        (name) =>
          change({ physical_state: '昏迷', location: { to: '地牢' }, new_knowledge: ['暗号'] }, name)
            .characters_updated,
      ),
      relationships_delta: [tie({ status_change: { to: '决裂' } })],
      foreshadowing_delta: { planted: [aThread('刻字')] },
      timeline: { events: ['劫狱'] },
    })
    apply(3, {
      characters_updated: [
        ...change({ location: { to: '渡口' }, new_knowledge: ['船期'] }).characters_updated,
        ...change({ location: { to: '渡口' }, physical_state: '痊愈' }, '林晚').characters_updated,
      ],
      relationships_delta: [tie({ new_tension_points: ['欠债'] })],
      timeline: { events: ['登船'] },
    })
    db.exec(`UPDATE story_timeline SET read_text = '旧' WHERE chapter_index = 2;
      UPDATE chapters SET content = '新' WHERE id = '二'`)
    const note = '（据改写前的《二》，未必仍然如此）'
    const state = buildStoryStateContext(db, 'p1', [], 4)
    const lines = formatStoryStateForPrompt(state).match(/^- .*/gm)
    expect(lines?.map((line) => [line.slice(2, 4), line.endsWith(note)])).toEqual([
      ['沈砚', true],
      ['林晚', false],
      ['刻字', true],
      ['沈砚', true],
      ['《二', true],
      ['《三', false],
    ])
    const { records } = recordsTelling(state, { telling: () => 1, plan: '', cards: [] }, 1000)
    const ofPeople = [
      ...[`沈砚的身体：昏迷（《三》）${note}`, '林晚的身体：痊愈（《三》）'],
      ...[`沈砚知道：暗号${note}`, '沈砚知道：船期', `林晚知道：暗号${note}`],
    ]
    expect(records.filter((record) => /身体|知道/.test(record))).toEqual(ofPeople)
    expect(runLightCheck('', state, readStateDelta(change({ goals_update: '寻仇' })))).toEqual([])
  })

  describe('a chapter that was read', () => {
    const READ = '<p>林晚推开门，看见沈砚。</p><p>她死了。</p>'
    function readChapter(text = READ, stored = text) {
      const { db, arrange, read } = openState()
      const length = getChapterCharacterCount
      const write = (content: string) =>
        db.prepare('UPDATE chapters SET content = ?, word_count = ?').run(content, length(content))
      arrange('一')
      write(stored)
      const tell = () => applyStateDelta(db, 'p1', 1, readStateDelta({}), { text })
      tell()
      return { db, write, tell, untold: () => read().untoldChapters.map(({ reason }) => reason) }
    }

    it.each([
      ['another fate', READ.replace('死', '逃'), ['rewritten']],
      ['another name', READ.replace('林晚', '苏晚'), ['rewritten']],
      ['a further sentence', `${READ}<p>雨停了。</p>`, ['rewritten']],
      ['one more comma', READ.replace('推开门', '，推开门'), []],
      ['other paragraphs', READ.replace('</p><p>', ''), []],
    ])('and then got %s', (_edit, edited, reasons) => {
      const { write, tell, untold } = readChapter()
      write(edited)
      expect(untold()).toEqual(reasons)
      write(edited.replace('门', '窗'))
      expect(untold()).toEqual(['rewritten'])
      write(READ)
      expect(untold()).toEqual([])
      write(edited)
      expect(untold()).toEqual(reasons)
      tell()
      expect(untold()).toEqual(reasons)
    })

    const LONG = Array.from({ length: 30 }, (_, at) => `<p>林晚等了很久，数到${at}。</p>`).join('')
    it.each([
      ['another word', LONG.replace('很久，数到7', '许久，数到7'), '林晚等了许久，数到7。'],
      ['another fate', LONG.replace('数到7', '死在船上'), '林晚等了很久，死在船上。'],
      ['a sentence less', LONG.replace('<p>林晚等了很久，数到7。</p>', ''), '（删去：林晚等了很久，数到7。）'],
      ['another comma, and a sentence more', LONG.replace('，', '').concat('<p>雨停了。</p>'), '雨停了。'],
      ['two sentences in one', LONG.replace('7。</p><p>', '7，'), ''],
      [
        'half a sentence',
        LONG.replace('等了很久，数到7', '等了很久'),
        '（删去：林晚等了很久，数到7。）……林晚等了很久。',
      ],
      ['a tenth of its sentences written anew', LONG.replaceAll(/数到\d。/g, '走了。'), undefined],
    ])('is told with what it says since: %s', (_edit, edited, told) => {
      const { db, write } = readChapter(LONG)
      write(edited)
      const rewriting = told === undefined ? '《一》的正文在记录之后改写过' : `以这几句为准：《一》${told}）`
      const state = buildStoryStateContext(db, 'p1')
      expect(formatStoryStateForPrompt(state)).toEqual(told === '' ? '' : expect.stringContaining(rewriting))
      expect(state.recentTimeline[0]?.rewrittenIn).toBe(told === undefined ? 1 : undefined)
    })

    it('and corrected by hand tells what stands there now, however much was polished since', () => {
      const { db, arrange } = openState()
      const later = Array.from({ length: 40 }, (_, at) => `渡口${at}`)
      arrange('第1章', ...later)
      function tell(place: number, told: string, delta: UnknownRecord, now: string) {
        const bodyWith = (text: string) => `${LONG.replaceAll('林晚', '沈砚')}<p>${text}</p>`
        const update = db.prepare('UPDATE chapters SET content = ?, word_count = ? WHERE id = ?')
        const write = (text: string) =>
          update.run(bodyWith(text), getChapterCharacterCount(bodyWith(text)), ['第1章', ...later][place - 1] ?? '')
        write(told)
        applyStateDelta(db, 'p1', place, readStateDelta(delta), { text: bodyWith(told) })
        write(now)
      }
      const hurt = { physical_state: '左耳失聪' }
      const drowned = change({ physical_state: '翻船溺亡' }, '林晚').characters_updated
      const told = { characters_updated: [...drowned, ...change(hurt).characters_updated] }
      const corrected = '林晚的船翻了，捞上来还有一口气。右耳里砰的一声。'
      tell(1, '林晚的船翻了，捞上来已经没气了。左耳里砰的一声。', told, corrected)
      tell(2, '钟里没有钟舌。', change({ new_knowledge: ['铜钟没有钟舌'] }), '钟里挂着钟舌。')
      for (const [at, location] of [...later.entries()].slice(1))
        tell(at + 2, '雨停了。', change({ location: { to: location } }), `${at}级石阶漫过了潮水，`.repeat(12))
      const state = buildStoryStateContext(db, 'p1')
      for (const contextWindow of [32_000, 128_000])
        expect(formatStoryStateForPrompt(state, false, contextWindow)).toContain(
          `以这几句为准：《第1章》${corrected}……《渡口0》钟里挂着钟舌。`,
        )
      const { records } = recordsTelling(state, { telling: () => 0, plan: '林晚和沈砚', cards: [] }, 1000)
      const source = '（身体出自《第1章》，以那里改过的句子为准）'
      expect(records).toEqual([`林晚的身体：翻船溺亡${source}`, `沈砚的身体：左耳失聪${source}`])
    })

    it('before it was saved is known by what was read, as is one that was edited meanwhile', () => {
      const { write, untold } = readChapter(READ, '<p>旧稿</p>')
      expect(untold()).toEqual(['rewritten'])
      write(READ)
      expect(untold()).toEqual([])
      write(READ.replace('死', '逃'))
      expect(untold()).toEqual(['rewritten'])
      expect(readChapter(READ, READ.replace('死', '逃')).untold()).toEqual(['rewritten'])
    })

    it('by a release that kept its length alone is known by its text from the next edit on', () => {
      const { db, write, untold } = readChapter()
      const forget = () => db.exec("UPDATE story_timeline SET read_text = ''")
      write(READ.replace('死', '逃'))
      forget()
      expect(untold()).toEqual([])
      write(READ.replace('死', '哭'))
      expect(untold()).toEqual(['rewritten'])
      write(`${READ}<p>雨停了。</p>`)
      forget()
      expect(untold()).toEqual(['rewritten'])
      write(`${READ}<p>雪停了。</p>`)
      expect(untold()).toEqual(['rewritten'])
    })
  })

  it('takes a new thread that has the number of a resolved one, which the model was not shown', () => {
    const { apply, read } = openState()
    apply(1, { foreshadowing_delta: { planted: [aThread('F1'), aThread('F2')] } })
    apply(2, { foreshadowing_delta: { resolved: [{ id: 'F1' }] } })
    for (const _draft of [1, 2])
      apply(3, {
        foreshadowing_delta: {
          planted: [aThread('F1', { description: '袖中的密信' }), aThread('F2', { description: '换一种说法' })],
          advanced: [{ id: 'F1', clue: '信封有血' }],
        },
      })
    expect(read().activeForeshadowing).toMatchObject([
      { foreshadowingId: 'F2', description: '剑上的刻字', clues: [] },
      { foreshadowingId: '袖中的密信', plantedChapter: 3, clues: [{ clue: '信封有血' }] },
    ])
    apply(1, { foreshadowing_delta: { planted: [aThread('F1', { description: '刻着字' }), aThread('F2')] } })
    expect(read().activeForeshadowing).toHaveLength(2)
  })

  it.each([
    ['a character without a name', { characters_updated: [{ character_id: '林晚' }, { changes: {} }] }],
    ['a relationship of one', { relationships_delta: [{ relationship_id: '沈-', participants: ['沈砚'] }] }],
  ])('stores nothing of a delta with %s', (_case, broken) => {
    const { apply, read } = openState()
    expect(() => apply(1, { ...change({}), ...broken })).toThrow(/NOT NULL/)
    expect(formatStoryStateForPrompt(read())).toBe('')
  })
})

describe('the light check', () => {
  it.each([
    ['an item of somebody else', change({ inventory_delta: { removed: ['青霜剑', '玉佩'] } }), '', ['item_not_owned']],
    ['an item that nobody has listed', change({ inventory_delta: { removed: ['半块面包'] } }), '', []],
    ['a stranger', change({ inventory_delta: { removed: ['玉佩'] } }, '路人'), '', []],
    ['an item in other words', change({ inventory_delta: { removed: ['一柄青霜剑'] } }), '', []],
    ['a walk between two chapters', change({ location: { from: '城门', to: '客栈' } }), '', []],
    ['acting while unconscious', change({ power_level: '筑基' }), '', ['state_conflict']],
    ['acting after waking', change({ power_level: '筑基', physical_state: '苏醒' }), '', []],
    ['all words of a prohibition', {}, '一个凡人御剑而来', ['rule_violation']],
    ['the same in other characters and marks', {}, '「禁地」裡，一個凡人御劍而來', ['rule_violation']],
    ['its words in two sentences', {}, '一个凡人抬起头。有人御剑而来', []],
    ['its words in a denial', {}, '凡人御剑？从来没有凡人能御剑。', []],
    ['a ghost who acts', change({ goals_update: '寻仇' }, '周远'), '', []],
    ['two words of a plain rule', {}, '灵石就是货币', []],
    ['a rule that does not bind', {}, '妖兽入城', []],
  ])('judges %s', (_case, answer, text, types) => {
    const { apply, read, addRule } = openState()
    apply(1, change({ location: { to: '桥洞' }, physical_state: '重伤昏迷', inventory_delta: { added: ['青霜剑'] } }))
    apply(2, change({ physical_state: '已死亡，魂体', inventory_delta: { added: ['玉佩'] } }, '周远'))
    addRule('凡人不能御剑')
    addRule('“凡人”不能进入“禁地”')
    addRule('灵石是修士的货币')
    addRule('妖兽不得入城', 0)
    expect(runLightCheck(text, read(), readStateDelta(answer)).map(({ type }) => type)).toEqual(types)
  })
})
