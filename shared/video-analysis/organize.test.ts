import { expect, test } from 'vitest'
import { extractEpisodeNumberFromVideoFileName } from './episode-number'
import { plotSourceOfVideoGroup } from './knowledge'
import { organizeVideoAnalysisEpisodes } from './organize'
import type { VideoAnalysisJob } from './types'

test.each([
  ['第１２集.mp4', 12],
  ['第 003 集 终章.mov', 3],
  ['EP02.mp4', 2],
  ['Episode-7 final.mkv', 7],
  ['剧名 E05.mp4', 5],
  ['S01E05.mp4', 5],
  ['D:\\第3集\\01.mp4', 1],
  ['1080.mp4', undefined],
  ['2024.mp4', undefined],
  ['0000.mp4', undefined],
  ['剧名_1080p_05.mp4', 5],
  ['剧名_05_12.mp4', 5],
  ['短剧2024_3.mp4', 3],
  ['第1-2集.mp4', 2],
  ['12345.mp4', 5],
  ['第十二集.mp4', 12],
  ['归来 12 4K 60fps.mp4', 12],
  ['归来_12_h264.mp4', 12],
  ['第0集.mp4', undefined],
  ['第1080集.mp4', 1080],
  ['EP2024.mp4', 2024],
  ['预告片.mp4', undefined],
])('%s is episode %s', (fileName, episode) => {
  expect(extractEpisodeNumberFromVideoFileName(fileName)).toBe(episode)
})

const job = (jobId: string, originalName: string, fields: Partial<VideoAnalysisJob> = {}): VideoAnalysisJob => ({
  jobId,
  originalName,
  status: 'succeeded',
  resultText: `${jobId} 的剧情`,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
  ...fields,
})

const episodes = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => job(`j${from + index}`, `第${from + index}集.mp4`))

test.each([
  ['灯船1.mp4 灯船12.mp4 灯船12_(1).mp4', '1:灯船1 12:灯船12_(1)'],
  ['灯船_(3).mp4 灯船_(4).mp4', '3:灯船_(3) 4:灯船_(4)'],
  ['归来2_(1).mp4 归来2_(2).mp4 归来2_(3).mp4', '1:归来2_(1) 2:归来2_(2) 3:归来2_(3)'],
  ['第1集_下.mp4 第1集_上.mp4 02_路上.mp4', '1:第1集_上+第1集_下 2:02_路上'],
  ['第1集.mp4 第二季第1集.mp4 灯船S02E03.mp4', '1:第1集'],
])('of %s the episodes are %s', (names, expected) => {
  const jobs = names.split(' ').map((name, at) => {
    const updatedAt = `2026-01-0${at + 1}T00:00:00.000Z`
    return job(name, name.replaceAll('_', ' '), { resultText: name.replace('.mp4', ''), updatedAt })
  })
  const refusals = ['抱歉，我无法查看视频内容。', '我是文本模型，无法观看视频。', '您上传的视频无法识别，请重新上传。']
  const refused = refusals.map((resultText) => job(resultText, '第1集.mp4', { resultText, updatedAt: '2026-02-01' }))
  const found = organizeVideoAnalysisEpisodes([...jobs, ...refused])
  const told = found.episodes.map(
    ({ episodeNumber, resultText }) => `${episodeNumber}:${resultText.replace('\n\n', '+')}`,
  )
  expect(told.join(' ')).toBe(expected)
})

test('the newest result of an episode counts, and what is doubtful is told', () => {
  const found = organizeVideoAnalysisEpisodes([
    job('old', '第3集.mp4'),
    job('new', 'EP03.mp4', { updatedAt: '2026-01-02T00:00:00.000Z' }),
    job('undated', '03.mp4', { updatedAt: 'gestern' }),
    job('a', '01.mp4'),
    job('failed', '02.mp4', { status: 'failed' }),
    job('blank', '02.mp4', { resultText: ' ' }),
    job('unseen', '09.mp4', { resultText: '抱歉，我无法查看视频内容。' }),
    job('seen later', '01.mp4', { resultText: '我是文本模型，无法观看视频。' }),
    job('pictures', '04.mp4', {
      resultText:
        '抱歉，我无法直接观看视频，但根据您提供的24张画面整理如下：林晚深夜渡江，船夫拒绝开船，她拿出旧船票，对岸的宅子亮起一盏灯。',
    }),
    job('b', '花絮.mp4'),
    job('c', '花絮.mp4'),
  ])
  expect(found).toMatchObject({
    episodes: [{ jobId: 'a' }, { jobId: 'new', fileName: 'EP03.mp4' }, { jobId: 'pictures' }],
    unrecognizedFileNames: ['花絮.mp4'],
    untoldFileNames: ['09.mp4'],
    duplicateEpisodeNumbers: [3],
    missingEpisodeNumbers: [2],
  })
})

test.each([
  [episodes(3, 25), ['3-12', '13-22', '23-25']],
  [
    [...episodes(8, 20), ...episodes(1, 6)],
    ['1-6', '8-17', '18-20'],
  ],
  [[], []],
])('plot blocks follow the runs of the episodes', (jobs, expected) => {
  const { groups } = organizeVideoAnalysisEpisodes(jobs)
  expect(groups.map(({ startEpisode, endEpisode }) => `${startEpisode}-${endEpisode}`)).toEqual(expected)
})

test('a block is made from at most 60000 characters, and says when that is not all', () => {
  const head = '【第001集｜01.mp4】\n'
  const sourceOf = (length: number) => {
    const { groups } = organizeVideoAnalysisEpisodes([job('a', '01.mp4', { resultText: '剧'.repeat(length) })])
    return plotSourceOfVideoGroup(groups[0]!)
  }
  const most = 60_000 - head.length
  expect(sourceOf(most)).toBe(head + '剧'.repeat(most))
  expect(sourceOf(most + 1)).toBe(
    `${head}${'剧'.repeat(most)}\n\n【系统截断说明】本情节块的分析结果过长，已截取前 60000 字；缺失信息请写“分析结果未明确”。`,
  )

  const long = episodes(1, 3).map((each) => ({ ...each, resultText: each.jobId.repeat(500) }))
  const source = plotSourceOfVideoGroup(organizeVideoAnalysisEpisodes(long).groups[0]!, 900)
  expect(source.length).toBeLessThanOrEqual(900)
  expect(source).toMatch(/第001集.*j1j1j1.*第003集.*j3j3j3/s)
})
