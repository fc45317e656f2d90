import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import { openTestWorkspace } from '@main/workspace/testing'
import { aliasesInTags } from '@shared/characters/aliases'
import { formatCharacterDossier } from '@shared/characters/dossier'
import type { AssetTopic, DecompositionUnit, JobInput } from '@shared/decomposition/types'
import { skippedChapterIds, unitsOf } from '@shared/decomposition/units'
import { aChapter, aPayload } from '@shared/testing/builders'
import { FORTY_CHAPTERS, PEOPLE_OF_FORTY_CHAPTERS, peopleFound } from '@shared/testing/forty-chapters'
import { describe, expect, it, onTestFinished } from 'vitest'
import { authorizeCoreCall } from '../run-grant'
import { createDecompositionStore } from '../store/job-store'
import { openJobDatabase } from '../store/schema'
import { createAssetWriter } from '../writer/asset-writer'
import { createDecompositionCore } from './core'

const MODEL = { modelId: 'm', displayName: 'm', contextWindow: 128_000 }
const CHAPTERS = [1, 2].map((order) => ({
  id: `c${order}`,
  title: `第${order}章`,
  order,
  text: `开头${order}\n林晚推门${order}`,
}))
type UnknownCard = { name: string } & Record<string, unknown>
const seen = (name: string, more = {}) => ({ name, sources: ['p0002'], ...more })

async function start(assets: Parameters<typeof aPayload>[0] = {}, input: Partial<JobInput> = {}) {
  const workspace = openTestWorkspace()
  await workspace.save(aPayload(assets))
  const { dataDirectory } = workspace.store
  const db = openJobDatabase(join(dataDirectory, 'jobs.sqlite'))
  const project = openDatabase(getWorkspaceDbPath(dataDirectory))
  onTestFinished(() => void [db.close(), project.close()])
  const core = createDecompositionCore(
    createDecompositionStore(db),
    createAssetWriter(getWorkspaceDbPath(dataDirectory)),
  )
  const { id } = core.create({
    projectId: 'p1',
    projectTitle: '书',
    chapters: CHAPTERS,
    range: { start: 1, end: 2 },
    extractionMode: 'full',
    models: { reading: MODEL, integration: MODEL },
    ...input,
  })
  const advance = () => core.control(id, { action: 'advance' })

  /** Claims the unit, and answers the function that submits for it. */
  function claim(unitId: string) {
    const { job, attemptId } = core.openPackage(id, [unitId])
    const inputRevision = job.units[unitId]!.inputRevision
    return (submission: unknown) =>
      core.submit({ jobId: id, unitId, attemptId, outputVersion: 1, inputRevision, submission })
  }

  /** Up to the registry unit, with these observations in the first chapter. */
  function read(found: Partial<Record<AssetTopic, unknown[]>>) {
    claim('chunk:1')(batch({ chapterId: 'c1', ...found }, { chapterId: 'c2' }))
    advance()
    advance()
  }

  function integrate(cardsOf: (unit: DecompositionUnit) => unknown[] = () => []) {
    if (core.get(id).phase === 'registry') claim('registry')({ kind: 'registry' })
    while (core.get(id).phase !== 'finalize') {
      for (const unit of core.readyUnits(id)) claim(unit.id)({ cards: cardsOf(unit) })
      advance()
    }
  }

  const rows = (sql: string) => project.prepare(sql).raw().all()
  return { core, id, db, project, advance, claim, read, integrate, rows }
}

const batch = (...cards: unknown[]) => ({ kind: 'reading-batch', data: { chunkId: 'chunk:1', cards } })

