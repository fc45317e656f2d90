/*
 * Plays whole extraction runs against the engine, with a stored run that goes through JSON on each
 * read and write. A test starts a run, answers the steps that the engine hands out one after
 * another, and looks at the run in between or at its end. Replies pass through the same reader for
 * each task before they are accepted, so the tests write them as loosely shaped objects or plain
 * text. Pausing and resuming stand in for refusals, lost connections and changed chapters.
 */
import type { AssetExtractionStepContext } from '@shared/ai/tasks/extraction'
import { expect, it } from 'vitest'
import { readReply } from '../tasks/testing'
import type { AssetExtractionType } from '../types'
import type { AssetExtractionInput } from '../view'
import { ASSET_EXTRACTION_SOURCE_CHANGED_ERROR, AssetExtractionEngine } from './engine'
import type { AssetExtractionRun } from './types'

/**
 * Both chapters name the compass, but only the first has 林晚 and only the second 周叔, so a quotation
 * or a chunk's text shows which chapter it belongs to.
 */
const CHAPTERS = [
  { id: 'c1', title: '渡口', text: '林晚上了船，怀里揣着青铜罗盘。' },
  { id: 'c2', title: '空宅', text: '周叔开了门，也看见青铜罗盘。' },
]
const NOBODY = { complete: true }
/**
 * The default quotation occurs in the first chapter only; an entry that belongs to the second must
 * bring its own.
 */
const named = (name: string, snippet = '林晚上了船', more = {}) => ({ name, evidence: [{ snippet }], ...more })

function startRun(assetType: AssetExtractionType, input: Partial<AssetExtractionInput> = {}) {
  const stored = { json: '' }
  const engine = new AssetExtractionEngine({
    read: () => JSON.parse(stored.json),
    write: (run) => (stored.json = JSON.stringify(run)),
  })
  const key = ['p1', assetType] as const
  engine.start({ projectId: 'p1', assetType, mode: 'full', chapters: CHAPTERS, context: {}, ...input })

  /** Answers the next step, and tells what was asked. */
  function answer(reply: unknown) {
    // There must be a step left here; the end of a run is checked with `end`.
    const step = engine.next(...key)!
    engine.accept(...key, step.id, readReply(step.task, step.context, reply))
    // A step id starts with the chunk's UUID of 36 characters and a separator; the mark is what
    // follows.
    return { ...step, ...(step.context as AssetExtractionStepContext), mark: step.id.slice(37) }
  }
  function end() {
    // Asks for a step before reading the run, so the state returned is the one after the engine
    // had nothing more to give.
    expect(engine.next(...key)).toBeUndefined()
    return engine.get(...key)!
  }
  return { engine, key, stored, answer, end, view: () => engine.get(...key)! }
}

// No chapters at all, the same chapter id twice, and a choice that matches no chapter.
it.each([
  [{ chapters: [] }, '提取项目、类型或正文无效'],
  [{ chapters: [CHAPTERS[0]!, CHAPTERS[0]!] }, '提取正文无效'],
  [{ chapterIds: ['gone'] }, '没有需要提取的正文'],
])('refuses to start with %j', (input, error) => {
  expect(() => startRun('props', input)).toThrow(error)
})

it('takes characters through roster, batches and audit, asks again for the missing, and lists each once', () => {
  const { engine, key, answer, end, view } = startRun('characters')
  const roster = Array.from({ length: 9 }, (_, at) => named(`人${at}`))
  const first = answer({ characters: roster })
  const profiles = roster.map((entry) => ({ ...entry, description: '小传' }))
  // The nine names make batches of 8 and 1. The first answer covers five of eight, so the other
  // three are asked for as 2 and 1. 人7 is then left out of a batch of one, which cannot be split,
  // and is kept as the roster had it. The audit adds 船夫 and, not being saturated, is the only one.
  const steps = [profiles.slice(0, 5), profiles.slice(5, 7), [], profiles.slice(8), [named('船夫')]].map((characters) =>
    answer({ characters }),
  )
  expect(steps.map(({ mark, rosterCharacters }) => [mark, rosterCharacters?.length])).toEqual([
    ['profile:0', 8],
    ['profile:0:1', 2],
    ['profile:1:1', 1],
    ['profile:2', 1],
    ['coverage-audit:5', undefined],
  ])
  const { revision } = view()
  // A late answer to a step already answered changes nothing, not even the revision.
  expect(engine.accept(...key, first.id, { characters: [] }).revision).toBe(revision)

  const done = end()
  expect(done).toMatchObject({ status: 'completed', success: 1, processedChapters: [{}, {}] })
  // The zeros are 人7, whose profile never came, and 船夫, who was found only by the audit.
  expect(done.payload.characters.map(({ description }) => description === '小传')).toEqual(
    [...'1111111010'].map((flag) => flag === '1'),
  )
  // A result can be acknowledged only at its latest revision.
  expect(() => engine.acknowledge(...key, done.id, revision)).toThrow('提取结果已变化')
  const reviewed = engine.acknowledge(...key, done.id, done.revision)
  expect(reviewed).toMatchObject({ reviewPending: false, payload: { characters: [] } })
})

