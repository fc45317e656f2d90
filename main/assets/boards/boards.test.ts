import { expect, test } from 'vitest'
import type { Bitmap } from './bitmap'
import { findFourViewDividerRange } from './four-view'
import { resolveSceneNineGridShotCrop, validateSceneShotUpscaleBitmap } from './nine-grid'

function greys(width: number, height: number, greyAt: (x: number, y: number) => number): Bitmap {
  const bitmap = Uint8Array.from({ length: width * height * 4 }, (_, offset) =>
    greyAt((offset >> 2) % width, Math.floor((offset >> 2) / width)),
  )
  return { bitmap, width, height }
}

/** White lines of two pixels; those that run down end at `reach` of the height. */
function board({ width = 480, height = 270, columns = [160, 320], reach = 1 } = {}): Bitmap {
  const isOn = (lines: number[], index: number) => lines.includes(index) || lines.includes(index - 1)
  return greys(width, height, (x, y) => (isOn([90, 180], y) || (isOn(columns, x) && y < height * reach) ? 255 : 90))
}

test.each([
  [{}, 5, { rect: { x: 162, y: 92, width: 158, height: 88 } }],
  [{ reach: 0.75 }, 7, { rect: { x: 0, y: 182, width: 160, height: 88 } }],
  [{}, 2.5, { reason: '九宫格镜号必须是 1 到 9 的整数' }],
  [{ reach: 0.5 }, 1, { reason: '未检测到贯穿画面的 3×3 白色分隔线' }],
  [{ columns: [145, 335] }, 1, { reason: '九个画格尺寸不均等' }],
  [{ height: 280 }, 1, { reason: '九宫格不是 16:9 横版画幅' }],
  [{ width: 299 }, 1, { reason: '九宫格图片尺寸或像素数据无效' }],
])('the board %j, shot %d', (shape, shot, expected) => {
  expect(resolveSceneNineGridShotCrop(board(shape), shot)).toMatchObject(expected)
})

test('an upscaled shot may be further from 16:9 than a board', () => {
  expect(validateSceneShotUpscaleBitmap(greys(480, 280, () => 90))).toEqual({ valid: true })
  expect(validateSceneShotUpscaleBitmap(greys(480, 300, () => 90))).toMatchObject({ valid: false })
})

test.each([
  [[], { start: 200, end: 200 }],
  [[180, 183], { start: 180, end: 183 }],
  [[190, 209], { start: 190, end: 199 }],
])('the dark columns %j divide four views at %j', ([from = -1, to = -1], range) => {
  const image = greys(400, 40, (x) => (x >= from && x <= to ? 0 : 200))
  expect(findFourViewDividerRange(image, 'vertical')).toEqual(range)
})
