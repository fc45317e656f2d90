import type { Confirm, Question } from '@renderer/design/confirm'
import { payerChanges } from '@renderer/store/account-resets'
import { setSharedCloudSession } from '@renderer/store/cloud-session'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { PlatformApi } from '@shared/channels'
import type { PublicSession } from '@shared/cloud/types'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import type {
  PickedVideoFile,
  VideoAnalysisArchive,
  VideoAnalysisJob,
  VideoAnalysisJobFilter,
} from '@shared/video-analysis/types'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { keepPrompt, readKeptPrompt } from './prompt'
import { usePolling } from './use-polling'
import { useVideoArchives } from './use-video-archives'
import { useVideoKnowledge } from './use-video-knowledge'
import { useVideoSubmission } from './use-video-submission'
import { normalizeVideoModels } from './video-models'

const archive = (archiveId: string, fields: Partial<VideoAnalysisArchive> = {}): VideoAnalysisArchive => ({
  archiveId,
  name: `剧${archiveId}`,
  taskCount: 12,
  completedCount: 0,
  runningCount: 0,
  createdAt: '',
  updatedAt: '',
  isSystem: false,
  ...fields,
})

const job = (jobId: string, status = 'succeeded', originalName = `第${jobId}集.mp4`): VideoAnalysisJob => ({
  jobId,
  originalName,
  status,
  resultText: `${jobId} 的剧情`,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
})

const file = (fileName: string): PickedVideoFile => ({
  filePath: `/videos/${fileName}`,
  fileName,
  size: 9,
  mimeType: 'video/mp4',
})

const agree = async () => true

const listing = (jobs: VideoAnalysisJob[]) => ({ success: true, result: { jobs } }) as const

/** The archives "a" and "b", and what the author was told. */
async function open(members: Partial<PlatformApi> = {}) {
  const cloud = { archives: Promise.resolve([archive('a'), archive('b')]) }
  const fixture = await startStore(libraryOf(1), {
    listVideoAnalysisArchives: async () => ({ success: true, result: { archives: await cloud.archives } }),
    listVideoAnalysisJobs: async () => listing([]),
    ...members,
  })
  const toasts: string[] = []
  const show = (text: string) => toasts.push(text)
  const messages = { success: show, warning: show, error: show }
  const library = useVideoArchives()
  await library.loadArchives(messages)
  return { ...fixture, cloud, toasts, messages, library }
}

test('a list that was asked for before the author went on changes nothing', async () => {
  const asked: { filter: VideoAnalysisJobFilter; answer(jobs: VideoAnalysisJob[]): void }[] = []
  const { cloud, library, messages } = await open({
    async listVideoAnalysisJobs(text) {
      const jobs = deferred<VideoAnalysisJob[]>()
      asked.push({ filter: JSON.parse(text), answer: jobs.resolve })
      return listing(await jobs.promise)
    },
    createVideoAnalysisArchive: async () => ({ success: true, result: { archive: archive('new') } }),
  })
  const opened = [library.openArchive('a', messages), library.openArchive('b', messages)]
  library.statusFilter = 'failed'
  opened.push(library.refreshJobs(messages))
  for (const { filter, answer } of asked.toReversed()) answer([job(`${filter.archiveId} ${filter.status}`)])
  await Promise.all(opened)
  expect(library.jobs).toMatchObject([{ jobId: 'b failed' }])

  const late = deferred<VideoAnalysisArchive[]>()
  cloud.archives = late.promise
  const loaded = library.loadArchives()
  library.newArchiveName = ' 新剧 '
  await library.createArchive(messages)
  late.resolve([archive('a')])
  await loaded
  expect(library.selectedArchive).toMatchObject({ archiveId: 'new' })

  // Deleted on another machine.
  cloud.archives = Promise.resolve([archive('a')])
  await library.loadArchives()
  expect(library.selectedArchiveId).toBe('')
})

test('a list that could not be read is not told as empty', async () => {
  const answers = [{ success: false, error: '云端暂时没有应答' } as const, listing([job('1')])]
  const { library, messages } = await open({ listVideoAnalysisJobs: async () => answers.shift() ?? listing([]) })
  await library.openArchive('a', messages)
  expect([library.jobs.length, library.jobsFault]).toEqual([0, '云端暂时没有应答'])
  await library.refreshJobs()
  expect([library.jobs.length, library.jobsFault]).toEqual([1, ''])
})