describe('reading', () => {
  it('goes on with what the model of its line can take by now', async () => {
    const { core, id } = await start()
    core.followModels(id, [{ ...MODEL, contextWindow: 32_000, maxOutputTokens: 8000 }])
    expect(core.head(id).models.reading).toMatchObject({ contextWindow: 32_000, maxOutputTokens: 8000 })
    core.followModels(id, [])
    expect(core.head(id).models.integration).toMatchObject({ contextWindow: 32_000 })
  })

  it('keeps saved chapters over a crash, fences the old attempt and fails after three', async () => {
    const { core, id, claim } = await start()
    const first = claim('chunk:1')
    for (const source of ['p0', 'p', '2', 'p0003']) {
      expect(() => first(batch({ chapterId: 'c1', props: [{ name: '钥匙', sources: [source] }] }))).toThrow(
        `阅读观察“钥匙”引用了不存在的原文段落：${source}`,
      )
    }
    expect(() => first(batch({ chapterId: 'c1', props: [{}] }))).toThrow('提交校验失败：data.cards[0].props[0].name：')
    first(batch({ chapterId: 'c1' }))
    core.recoverAndResume(id)
    expect(unitsOf(core.get(id)).map(({ status }) => status)).toEqual(['pending', 'done', 'pending'])

    claim('chunk:1')
    expect(() => first(batch({ chapterId: 'c2' }))).toThrow('尝试已失效')
    core.recoverAndResume(id)
    claim('chunk:1')
    core.finishPackage(id, core.get(id).activeAttemptId!, { error: '断线' })
    expect(core.get(id)).toMatchObject({ status: 'failed', lastError: '断线' })

    core.control(id, { action: 'retry-unit', unitId: 'chunk:1' })
    claim('chunk:1')(batch({ chapterId: 'c2' }))
    expect(core.coverage(id).counts).toMatchObject({ reading: 2, expectedReading: 2 })
  })
})

it('reads a refused block chapter by chapter, and delivers without the chapter that is refused again', async () => {
  const chapters = [...CHAPTERS, { ...CHAPTERS[0]!, id: 'c3', title: '第3章', order: 3 }]
  const { core, id, advance, claim, integrate } = await start({}, { chapters, range: { start: 1, end: 3 } })
  function refuse(unitId: string, ...read: unknown[]) {
    const submit = claim(unitId)
    if (read.length > 0) submit(batch(...read))
    core.finishPackage(id, core.get(id).activeAttemptId!, { error: '403 内容未通过审核' })
  }
  const skip = (unitId: string) => core.control(id, { action: 'skip-unit', unitId })

  refuse('chunk:1', { chapterId: 'c1', props: [seen('钥匙')] })
  expect(skip('chunk:1').status).toBe('idle')
  expect(core.readyUnits(id).map(({ title }) => title)).toEqual(['单章重读 · 第2章', '单章重读 · 第3章'])
  refuse('chunk:1:1')
  claim('chunk:1:2')({ kind: 'reading-batch', data: { chunkId: 'chunk:1:2', cards: [{ chapterId: 'c3' }] } })
  expect(() => skip('chunk:1:2')).toThrow('这一部分现在不能跳过')
  const skipped = skip('chunk:1:1')
  expect([...skippedChapterIds(skipped)]).toEqual(['c2'])

  advance()
  advance()
  expect(core.registry(id).props).toMatchObject([{ name: '钥匙' }])
  integrate()
  expect(advance()).toMatchObject({ status: 'completed', warnings: [{ code: 'reading.skipped' }, {}] })
})

describe('the registry', () => {
  it('is stored with its record or not at all, and a repeat applies nothing', async () => {
    const { core, id, claim, read } = await start()
    read({ characters: [seen('阿甲'), seen('乙', { form: 'human' }), seen('丙', { assetKind: 'crowd' })] })
    const submit = claim('registry')
    const merge = (...names: string[]) => ({ kind: 'merge', topic: 'characters', names })

    expect(() => submit({ kind: 'registry', decisions: [{ kind: '合并' }] })).toThrow('提交校验失败')
    expect(core.registry(id).characters).toHaveLength(3)
    const record = submit({
      kind: 'registry',
      decisions: [merge('乙', '丙'), { ...merge('阿甲', '乙'), canonicalName: '甲' }, {}],
    })
    expect(submit({ kind: 'registry', decisions: [{ kind: 'split', topic: 'characters', names: ['甲'] }] })).toEqual(
      record,
    )
    const merged = core.registry(id).characters.find(({ name }) => name === '甲')
    expect(merged).toMatchObject({ form: 'human', chunkCount: 2, aliases: expect.arrayContaining(['阿甲', '乙']) })
  })
})

