// A repaired segment is told by the present script, and its clip is ordered with what still holds.
import { parseStoryboardVideos, wholePromptOf } from '@shared/canvas/storyboard-videos'
import { expect, it } from 'vitest'
import { withOwnLocks } from './segment-header'

const STORYBOARD = `# 自动分镜
## 视觉与连续性锁定
载体：真人实拍质感

| 对象 | 固定状态 |
| --- | --- |
| 全片 | 白天 |

## 视频编号 01｜码头
场景：码头
人物：林晚

### 镜头01（0–3秒｜近景）
- 0–3秒｜林晚走来。
`
const SECOND = STORYBOARD.slice(STORYBOARD.indexOf('## 视频')).replace('01｜', '02｜').replace('走来', '提灯走来')
const promptsOf = (text: string) => parseStoryboardVideos(text).videos.map(wholePromptOf)

it('only the segment that was made anew is free of what the storyboard fixed for the old script', () => {
  const [first, second] = promptsOf(STORYBOARD + withOwnLocks(SECOND))
  expect(first).toMatch(/真人实拍[\s\S]*固定状态：全片：白天/)
  expect(second).toMatch(/^载体：真人实拍质感\n\n[\s\S]*固定状态：以本段所写为准\n\n### 镜头01/)
  expect(second).not.toContain('白天')
})

it('what the new segment fixes itself stands', () => {
  const own = SECOND.replace('人物：林晚\n', '人物：林晚\n固定状态：夜里，林晚左手提灯\n')
  expect(withOwnLocks(own)).toBe(own)
  expect(promptsOf(STORYBOARD + own)[1]).not.toContain('白天')
})