test('another account sees nothing of the archives that were open', async () => {
  const session = (id: string) => ({ user: { id } }) as PublicSession
  onTestFinished(() => setSharedCloudSession(null))
  setSharedCloudSession(session('lin'))
  const { cloud, library, messages } = await open({ listVideoAnalysisJobs: async () => listing([job('1')]) })
  await library.openArchive('a', messages)
  const late = library.loadArchives()
  // The sign-in runs out, and the same author renews it.
  setSharedCloudSession(null)
  setSharedCloudSession(session('lin'))
  expect(library.jobs).toHaveLength(1)
  cloud.archives = Promise.resolve([archive('c')])
  setSharedCloudSession(session('shen'))
  expect([library.selectedArchiveId, library.jobs, library.archives]).toEqual(['', [], []])
  await late
  await expect.poll(() => library.archives).toMatchObject([{ archiveId: 'c' }])
})

test('videos stay picked until their jobs are made', async () => {
  const uploads = vi
    .fn<PlatformApi['createVideoAnalysisUploads']>()
    .mockResolvedValueOnce({ success: false, error: '02.mp4 上传到云端对象存储失败：HTTP 413' })
    .mockRejectedValueOnce(new Error(''))
  const submitted = vi.fn<PlatformApi['submitVideoAnalysisJobs']>(async () => listing([job('1', 'queued')]))
  const picks = [[file('01.mp4'), file('02.mp4')], [file('02.mp4')], [file('03.mp4')]]
  const { store, library, messages, toasts } = await open({
    createVideoAnalysisUploads: uploads,
    submitVideoAnalysisJobs: submitted,
    pickVideoFiles: async () => ({ success: true, files: picks.shift() ?? [] }),
  })
  const submission = useVideoSubmission()
  const names = () => submission.pickedFiles.map(({ fileName }) => fileName)
  const submit = () => submission.submitJobs(messages, agree)

  await submit()
  void library.openArchive('a', messages)
  await submit()
  await submission.pickFiles(messages)
  await submission.pickFiles(messages)
  const { prompt } = submission
  submission.prompt = ' \n'
  await submit()
  submission.prompt = prompt
  await submit()
  await submit()
  expect(toasts.splice(0)).toEqual([
    '请先创建并进入一个视频分析档案',
    '请先选择视频文件',
    '请输入提示词',
    '02.mp4 上传到云端对象存储失败：HTTP 413',
    '创建上传任务失败：未知错误',
  ])
  expect(submitted).not.toHaveBeenCalled()
  expect(names()).toEqual(['01.mp4', '02.mp4'])

  uploads.mockImplementationOnce(async (text) => {
    await submission.pickFiles(messages)
    submission.prompt = ''
    const { files } = JSON.parse(text)
    return { success: true, result: files.map((sent: PickedVideoFile) => ({ ...sent, objectKey: sent.fileName })) }
  })
  submission.selectedVideoModel = 'other'
  await submit()
  expect(toasts).toEqual(['已提交 1 个视频分析任务，结果会在右侧接收区自动出现'])
  expect(names()).toEqual(['03.mp4'])
  expect(JSON.parse(submitted.mock.calls[0]![0])).toMatchObject({
    archiveId: 'a',
    prompt,
    videoModelId: 'other',
    generateOptions: ['video_url'],
    files: [{ objectKey: '01.mp4' }, { objectKey: '02.mp4' }],
  })
  expect(store.appSettings).toMatchObject({ videoProvider: 'duskmere-cloud-video', videoModel: 'other' })

  void library.openArchive('b', messages)
  expect(names()).toEqual([])
  void library.openArchive('a', messages)
  expect(names()).toEqual(['03.mp4'])
})

test('a prompt outlasts its page before anything was submitted with it', async () => {
  await open()
  const prompt = '只记下每一集的反转。'
  useVideoSubmission().prompt = prompt
  await nextTick()
  await open()
  expect(useVideoSubmission().prompt).toBe(prompt)
})

test('in a browser nobody reads what another account has asked', () => {
  const signIn = (id: string) => setSharedCloudSession({ user: { id } } as PublicSession)
  onTestFinished(() => setSharedCloudSession(null))
  signIn('lin')
  keepPrompt('只记下每一集的反转。')
  signIn('shen')
  expect(readKeptPrompt()).toContain('单集剧情记录')
  signIn('lin')
  expect(readKeptPrompt()).toBe('只记下每一集的反转。')
})