it('finds every person of forty chapters once, whatever shape and names he has', async () => {
  const chapters = FORTY_CHAPTERS.map((_, at) => ({ ...CHAPTERS[0]!, id: `c${at + 1}`, order: at + 1 }))
  const { core, id, advance, claim } = await start({}, { chapters, range: { start: 1, end: 40 } })
  for (const { id: chunkId, chapterIds } of core.get(id).chunks) {
    const cards = chapterIds.map((chapterId) => ({
      chapterId,
      characters: FORTY_CHAPTERS[Number(chapterId.slice(1)) - 1]?.map(({ name, ...more }) => seen(name, more)),
    }))
    claim(chunkId)({ kind: 'reading-batch', data: { chunkId, cards } })
  }
  advance()
  advance()
  expect(core.registry(id).characters.filter(({ name }) => name === '苏小白')).toMatchObject([
    { form: 'nonhuman', chunkCount: 4 },
    { form: 'human', chunkCount: 15 },
  ])
  const decisions = PEOPLE_OF_FORTY_CHAPTERS.map((names) => ({
    kind: 'merge',
    topic: 'characters',
    names: names.split(','),
  }))
  claim('registry')({ kind: 'registry', decisions })
  const { characters } = core.registry(id)
  expect(peopleFound(characters)).toEqual(PEOPLE_OF_FORTY_CHAPTERS)
  expect(characters.find(({ name }) => name === '苏小白')?.form).toBe('human')
})

it('takes the slips of a hurried model for what they mean, since a refused answer is paid for again', async () => {
  const { core, id, advance, claim, integrate, rows } = await start()
  const found = { name: '林晚', aliases: '阿晚、小晚', description: null, sources: 'p0002', form: '人' }
  claim('chunk:1')({ cards: [{ chapterId: 'c1', characters: [found], scenes: null }, { chapterId: 'c2' }] })
  advance()
  advance()
  const [entry] = core.registry(id).characters
  claim('registry')({
    decisions: { kind: 'tier', topic: 'characters', entryIds: entry?.id, names: null, tier: 'main' },
  })
  expect(core.registry(id).characters).toMatchObject([{ aliases: ['阿晚', '小晚'], tier: 'main' }])
  advance()

  const description = { 身份: '船家女', 外貌: '瘦', 性格: '倔' }
  advance()
  advance()
  const submit = claim('assets:characters:1')
  for (const answer of [{ kind: 'assets' }, { cards: null }, { data: {} }])
    expect(() => submit(answer)).toThrow('提交校验失败')
  submit([{ name: '林晚', description, tags: '船家、倔强', age: 18 }])
  integrate()
  expect(core.cards(id)).toMatchObject([
    { age: '18', description: expect.stringMatching(/^【身份】船家女\n\n【外貌】瘦\n\n【性格】倔/) },
  ])
  advance()
  // The rank that was chosen in the name list is that of the character, and of its pictures.
  expect(rows("SELECT tags_json, character_profile_json ->> 'importance' FROM characters")).toEqual([
    [expect.stringMatching(/船家.+倔强.+正文主角/), 'main'],
  ])
})

