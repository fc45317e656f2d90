import { expect, test } from 'vitest'
import { sceneNameOf } from './use-blocking-map'

test.each([
  ['## 视频编号 05\n  - **场景**：渡口仓库 \n人物：林晚', '渡口仓库'],
  ['**场景：** 渡口\n场景：码头', '渡口'],
  ['## 视频编号 05\n画面里的场景：不算', '视频05'],
])('the scene of %j is %s', (text, name) => {
  expect(sceneNameOf(text, 5)).toBe(name)
})