test('a submission whose answer was lost is found among the jobs, and not made again', async () => {
  const made: VideoAnalysisJob[] = [job('old', 'succeeded', '01.mp4')]
  let isOnline = true
  const { library, messages, toasts } = await open({
    pickVideoFiles: async () => ({ success: true, files: [file('01.mp4')] }),
    createVideoAnalysisUploads: async () => ({ success: true, result: [] }),
    async submitVideoAnalysisJobs() {
      made.push(job('new', 'queued', '01.mp4'))
      isOnline = false
      return { success: false, error: '连接中断' }
    },
    listVideoAnalysisJobs: async () => (isOnline ? listing([...made]) : { success: false, error: '没有网络' }),
  })
  const submission = useVideoSubmission()
  await library.openArchive('a', messages)
  await submission.pickFiles(messages)
  await submission.submitJobs(messages, agree)
  await submission.submitJobs(messages, agree)
  isOnline = true
  await submission.submitJobs(messages, agree)
  expect(toasts).toEqual(['连接中断', '没有网络', '已提交 1 个视频分析任务，结果会在右侧接收区自动出现'])
  expect([made.length, submission.pickedFiles]).toEqual([2, []])
})

test('of a folder that is picked again, only the episodes that are new are paid for, unless the author wants all', async () => {
  const names = ['01.mp4', '02.mp4', '03.mp4', '04.mp4']
  const sent: string[][] = []
  const jobs = [
    job('1', 'succeeded', '01.mp4'),
    job('2', 'running', '02.mp4'),
    job('3', 'failed', '03.mp4'),
    { ...job('4', 'succeeded', '04.mp4'), resultText: '抱歉，我无法观看这个视频。' },
  ]
  const { library, messages } = await open({
    pickVideoFiles: async () => ({ success: true, files: names.map(file) }),
    listVideoAnalysisJobs: async () => listing(jobs),
    createVideoAnalysisUploads: async (text) => ({ success: true, result: JSON.parse(text).files }),
    async submitVideoAnalysisJobs(text) {
      sent.push(JSON.parse(text).files.map(({ fileName }: PickedVideoFile) => fileName))
      return listing([])
    },
  })
  const submission = useVideoSubmission()
  const submit = async (confirm: Confirm) => {
    await submission.pickFiles(messages)
    await submission.submitJobs(messages, confirm)
  }
  await library.openArchive('a', messages)
  await submit(async ({ content }) => content.includes('01.mp4、02.mp4的'))
  await submit(async ({ acceptOther }) => acceptOther?.() ?? false)
  await submit(async () => false)
  expect(sent).toEqual([['03.mp4', '04.mp4'], names])
  expect(submission.pickedFiles).toHaveLength(names.length)
})

test('a model is offered once, and one that the account does not list is not chosen', async () => {
  const line = { value: 'openai-compatible:line::Qwen3.6-Plus', label: '线路' }
  const other = { value: 'other', label: '别的' }
  expect(normalizeVideoModels([other, line, other]).map(({ value }) => value)).toEqual(['qwen3.6-plus', 'other'])

  const catalog = { models: [], preferredModel: '', imageModels: [], preferredImageModel: '', videoModels: [other] }
  const answers: Awaited<ReturnType<PlatformApi['fetchDuskmereModels']>>[] = [
    { success: true, result: { ...catalog, preferredVideoModel: 'other' } },
    { success: true, result: { ...catalog, preferredVideoModel: 'gone' } },
    { success: false },
    { success: true, result: { ...catalog, preferredVideoModel: 'qwen3.6-plus' } },
  ]
  await open({ fetchDuskmereModels: async () => answers.shift()! })
  const submission = useVideoSubmission()
  const chosen: unknown[] = []
  while (answers.length > 0) {
    const loaded = submission.loadVideoModels()
    if (answers.length === 0) submission.pickVideoModel('other')
    await loaded
    chosen.push([submission.selectedVideoModel, submission.videoModels.length])
  }
  expect(chosen).toEqual([
    ['other', 2],
    ['qwen3.6-plus', 2],
    ['qwen3.6-plus', 1],
    ['other', 2],
  ])
})