describe('cards', () => {
  it('are one for each entry, with quotations of the text and the form of the registry', async () => {
    const { core, id, read, integrate } = await start()
    read({ characters: [seen('团子', { form: 'animal' }), seen('林晚', { description: '船家的女儿' })] })
    const invented = [{ chapterId: 'c1', quote: '原文没有这句' }]
    integrate(() => [7, { name: '团子', form: 'human', evidence: invented }, { name: '团子' }, { name: '路人' }])

    const cards = Object.fromEntries(core.cards(id).map((card) => [card.name, card]))
    expect(Object.keys(cards).sort()).toEqual(['团子', '林晚'])
    expect(cards.团子).toMatchObject({ form: 'animal', evidence: [{ chapterTitle: '第1章', quote: '林晚推门1' }] })
    expect(cards.林晚?.description).toContain('【身份】船家的女儿')
    expect(core.get(id).warnings?.map(({ code }) => code)).toEqual(
      expect.arrayContaining(['cards.normalized', 'cards.out_of_scope', 'cards.duplicate', 'cards.candidate']),
    )
  })
})

it('records every chapter of an asset, however few are quoted', async () => {
  const chapters = Array.from({ length: 10 }, (_, at) => ({
    ...CHAPTERS[0]!,
    id: `c${at}`,
    title: `${at}`,
    order: at + 1,
  }))
  const job = await start({}, { chapters, range: { start: 1, end: 10 } })
  for (const { id, chapterIds } of job.core.get(job.id).chunks) {
    const cards = chapterIds.map((chapterId) => ({ chapterId, props: [seen('旧信')] }))
    job.claim(id)({ kind: 'reading-batch', data: { chunkId: id, cards } })
  }
  job.advance()
  job.advance()
  job.integrate()
  job.advance()
  expect(
    job.rows('SELECT json_array_length(chapter_titles_json), json_array_length(evidence_json) FROM prop_items'),
  ).toEqual([[10, 8]])
})

it('tells an asset of the chapter in which it was read, whatever number that has by now', async () => {
  const chapters = [1, 2].map((number) => aChapter({ id: `c${number}`, title: `第${number + 1}章` }))
  const job = await start({ chapters })
  job.read({ props: [seen('旧信')] })
  job.integrate()
  job.advance()
  expect(job.rows("SELECT chapter_titles_json, extra_json -> '$.titledChapters[0].chapterId' FROM prop_items")).toEqual(
    [['["第2章"]', '"c1"']],
  )
})

it('names the assets of a traditional text as that does, whatever script the agents write', async () => {
  const text = '第一回\n陳平安說：「我回來了。」'
  const chapters = CHAPTERS.map((chapter) => ({ ...chapter, text }))
  const { core, id, read, integrate } = await start({}, { chapters })
  read({ characters: [seen('陈平安')] })
  expect(core.registry(id).characters).toMatchObject([{ name: '陳平安' }])
  integrate(() => [{ name: '陈平安', evidence: [{ chapterId: 'c1', quote: '陈平安说：“我回来了。”' }] }])
  expect(core.cards(id)).toMatchObject([{ name: '陳平安', evidence: [{ quote: '陳平安說：「我回來了。」' }] }])
})

