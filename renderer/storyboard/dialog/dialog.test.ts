import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import type { ChapterRecord } from '@shared/chapters/types'
import type { CloudModelEntry } from '@shared/cloud/types'
import type { SkillScanEntry } from '@shared/skills/types'
import { STORYBOARD_OPTIONS_CONTRACT } from '@shared/storyboard/catalog'
import { normalizeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { normalizeStoryboardOptions, parseStoryboardOptionsSnapshot } from '@shared/storyboard/options'
import { AUTO_STORYBOARD_SKILL_ID, SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { aParallelDocument } from '@shared/testing/builders'
import { waitUntil } from '@tests/waits'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { OF_EQUAL_ORDER, OF_OTHER_SETTINGS } from '../made'
import type { SplitConfigConfirmPayload } from './confirm'
import { readScriptSplitPreferences, rememberScriptSplitPreferences } from './preferences'
import { DEFAULT_SETUP, initialSetup, type StoryboardSetup } from './setup'
import { useConfigDialog } from './use-config-dialog'
import { useDirectorChoices } from './use-director-choices'
import { useRunFacts } from './use-run-facts'

const told = vi.hoisted((): string[] => [])
vi.mock('naive-ui', () => {
  const tell = (text: string) => told.push(text)
  return { useMessage: () => ({ info: tell, warning: tell, success: tell, error: tell }) }
})

const KEY = 'vane-script-split-preferences'
beforeEach(() => {
  localStorage.clear()
  told.length = 0
})

test.each([
  ['没有 JSON', {}],
  ['{"storyboardDuration":"60","storyboardSegmentCount":0,"storyboardStyle":null,"storyboardWuxiEnabled":"yes"}', {}],
  ['{"storyboardWildCameraEnabled":true}', { wildCameraLevel: 'full' }],
  ['{"storyboardWildCameraEnabled":true,"storyboardWildCameraLevel":"accent"}', { wildCameraLevel: 'accent' }],
  [
    '{"storyboardSegmentCount":"unlimited","storyboardAutoSoftCheckEnabled":false}',
    { segmentCount: 'unlimited', autoSoftCheckEnabled: false },
  ],
])('the stored preferences %s open the dialog', (text, chosen) => {
  localStorage.setItem(KEY, text)
  expect(initialSetup(readScriptSplitPreferences('p1'))).toMatchObject({ ...DEFAULT_SETUP, ...chosen })
})

test('remembering one choice keeps the others, also those of another version', () => {
  localStorage.setItem(KEY, '{"storyboardDuration":"45","later":1}')
  rememberScriptSplitPreferences('p1', { wuxiEnabled: true })
  expect(JSON.parse(localStorage.getItem(KEY) ?? '')).toMatchObject({
    storyboardDuration: '45',
    storyboardWuxiEnabled: true,
    later: 1,
  })
})

test('a project opens with its own medium after work on another one, and a new one with the last choice', () => {
  rememberScriptSplitPreferences('comic', { productionMedium: 'comic-2d' })
  rememberScriptSplitPreferences('live', { productionMedium: 'live-action' })
  const media = ['comic', 'live', 'new'].map((id) => readScriptSplitPreferences(id).productionMedium)
  expect(media).toEqual(['comic-2d', 'live-action', 'live-action'])
})

test('a document opens as it was made, whatever is preferred', () => {
  const preferences = { duration: '15', style: 'q-expression', autoSoftCheckEnabled: false } as const
  const storyboardOptions = normalizeStoryboardOptions({ scriptSplitStoryboardDuration: '20' })
  expect(initialSetup(preferences, aParallelDocument({ storyboardOptions }))).toEqual({
    ...{ ...DEFAULT_SETUP, segmentCount: 5 },
    duration: '20',
  })
  expect(initialSetup(preferences, aParallelDocument({ storyboardDuration: '45' }))).toEqual({
    ...DEFAULT_SETUP,
    duration: '45',
  })
})

function startChoices(version = '1.16.0') {
  const creative = normalizeStoryboardCreativeConfig({ projectTone: '冷色' })
  return useDirectorChoices(shallowRef({ version }), { setup: DEFAULT_SETUP, creative })
}

test('a genre brings its recipe, and takes it away again only while nobody has changed it', () => {
  const choices = startChoices()
  choices.handleGenreChange('mystery')
  expect(choices.setup.value).toMatchObject({ wildCameraLevel: 'accent', emotionImpactLevel: 'restrained' })
  expect(choices.creative.value).toMatchObject({ genre: 'mystery', projectTone: '冷色' })
  choices.handleGenreChange('none')
  expect(choices.creative.value.modules).toEqual([])
  expect(choices.setup.value.emotionImpactLevel).toBe('off')

  choices.handleGenreChange('mystery')
  choices.toggleModule('flashback')
  choices.handleGenreChange('none')
  expect(choices.creative.value.modules).toContain('flashback')
  expect(told.at(-1)).toBe('当前有手动调整的模块，已为你保留。')

  choices.setAutoMatchGenreModules(false)
  const { modules } = choices.creative.value
  choices.handleGenreChange('comedy')
  expect(choices.creative.value).toMatchObject({ genre: 'comedy', modules })
})

test('a comic medium quickens the cut unless the author has set it', () => {
  const choices = startChoices('1.14.0')
  choices.handleProductionMediumChange('comic-3d')
  expect(choices.setup.value.shotPacing).toBe('fast-cut')
  choices.setStoryboardShotPacing('classic')
  choices.handleProductionMediumChange('comic-2d')
  expect(choices.setup.value.shotPacing).toBe('classic')
  choices.setStoryboardShotPacing('acting-long-take')
  expect(choices.setup.value.shotPacing).toBe('classic')
})

test('the word about the quick cut goes when a genre sets the pacing anew', () => {
  const choices = startChoices()
  choices.handleProductionMediumChange('comic-3d')
  expect(choices.pacingHint.value).not.toBe('')
  choices.handleGenreChange('mystery')
  expect(choices.setup.value.shotPacing).not.toBe('fast-cut')
  expect(choices.pacingHint.value).toBe('')
})

test('what an older skill cannot render is left out and named', () => {
  const choices = startChoices('1.12.0')
  choices.handleGenreChange('mystery')
  expect(choices.creative.value.modules).toEqual(['opening-3s-hook', 'identity-reveal'])
  expect(choices.recipeStatus.value).toBe(
    '已套用「悬疑推理」推荐配方。已跳过 信息差悬念、微表情演技、声音桥与声画对位。同步自动分镜 Skill v1.14.0 或更高版本后可用。',
  )
})

const SKILL: SkillScanEntry = {
  ...{ id: AUTO_STORYBOARD_SKILL_ID, name: '自动分镜', version: '1.16.0', path: '', scope: 'cloud', description: '' },
  ...{ category: 'writing', compatibility: 'native', compatibilityNote: '', source: '', referencesCount: 0 },
  ...{ enabled: true, required: false, invocationMode: 'explicit-only', tasks: [SCRIPT_SPLIT_TASK], stageIds: [] },
}
const MODEL: CloudModelEntry = {
  ...{ value: 'm', label: '模型' },
  writing: { protocol: 'chat-completions', supportsStreaming: true },
}

/** What the account offers can change after the opening. */
async function openDialog(setup: Partial<StoryboardSetup> = {}) {
  const account = { skills: [SKILL], storyboardOptionsContract: STORYBOARD_OPTIONS_CONTRACT, models: [MODEL] }
  const lists = {
    imageModels: [],
    videoModels: [],
    preferredModel: '',
    preferredImageModel: '',
    preferredVideoModel: '',
  }
  const { store } = await startStore(libraryOf(2), {
    scanProjectSkills: async () => ({ success: true, cloudSkills: [], ...account }),
    fetchDuskmereModels: async () => ({ success: true, result: { ...lists, models: account.models } }),
  })
  const confirmed: SplitConfigConfirmPayload[] = []
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  async function open() {
    await nextTick()
    const dialog = scope.run(() => useConfigDialog({ variant: 'split' }, (payload) => confirmed.push(payload)))!
    await waitUntil(() => !dialog.engine.isLoading.value)
    return dialog
  }
  const dialog = await open()
  dialog.choices.change(setup)
  return { store, account, dialog, confirmed, reopen: open }
}

test('the defaults start the only skill, and what it cannot render is kept in the project alone', async () => {
  const { store, account, dialog, confirmed } = await openDialog()
  dialog.choices.configure({ modules: ['flashback', 'spatial-blocking-protocol'] })
  account.skills = [{ ...SKILL, version: '1.14.0' }]
  dialog.range.concurrency.value = 2.7
  await dialog.handleConfirm()
  expect(told).toEqual(['本次跳过 多人站位调度。同步自动分镜 Skill v1.15.0 或更高版本后可用。'])
  expect(confirmed).toMatchObject([
    { mode: 'automatic-storyboard', modelKey: 'm', chapterIds: ['p1-c1'], targetMode: 'current', concurrency: 2 },
  ])
  const options = confirmed[0]?.storyboardOptions
  expect(parseStoryboardOptionsSnapshot(options)).toEqual(options)
  expect(options?.creative?.modules).toEqual(['flashback'])
  expect(store.currentProject?.storyboardCreative?.modules).toEqual(['flashback', 'spatial-blocking-protocol'])
})

test('a model that was chosen for storyboards stays, and otherwise they follow the one of the settings', async () => {
  const { store, account, dialog, reopen } = await openDialog()
  account.models = ['m', 'better', 'new'].map((value) => ({ ...MODEL, value }))
  await dialog.engine.refreshOptions()
  for (const [chosen, next] of [
    ['better', 'better'],
    ['m', 'new'],
  ] as const) {
    store.updateActiveAiProfileModel('m', 'manual')
    dialog.engine.selectedModelKey.value = chosen
    dialog.rememberStoryboardConfiguration()
    store.updateActiveAiProfileModel('new', 'manual')
    expect((await reopen()).engine.selectedModelKey.value).toBe(next)
  }
})

test('before a batch begins, its author reads which storyboards it makes anew, and buys none for new settings unasked', async () => {
  const { store, dialog } = await openDialog()
  const { range } = dialog
  const { outcome, episode } = useRunFacts(dialog)
  const [first, second, ...others] = store.chapters.map(({ id }) => id)
  function split(chapterId = '', text = '') {
    const made = { skillId: SKILL.id, modelKey: MODEL.value, storyboardDuration: DEFAULT_SETUP.duration }
    const of = { id: chapterId, chapterId, storyboardOptions: normalizeStoryboardOptions({}), ...sourceFieldsOf(text) }
    store.upsertChapterParallelDocument('p1', aParallelDocument({ ...made, ...of }))
  }
  split(first, '正文1')
  split(second, '以前的正文')
  range.targetMode.value = 'batch'
  await waitUntil(() => range.made.value.length > 0)
  expect(range.made.value).toMatchObject([{ reason: OF_OTHER_SETTINGS }])
  expect(range.episodes.value.map(({ id }) => id)).toEqual([second, ...others])
  expect(outcome.value).toMatchObject({
    text: expect.stringMatching('其中 1 集已有稿件，会被新稿取代，设置没变、剧本只改了几处的只重修那几段。$'),
    replaces: true,
  })

  // Whoever orders only what has been made, with other settings, wants it anew.
  range.requestedTaskCount.value = 1
  await nextTick()
  expect(range.episodes.value).toMatchObject([{ id: first }])
  range.skipped.value = [OF_EQUAL_ORDER, OF_OTHER_SETTINGS]
  expect([episode.value, range.targetIds()]).toEqual(['所选分集都不用重做', []])

  // What is planned but not written is not ordered, so it is not named.
  await store.ensureChapterBodyLoaded(second!)
  store.updateChapterContent('', second)
  range.requestedTaskCount.value = 2
  range.skipped.value = []
  expect(episode.value).toBe(`“${store.chapters[0]?.title}”`)
})

test('whose script has changed in one speech alone need not buy the whole storyboard', async () => {
  const { store, dialog } = await openDialog()
  const script = '林晚：谁在里面？\n周屿：是我。'
  const segments = ['谁在里面？', '是我。'].map((speech, at) => `<h2>视频编号 0${at + 1}</h2><p>“${speech}”</p>`)
  const made = {
    skillId: SKILL.id,
    storyboardDuration: DEFAULT_SETUP.duration,
    storyboardOptions: normalizeStoryboardOptions({}),
  }
  const [{ id: chapterId }] = store.chapters as [ChapterRecord]
  const document = { ...made, ...sourceFieldsOf(script), chapterId, modelKey: MODEL.value, content: segments.join('') }
  store.upsertChapterParallelDocument('p1', aParallelDocument(document))
  const changedBy = (text: string) => {
    store.updateChapterContent(text, chapterId)
    return useRunFacts(dialog).changed.value?.renewal
  }
  const longer = `${script}\n1-2 渡口 夜 外\n林晚：走。`
  expect([script, script.replace('是我', '是你'), longer].map(changedBy)).toEqual([undefined, [2], 'rest'])
})

test('a number of segments that nobody has chosen is held against the dialogue', async () => {
  const { store, dialog } = await openDialog()
  const note = async (lines: number) => {
    store.updateChapterContent('<p>林晚：船票我一直替你留着。</p>'.repeat(lines))
    await dialog.range.readTexts()
    return useRunFacts(dialog).dialogue.value
  }
  expect(await note(100)).toMatch(/估算约 10 段，现在定为 4 段，可能放不下全部台词。可以改片段数量$/)
  expect(await note(12)).toMatch(/估算约 2 段，现在定为 4 段$/)
  dialog.choices.change({ segmentCount: 'unlimited' })
  expect(await note(100)).toMatch(/估算约 10 段$/)
})

test('the dialogue of a batch is that of all its episodes', async () => {
  const { store, dialog } = await openDialog()
  const [first, second] = store.chapters
  const say = (id: string, lines: number) =>
    store.updateChapterContent('<p>林晚：船票我一直替你留着。</p>'.repeat(lines), id)
  say(first!.id, 12)
  say(second!.id, 100)
  dialog.range.targetMode.value = 'batch'
  dialog.range.requestedTaskCount.value = 2
  const { dialogue } = useRunFacts(dialog)
  await waitUntil(() => dialogue.value.includes('这 2 集'))
  expect(dialogue.value).toMatch(/估算每集约 2–10 段，现在定为 4 段，可能放不下全部台词/)
})

test('what was asked in words is there again: typed for the same order, or as the storyboards that it renews have it', async () => {
  const { store, dialog, reopen } = await openDialog()
  const words = '结尾停在她没接的电话上'
  dialog.userPrompt.value = words
  const again = await reopen()
  expect(again.userPrompt.value).toBe(words)
  again.range.targetMode.value = 'batch'
  expect(again.userPrompt.value).toBe('')
  store.selectChapter('p1-c2')
  const { userPrompt, choices } = await reopen()
  expect(userPrompt.value).toBe('')

  const holds = (chapterId: string, storyboardUserPrompt: string) => {
    const order = { skillId: SKILL.id, modelKey: MODEL.value, storyboardDuration: DEFAULT_SETUP.duration }
    const document = aParallelDocument({ ...order, id: chapterId, chapterId, storyboardUserPrompt })
    store.upsertChapterParallelDocument('p1', document)
  }
  holds('p1-c2', '多用远景')
  expect(userPrompt.value).toBe('多用远景')
  choices.change({ duration: '15' })
  expect(userPrompt.value).toBe('')

  store.selectChapter('p1-c1')
  const batch = await reopen()
  batch.range.targetMode.value = 'batch'
  expect(batch.userPrompt.value).toBe('')
  holds('p1-c1', '多用远景')
  expect(batch.userPrompt.value).toBe('多用远景')
  batch.userPrompt.value = words
  batch.range.targetMode.value = 'current'
  expect(batch.userPrompt.value).toBe(words)
})

type Account = Awaited<ReturnType<typeof openDialog>>['account']

test.each<[Partial<StoryboardSetup>, Partial<Account>, string]>([
  [{}, { skills: [] }, '所选 Skill 已不可用，请重新同步后再试。'],
  [{ wuxiEnabled: true }, {}, '当前自动分镜技能尚不支持完整武戏增强，请上传新版技能并同步后重试。'],
  [
    {},
    { storyboardOptionsContract: '{}' },
    '分镜界面与后台版本不同步，请保存后重启应用；已选配置会保留，无需重新勾选。',
  ],
  [
    { shotPacing: 'acting-long-take' },
    { skills: [{ ...SKILL, version: '1.14.0' }] },
    '演技长镜需要自动分镜 Skill v1.15.0 或更高版本，请先同步新版 Skill。',
  ],
  [{}, { models: [] }, '所选模型已下架或不再支持流式输出。'],
  [
    { duration: '45' },
    { skills: [{ ...SKILL, version: '1.15.0' }] },
    '45 秒分镜需要自动分镜 Skill v1.16.0 或更高版本，请先同步新版 Skill。',
  ],
])('with %o, an account of %o starts nothing', async (setup, change, reason) => {
  const { account, dialog, confirmed } = await openDialog(setup)
  Object.assign(account, change)
  await dialog.handleConfirm()
  expect([told, confirmed]).toEqual([[reason], []])
  expect(dialog.choices.setup.value).toMatchObject(setup)
})
