/*
 * Parses small storyboards and checks the ratio, the length and the warnings that come out.
 */
import { expect, test } from 'vitest'
import { parseStoryboardVideos } from './storyboard-videos'

test.each([
  ['画幅：竖屏 9:16', '9:16'],
  ['- **画幅比例**：9：16', '9:16'],
  ['**画幅：** 竖屏', '9:16'],
  ['画风：国漫｜画幅 16:9｜时长 15秒', '16:9'],
  ['画面比例：横版', '16:9'],
  ['画幅：竖屏　总时长：00:15', '9:16'],
  ['画幅：横竖屏都可以', undefined],
  ['手机竖屏直播的画面里，林晚身材比例匀称', undefined],
])('%s asks for %s', (head, ratio) => {
  // The framing stands before the first heading, so it counts for a video whose own text names
  // none.
  const { videos } = parseStoryboardVideos(`${head}\n\n## 视频编号 01｜雨夜\n林晚走下石阶。`)
  expect(videos[0]?.ratio).toBe(ratio)
})

test('a heading that tells only the length gives a length and no name', () => {
  const { videos } = parseStoryboardVideos('**第1段视频（15秒）**\n镜头1：林晚走下石阶。')
  expect(videos).toMatchObject([{ video: 1, title: '', duration: 15 }])
})

test('two segments that became one by a deleted heading are told', () => {
  // Each copy starts at second 0. Video 2 holds two of them and is told; video 1 holds one.
  const shots = '### 镜头01（0–3秒｜近景）\n- 0–3秒｜林晚推门。\n'
  const { warnings } = parseStoryboardVideos(`## 视频编号 01｜雨夜\n${shots}\n## 视频编号 02｜重逢\n${shots}\n${shots}`)
  expect(warnings).toEqual([expect.stringMatching(/^视频编号 2 里有两条从 0 秒开始的时间轴/)])
})