test('what another account has begun is not paid for by the one that comes after', async () => {
  const asked: string[] = []
  const answer = deferred<void>()
  const { store, library, messages, toasts } = await open({
    listVideoAnalysisJobs: async () => listing([job('1'), job('11')]),
    async generateAi({ task }) {
      asked.push(task)
      await answer.promise
      return { success: true, result: { nodeText: '情节' }, meta: normalizeAiRun({}) }
    },
  })
  await library.openArchive('a', messages)
  const organized = useVideoKnowledge().organizeResultsToKnowledge(messages)
  const stopped = vi.fn()
  const waiting = new Promise<void>(() => {})
  void store.runTrackedAiTask({ key: 'batch', kind: 'draft', label: '批量', onCancel: stopped }, () => waiting)
  const picture = { key: 'one', kind: 'cover', label: '一张图', isOneOrder: true, onCancel: () => expect.unreachable() }
  void store.runTrackedAiTask(picture, () => waiting)
  await expect.poll(() => asked).toHaveLength(1)
  payerChanges.call()
  answer.resolve()
  await organized
  expect([asked.length, toasts, stopped.mock.calls.length]).toEqual([
    1,
    [expect.stringContaining('登录的账号或团队换了')],
    1,
  ])
})

test('an archive goes once the author has agreed and the cloud has done it', async () => {
  const answers = [
    { success: false, error: '网络断开' },
    { success: true, result: { failedBatchCancelCount: 1 } },
  ] as const
  const left = [...answers]
  const { library, messages, toasts } = await open({ deleteVideoAnalysisArchive: async () => left.shift()! })
  const questions: string[] = []
  const accepted: unknown[] = []
  const confirm = async ({ content, accept }: Question) => {
    questions.push(content)
    accepted.push(await accept?.())
    return true
  }
  await library.requestDeleteArchive(archive('b', { isSystem: true }), messages, confirm)
  await library.requestDeleteArchive(archive('a'), messages, confirm)
  await library.requestDeleteArchive(archive('a', { runningCount: 2 }), messages, confirm)
  expect(questions).toEqual([
    '确认删除「剧a」吗？该档案和其中 12 个视频分析任务及结果记录将永久删除，无法恢复。已整理到本地拆书库的知识文档不受影响。',
    '确认删除「剧a」吗？该档案和其中 12 个视频分析任务及结果记录将永久删除，无法恢复。其中 2 个进行中任务会一并取消。已整理到本地拆书库的知识文档不受影响。',
  ])
  expect(accepted).toEqual([false, true])
  expect(toasts).toEqual(['网络断开', '已删除档案「剧a」；1 个云端批次未确认停止，不影响档案删除。'])
  expect(library.archives).toMatchObject([{ archiveId: 'b' }])
})

test('the page asks often while something is under way, never twice at once, and not after it was left', async () => {
  const archivesAsked = vi.fn()
  let jobs = Promise.resolve([job('1', 'running')])
  const jobsAsked = vi.fn(async () => listing(await jobs))
  const { library, messages } = await open({
    listVideoAnalysisJobs: jobsAsked,
    async listVideoAnalysisArchives() {
      archivesAsked()
      return { success: true, result: { archives: [archive('a')] } }
    },
  })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const page = effectScope()
  page.run(() => usePolling(library))
  const callsDuring = async (seconds: number) => {
    archivesAsked.mockClear()
    jobsAsked.mockClear()
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    return [archivesAsked.mock.calls.length, jobsAsked.mock.calls.length]
  }
  expect(await callsDuring(30)).toEqual([2, 0])
  await library.openArchive('a', messages)
  expect(await callsDuring(9)).toEqual([0, 3])

  const slow = deferred<VideoAnalysisJob[]>()
  jobs = slow.promise
  expect(await callsDuring(60)).toEqual([0, 1])
  slow.resolve([job('1')])
  expect(await callsDuring(30)).toEqual([0, 2])
  page.stop()
  expect(await callsDuring(60)).toEqual([0, 0])
})