it('splits a saturated chunk, and gives each half what it proves', () => {
  const { answer, view } = startRun('characters')
  // The paragraph break nearest the middle lies between the chapters, so each half gets one of
  // them and the character quoted from it.
  answer({ complete: false, characters: [named('林晚'), named('周叔', '周叔开了门')] })
  // The half's own roster answer is empty, yet the character inherited from the split still leads
  // to a profile step.
  answer(NOBODY)
  expect(answer({ characters: [named('林晚')] })).toMatchObject({ chunkCount: 2, rosterCharacters: [{ name: '林晚' }] })
  answer(NOBODY)
  expect(view()).toMatchObject({ success: 1, total: 2, processedChapters: [{ chapterId: 'c1' }] })
  // 周叔 is listed before his half has been asked anything, because the inherited pass already
  // counts.
  expect(view().payload.characters.map(({ name }) => name)).toEqual(['林晚', '周叔'])
})

it('stops where nothing fits into an answer and nothing can be split, and goes on chapter by chapter', () => {
  const { engine, key, answer } = startRun('scenes')
  // Incomplete, without candidates and too short to split: the one case that blocks the run.
  answer({ complete: false })
  expect(engine.pause(...key)).toMatchObject({ status: 'paused', blocked: true, failed: 1 })
  expect(() => engine.resume(...key, CHAPTERS)).toThrow('请拆小正文后新建提取')
  // The third argument allows the chunk to be replaced by one for each chapter.
  expect(engine.resume(...key, CHAPTERS, true)).toMatchObject({ status: 'running', total: 2 })
})

it.each([['characters'], ['scenes'], ['props']] as const)(
  'reads the %s of a refused chunk chapter by chapter, and leaves out only the chapter that is refused again',
  (assetType) => {
    const { engine, key, answer, end, view } = startRun(assetType)
    const refuse = () => {
      engine.next(...key)
      expect(engine.pause(...key, '内容未通过审核').status).toBe('paused')
    }
    // The first refusal hits the one chunk with both chapters, the second only the chunk of the
    // first chapter. The next resume skips that one, and the step that follows reads the second
    // chapter alone.
    refuse()
    expect(view().failedChapters).toBe(2)
    engine.resume(...key, CHAPTERS, true)
    refuse()
    expect(view()).toMatchObject({ total: 2, failedChapters: 1 })
    engine.resume(...key, CHAPTERS, true)
    const { chunkText } = answer(assetType === 'props' ? '青铜罗盘：指路' : NOBODY)
    expect([chunkText?.includes('林晚'), chunkText?.includes('周叔')]).toEqual([false, true])
    expect(end()).toMatchObject({
      status: 'completed',
      units: [{ status: 'skipped' }, { status: 'completed' }],
      processedChapters: [{ chapterId: 'c2' }],
    })
    expect(() => engine.resume(...key, CHAPTERS, true)).not.toThrow()
  },
)

it('ends without the props of a chunk that keeps failing, whose chapters stay due', () => {
  const { engine, key, answer, end } = startRun('props')
  // Neither chapter mentions 玉玺, so both answers fail the check and the chunk is set aside.
  answer('玉玺：传国')
  answer('玉玺：传国')
  expect(end()).toMatchObject({ status: 'paused', failedChapters: 2 })
  // Resuming this way gives the chunk up: the run completes, but its chapters do not count as
  // processed.
  expect(engine.resume(...key, CHAPTERS, true)).toMatchObject({ status: 'running', failedChapters: 0 })
  expect(end()).toMatchObject({ status: 'completed', processedChapters: [], units: [{ status: 'skipped' }] })
})