describe('delivery', () => {
  const characters = ['甲', '乙'].map((name) => ({ id: name, name, description: '原稿' }))

  it('fills what is blank, and leaves what the author has written, before the job or during it', async () => {
    const dossier = (role: string) => formatCharacterDossier({ role, appearance: '瘦' })
    const held = {
      characters: [
        { id: 'a', name: '甲', role: '女主', description: formatCharacterDossier({ role: '记者，追查沉船案' }) },
        { id: 'b', name: '乙', role: '待设定', tags: [{ label: '角色形态:animal' }] },
      ],
      sceneLocations: [{ id: 's', name: '渡口', type: '码头', description: '手写', importance: 'core' }],
      propItems: [{ id: 'p', name: '青灯', description: '' }],
    }
    const { advance, read, integrate, project, rows } = await start(held)
    read({ characters: [seen('甲'), seen('乙')], scenes: [seen('渡口')], props: [seen('青灯')] })
    integrate(({ topic }) =>
      topic === 'characters'
        ? ['甲', '乙'].map((name) => ({ name, role: '路人', form: 'human', description: dossier('路人') }))
        : [{ name: topic === 'scenes' ? '渡口' : '青灯', type: '读到的', description: '读到的', importance: 'minor' }],
    )
    project.exec("UPDATE characters SET description = '做任务时写的' WHERE id = 'b'")
    expect(advance().status).toBe('completed')
    expect(rows('SELECT role, description FROM characters ORDER BY id')).toEqual([
      ['女主', formatCharacterDossier({ role: '记者，追查沉船案', appearance: '瘦' })],
      ['路人', '做任务时写的'],
    ])
    expect(
      rows("SELECT 1 FROM characters WHERE tags_json LIKE '%animal%' AND tags_json NOT LIKE '%human%'"),
    ).toHaveLength(1)
    expect(rows('SELECT type, description, importance FROM scene_locations')).toEqual([['码头', '手写', 'core']])
    expect(rows('SELECT type, description FROM prop_items')).toEqual([['读到的', '读到的']])
  })

  it('leaves the description of an asset about which the text says nothing', async () => {
    const held = [{ id: 'held', name: '甲', description: '原稿' }]
    const { advance, read, integrate, rows } = await start({ characters, sceneLocations: held, propItems: held })
    read({ characters: [seen('甲')], scenes: [seen('甲'), seen('乙')], props: [seen('甲')] })
    integrate()
    advance()
    const descriptions = (table: string) => rows(`SELECT description FROM ${table} ORDER BY rowid`).flat()
    expect(['characters', 'scene_locations', 'prop_items'].map(descriptions)).toEqual([
      ['原稿', '原稿'],
      ['原稿', '未填写场景设定'],
      ['原稿'],
    ])
  })

  it('knows a character by its other names, keeps those that it finds, and leaves two cards two', async () => {
    const characters = [{ id: 'xiao', name: '萧峰', tags: [{ label: '别名：乔峰' }] }]
    async function deliver(...found: unknown[]) {
      const { advance, read, integrate, rows } = await start({ characters })
      read({ characters: found })
      integrate()
      expect(advance().status).toBe('completed')
      const written = rows('SELECT name, tags_json FROM characters ORDER BY rowid') as [string, string][]
      return written.map(([name, tags]) => [name, aliasesInTags(JSON.parse(tags))])
    }
    expect(await deliver(seen('乔峰', { aliases: ['乔帮主'] }), seen('段誉', { aliases: ['段公子'] }))).toEqual([
      ['萧峰', ['乔峰', '乔帮主']],
      ['段誉', ['段公子']],
    ])
    expect(await deliver(seen('乔峰'), seen('萧峰'))).toEqual([
      ['萧峰', ['乔峰']],
      ['乔峰', []],
    ])
  })

  it('brings back no name that the author has taken from a card', async () => {
    const { advance, read, integrate, rows } = await start({
      characters: [{ id: 'xiao', name: '萧峰', removedLabels: ['别名：慕容复'] }],
      propItems: [{ id: 'staff', name: '打狗棒', removedLabels: ['竹杖'] }],
    })
    read({
      characters: [seen('萧峰', { aliases: ['慕容复', '乔峰'] })],
      props: [seen('打狗棒', { aliases: ['竹杖', '绿玉杖'] })],
    })
    integrate()
    expect(advance().status).toBe('completed')
    const [tags, aliases] = [rows('SELECT tags_json FROM characters'), rows('SELECT aliases_json FROM prop_items')]
    expect([aliasesInTags(JSON.parse(String(tags))), JSON.parse(String(aliases))]).toEqual([['乔峰'], ['绿玉杖']])
  })

  it('takes no one for another because somebody calls both 师父', async () => {
    const characters = [
      { id: 'master', name: '师父', description: '悬崖上的剑客' },
      { id: 'xiao', name: '萧峰', tags: [{ label: '别名：掌门' }] },
    ]
    async function deliver(found: unknown) {
      const { advance, read, integrate, rows } = await start({ characters })
      read({ characters: [found] })
      integrate()
      expect(advance().status).toBe('completed')
      return rows("SELECT name FROM characters WHERE character_profile_json LIKE '%林晚推门%'").flat()
    }
    expect(await deliver(seen('鲁木匠', { aliases: ['师父'] }))).toEqual(['鲁木匠'])
    expect(await deliver(seen('掌门'))).toEqual(['掌门'])
    expect(await deliver(seen('师父'))).toEqual(['师父'])
  })

  it('knows a scene by the name that it had before the author renamed it', async () => {
    const sceneLocations = [{ id: 'inn', name: '悦来客栈', formerNames: ['客栈'] }]
    async function deliver(...names: string[]) {
      const { advance, read, integrate, rows } = await start({ sceneLocations })
      read({ scenes: names.map((name) => seen(name)) })
      integrate()
      expect(advance().status).toBe('completed')
      return rows('SELECT name FROM scene_locations ORDER BY rowid').flat()
    }
    expect([await deliver('客栈'), await deliver('客栈', '悦来客栈')]).toEqual([['悦来客栈'], ['悦来客栈', '客栈']])
  })

  it('takes no room for that of another house, and no key for the one of a safe', async () => {
    const house = (name: string) => ({ id: name, name })
    const room = (id: string, name: string, familyId?: string) => ({ id, name, familyId })
    async function deliver(topic: 'scenes' | 'props', card: UnknownCard, held: Parameters<typeof start>[0]) {
      const { advance, read, integrate, rows } = await start(held)
      read({ [topic]: [seen(card.name)] })
      integrate(() => [card])
      expect(advance().status).toBe('completed')
      const table = topic === 'scenes' ? 'scene_locations' : 'prop_items'
      return rows(`SELECT name FROM ${table} WHERE evidence_json LIKE '%林晚推门%'`).flat()
    }
    const rooms = {
      sceneFamilies: ['周家', '林家老宅'].map(house),
      sceneLocations: [
        room('1', '客厅', '周家'),
        room('2', '正厅', '林家老宅'),
        room('3', '渡口'),
        room('4', '听雨轩', '周家'),
      ],
    }
    const place = (name: string, family?: string, ...aliases: string[]) =>
      deliver('scenes', { name, family, aliases }, rooms)
    expect(await place('林家客厅', '林家老宅', '客厅')).toEqual(['林家客厅'])
    expect(await place('林家老宅正厅')).toEqual(['正厅'])
    expect(await place('林家老宅正厅', '林宅')).toEqual(['正厅'])
    expect(await place('听雨轩', '永宁侯府')).toEqual(['听雨轩'])
    expect(await place('渡口', '雾港')).toEqual(['渡口'])
    expect(await place('客厅')).toEqual(['客厅'])

    const propItems = [
      { id: 'k', name: '钥匙', description: '周叔的' },
      { id: 'l', name: '青灯', aliases: ['引路灯'] },
    ]
    const thing = (name: string, ...aliases: string[]) => deliver('props', { name, aliases }, { propItems })
    expect(await thing('保险柜钥匙', '钥匙')).toEqual(['保险柜钥匙'])
    expect(await thing('钥匙')).toEqual(['钥匙'])
    expect(await thing('引路灯')).toEqual(['青灯'])
  })

  it('calls the rooms of two houses what they are called', async () => {
    const { advance, read, integrate, rows } = await start()
    read({ scenes: [seen('林家客厅'), seen('周家客厅'), seen('周家前厅')] })
    const card = (family: string, alias: string) => ({ name: '客厅', family, aliases: [alias] })
    integrate(() => [card('林家', '林家客厅'), card('周家', '周家客厅'), card('周家', '周家前厅')])
    expect(advance().status).toBe('completed')
    const places = `SELECT f.name || s.name FROM scene_locations s JOIN scene_families f ON f.id = s.family_id ORDER BY 1`
    expect(rows(places).flat()).toEqual(['周家客厅（候选1）', '周家客厅（候选2）', '林家客厅'])
  })

  it('leaves out what the author has deleted, and says so, unless he takes it in again', async () => {
    const deleted = { characters: { 店小二: { name: '店小二', deletedAt: '2020-01-01T00:00:00.000Z' } } }
    async function deliver(takeBack: boolean, input?: Partial<JobInput>) {
      const { core, id, advance, read, integrate, claim, rows } = await start(
        { assetExtractionState: { deleted } },
        input,
      )
      read({ characters: [seen('店小二'), seen('林晚')] })
      claim('registry')({ kind: 'registry' })
      advance()
      const registry = core.registry(id)
      const characters = registry.characters.map((entry) => ({ ...entry, ignored: false }))
      if (takeBack) core.saveRegistry(id, { ...registry, characters })
      integrate()
      const warnings = advance().warnings?.map(({ message }) => message) ?? []
      return [
        rows('SELECT name FROM characters ORDER BY name').flat(),
        warnings.some((text) => text.includes('删除过的没有再写入：店小二')),
      ]
    }
    expect(await deliver(false)).toEqual([['林晚'], true])
    expect(await deliver(true)).toEqual([['店小二', '林晚'], false])
    expect(await deliver(false, { takesDeleted: true })).toEqual([['店小二', '林晚'], false])
  })

  it('goes on with a job that an earlier version stopped at a changed card', async () => {
    const { db, id, core, advance, read, integrate } = await start({ characters })
    read({ characters: [seen('甲')] })
    integrate()
    db.exec(`UPDATE decomp_units SET status = 'conflict', unit_json = json_set(unit_json, '$.status', 'conflict')
      WHERE kind = 'assets'`)
    expect(advance).toThrow('尚未完成')
    openJobDatabase(db.name).close()
    expect(advance().status).toBe('completed')
    expect(core.get(id).units['assets:characters:1']?.outputRefs).toMatchObject([{ entityId: '甲' }])
  })

  it('repairs only what the author has left alone, and leaves nothing of a deleted project', async () => {
    const { core, db, project, advance, read, integrate, rows } = await start()
    read({
      characters: ['甲', '乙', '丙'].map((name) => seen(name, { form: 'human' })),
      scenes: [seen('书房')],
      props: [seen('笔')],
    })
    integrate(({ topic }) => (topic === 'scenes' ? [{ name: '书房', family: '沈府' }] : []))
    advance()
    const nothing = { characters: [], scenes: [], props: [] }
    expect(core.repairAssets('p1')).toEqual({ ids: nothing, skipped: 0 })

    project.exec(`UPDATE characters SET tags_json = '[]'; UPDATE characters SET role = '手改' WHERE name = '乙';
      DELETE FROM characters WHERE name = '丙'`)
    expect(core.repairAssets('p1')).toMatchObject({ ids: { characters: [expect.any(String)] }, skipped: 1 })
    expect(rows("SELECT name FROM characters WHERE tags_json LIKE '%角色形态:human%'")).toEqual([['甲']])
    expect(core.repairAssets('p1')).toEqual({ ids: nothing, skipped: 1 })

    core.deleteProject('p1')
    expect(db.serialize().includes('林晚推门')).toBe(false)
  })
})

it.each([
  ['get', ['other'], '任务不属于本次运行'],
  ['deleteJob', ['job'], '不能调用'],
  ['openPackage', ['job', ['chunk:1', 'chunk:2']], '单元不在本次运行授权范围：chunk:2'],
  ['submit', [{ jobId: 'job', unitId: 'chunk:1', attemptId: 'old' }], '尝试不属于本次运行'],
  ['submit', [{ jobId: 'job', unitId: 'chunk:2', attemptId: 'own' }], '单元不在本次运行授权范围'],
  ['finishPackage', ['job', 'old'], '尝试不属于本次运行'],
])('an agent process may not call %s with %j', (method, args, refusal) => {
  const grant = { jobId: 'job', unitIds: ['chunk:1'], attemptIds: ['own'] }
  expect(() => authorizeCoreCall({ ...grant, phase: 'read' }, { method, args })).toThrow(refusal)
})