test('episodes are filed also when the model refuses the block of their plot', async () => {
  const { store, library, messages, toasts } = await open({
    listVideoAnalysisJobs: async () => listing([job('1')]),
    generateAi: async () => ({ success: false, error: '模型拒绝了这次请求：抱歉，我无法处理这段内容。' }),
  })
  await library.openArchive('a', messages)
  await useVideoKnowledge().organizeResultsToKnowledge(messages)
  expect(store.knowledgeDocuments).toMatchObject([{ content: '1 的剧情' }])
  expect(toasts).toEqual([
    '已将 1 集按集数写入《剧a》拆书库，并生成 0 个 AI 情节块。',
    expect.stringContaining('模型拒绝了 1 个情节块'),
  ])
})

test('organising again replaces what came from the archive; a failure leaves it as it was, and no block is paid for twice', async () => {
  let jobs = [
    job('1'),
    job('2'),
    job('5'),
    ...['a', 'b', 'c', 'd'].map((name) => job(name, 'succeeded', `${name}.mp4`)),
  ]
  const blocks = [' 前两集 ', '第五集', '新的前两集']
  const { store, host, library, messages, toasts } = await open({
    listVideoAnalysisJobs: async () => listing(jobs),
    async generateAi({ context }) {
      const nodeText = blocks.shift()
      if (nodeText === undefined) return { success: false, error: '余额不足' }
      expect(context).toMatchObject({ projectId: '', projectTitle: '剧a', plotGranularity: 'ten' })
      return { success: true, result: { nodeText }, meta: normalizeAiRun({ id: 'run' }) }
    },
  })
  const organize = () => useVideoKnowledge().organizeResultsToKnowledge(messages)
  const filed = () => Object.fromEntries(store.knowledgeDocuments.map(({ id, content }) => [id, content]))
  await library.openArchive('a', messages)
  await organize()
  expect(toasts.splice(0)).toEqual([
    '已将 3 集按集数写入《剧a》拆书库，并生成 2 个 AI 情节块。',
    '当前缺少：3、4；未识别集数、未入库：d.mp4、c.mp4、b.mp4等',
  ])
  const [work] = store.referenceWorks
  store.upsertReferenceWork({ ...work!, metadata: { ...work!.metadata, remoteBookId: 'cloud-1' } })
  const id = (place: string) => `knowledge-${work!.id}-${place}`
  const first = {
    [id('episode-1')]: '1 的剧情',
    [id('episode-2')]: '2 的剧情',
    [id('episode-5')]: '5 的剧情',
    [id('ten-group-1')]: '前两集',
    [id('ten-group-2')]: '第五集',
  }
  expect(filed()).toEqual(first)

  jobs = [job('1'), { ...job('2'), resultText: '2 的新剧情' }]
  host.api.saveWorkspace.mockResolvedValueOnce({ success: false, error: '磁盘已满' })
  await organize()
  await organize()
  const kept = '已生成的情节块都留着，再整理一次只补其余的。'
  expect(toasts.splice(0)).toEqual([`磁盘已满。${kept}`, '已将 2 集按集数写入《剧a》拆书库，并生成 1 个 AI 情节块。'])
  const { [id('episode-5')]: _, [id('ten-group-2')]: __, ...left } = first
  expect(filed()).toEqual({ ...left, [id('episode-2')]: '2 的新剧情', [id('ten-group-1')]: '新的前两集' })
  await store.persistWorkspace()
  const deletions = host.storage.payload.__explicitCloudDeletes ?? []
  expect(deletions.map(({ entityId }) => entityId)).toEqual([id('episode-5'), id('ten-group-2')])
  expect(store.referenceWorks).toMatchObject([{ title: '剧a', metadata: { remoteBookId: 'cloud-1', plotOnly: true } }])

  jobs = [job('1'), job('5')]
  const before = filed()
  blocks.push('只有第一集')
  await organize()
  expect(toasts).toEqual([`余额不足。${kept}`])
  // For the next start.
  expect(localStorage.getItem('plotvane:unfiled-video-plot-blocks')).toContain('只有第一集')
  expect(filed()).toEqual(before)
  blocks.push('又是第五集')
  await organize()
  const unchanged = { [id('ten-group-1')]: '只有第一集', [id('ten-group-2')]: '又是第五集' }
  expect(filed()).toMatchObject(unchanged)

  jobs = [...jobs, job('9')]
  blocks.push('第九集')
  await organize()
  expect(filed()).toMatchObject({ ...unchanged, [id('ten-group-3')]: '第九集' })
})