it('folds a night into its place, and knows a ruin again whose profile rewords its state', () => {
  const { answer, end } = startRun('scenes')
  const ruin = { stateLabel: '火灾后废墟', isBaseState: false }
  const scene = (name: string, more = {}) => named(name, '林晚上了船', { familyName: '张家', ...more })
  // The night variant folds into the plain courtyard, which leaves two roster entries: the
  // courtyard and its ruin.
  answer({ scenes: [scene('张家院子'), scene('张家院子-夜晚'), scene('张家院子', { assetState: ruin })] })
  const described = [
    scene('张家院子', { description: '三间正房' }),
    scene('张家院子', { description: '焦梁', assetState: { ...ruin, timeState: '白天' } }),
  ]
  expect(answer({ scenes: described }).rosterScenes).toHaveLength(2)
  // The ruin goes by the state label of the roster, although its profile added a time of day.
  expect(answer(NOBODY).excludedSceneAssets).toContain('张家 / 张家院子 / 火灾后废墟')
  expect(end().payload.scenes.map(({ description }) => description)).toEqual(['三间正房', '焦梁'])
})

it('sets a prop chunk aside after two failed checks, and takes it up again', () => {
  const { engine, key, answer, end } = startRun('props')
  // The prop that passes is kept even though the other one fails.
  answer('青铜罗盘：指路\n\n玉玺：传国')
  answer('玉玺：传国')
  expect(end()).toMatchObject({ status: 'paused', failed: 1, processedChapters: [] })
  engine.resume(...key, CHAPTERS)
  // The mark is the number of passes so far. The failed name goes along with the new request.
  expect(answer('青铜罗盘：被周叔认出')).toMatchObject({
    mark: '2',
    propExtractionRetryIssues: expect.stringContaining('玉玺'),
  })
  // The compass from the first and the third answer is one prop with both descriptions.
  expect(end()).toMatchObject({
    failed: 0,
    rawPropCount: 2,
    payload: { props: [{ description: '指路\n\n被周叔认出' }] },
  })
})

it('leaves out of a gap-fill what the project has', () => {
  // Brackets and spaces do not hide that this is the same name.
  const { answer } = startRun('characters', { mode: 'gap-fill', context: { existingCharacterNames: ['《林 晚》'] } })
  answer({ characters: [named('林晚'), named('周叔')] })
  expect(answer(NOBODY).rosterCharacters).toMatchObject([{ name: '周叔' }])
})

it('goes on when what it reads is as it was, also after a pause in between', () => {
  const { engine, key } = startRun('props')
  const rewritten = CHAPTERS.map((chapter) => ({ ...chapter, text: chapter.text.replace('罗盘', '短剑') }))
  const inserted = [{ id: 'new', title: '第1章', text: '新写的一章。' }, ...CHAPTERS].map((chapter, at) => ({
    ...chapter,
    title: `第${at + 1}章`,
  }))
  engine.next(...key)
  expect(engine.pause(...key, '断网').units).toMatchObject([{ status: 'failed', error: '断网' }])
  // Another order, a missing chapter and altered words in a chapter that was read are each
  // refused.
  for (const changed of [CHAPTERS.toReversed(), CHAPTERS.slice(1), rewritten])
    expect(() => engine.resume(...key, changed)).toThrow(ASSET_EXTRACTION_SOURCE_CHANGED_ERROR)
  // The same rewrite is accepted once the replaced word is declared, the new one first and the old
  // one second.
  expect(engine.resume(...key, rewritten, false, [['短剑', '罗盘']])).toMatchObject({ status: 'running' })
  engine.pause(...key)
  // A chapter added in front and renumbered titles do not matter, since the text that was read is
  // unchanged.
  expect(engine.resume(...key, inserted)).toMatchObject({ status: 'running', blocked: undefined, failed: 0 })
})

it('finishes the scene description of a run from an earlier version', () => {
  const { engine, key, stored, answer, end } = startRun('scenes')
  // An empty roster finishes the only chunk, so the next step can come only from the visuals put
  // into the store below.
  answer(NOBODY)
  const [scene] = readReply('fulltext-scene-extract', {}, { scenes: [named('渡口')] }).scenes!
  const visuals: AssetExtractionRun['visuals'] = [
    { id: 'scene:v1:__named__:渡口:stable:base', scene: scene!, done: false },
  ]
  stored.json = JSON.stringify({ ...JSON.parse(stored.json), visuals })
  const step = engine.next(...key)!
  expect(step).toMatchObject({ task: 'scene-visual-description', context: { sceneName: '渡口' } })
  engine.accept(...key, step.id, { visualDescription: '栈桥' })
  // The chunk and the scene description each count as one success.
  expect(end()).toMatchObject({ success: 2, payload: { scenes: [{ visualDescription: '栈桥' }] } })
})
