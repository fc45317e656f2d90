import { execFileSync } from 'node:child_process'
import { findFfmpegTools } from '@main/support/ffmpeg'
import { parseStoryboardBlockingMap } from '@shared/storyboard/blocking-map'
import sharp from 'sharp'
import { describe, expect, test, vi } from 'vitest'
import { buildBlockingMapMarks } from './blocking-marks'
import { buildFilterAnnotationGraph } from './filter-graph'
import { rasterizeAnnotatedImageBytes } from './rasterize'

// What ends a tool that hangs would end a sound one on a busy machine.
vi.mock('node:child_process', async (load) => {
  const { promisify } = await import('node:util')
  const real = await load<typeof import('node:child_process')>()
  const run = promisify(real.execFile)
  const unhurried = (file: string, args: string[], options: object) => run(file, args, { ...options, timeout: 0 })
  return { ...real, execFile: Object.assign(() => {}, { [promisify.custom]: unhurried }) }
})

const tools = await findFfmpegTools(process.env)
const ground = sharp({ create: { width: 480, height: 240, channels: 3, background: '#000080' } })
const points = (...pairs: [unknown, unknown][]) => pairs.map(([x, y]) => ({ x, y }))
const FRAME = { tool: 'rectangle', points: points([0.25, 0.25], [0.75, 0.75]), color: 'red,movie=/etc/passwd' }

async function aPicture(format: 'png' | 'jpeg' | 'webp' | 'gif' | 'avif' | 'bmp'): Promise<string> {
  const bytes =
    format === 'bmp'
      ? execFileSync(
          tools.ffmpeg,
          '-v error -f lavfi -i color=navy:480x240 -frames:v 1 -c:v bmp -f image2pipe -'.split(' '),
        )
      : await ground.clone().toFormat(format).toBuffer()
  return `data:image/${format};base64,${bytes.toString('base64')}`
}

describe.each(['svg', 'filters'] as const)('the %s renderer', (renderer) => {
  const render = (source: string, marks: unknown[]) =>
    rasterizeAnnotatedImageBytes(source, marks, { ...tools, renderer })

  test.each(['png', 'jpeg', 'webp', 'gif', 'bmp', 'avif'] as const)(
    'draws on %s, in the default colour for one that is filter text',
    async (format) => {
      const drawn = sharp(await render(await aPicture(format), [FRAME]))
      const onFrame = await drawn.extract({ left: 120, top: 120, width: 1, height: 1 }).removeAlpha().raw().toBuffer()
      expect(onFrame.toString('hex')).toBe('ff3b30')
    },
  )

  test.each(['jpeg', 'png'] as const)('draws on a turned %s photograph as it is shown', async (format) => {
    const photo = await ground.clone().withMetadata({ orientation: 6 }).toFormat(format).toBuffer()
    const drawn = sharp(await render(`data:image/${format};base64,${photo.toString('base64')}`, [FRAME]))
    const onFrame = await drawn.extract({ left: 60, top: 300, width: 1, height: 1 }).removeAlpha().raw().toBuffer()
    expect(onFrame.toString('hex')).toBe('ff3b30')
  })

  test('a label takes the share of a large picture that it has in the preview', async () => {
    const labelled = async (width: number, shownWidth: number) => {
      const source = ground.clone().resize(width, width / 2)
      const text = { tool: 'text', points: points([0.1, 0.5]), color: '#ffffff', text: '林岚' }
      const dataUrl = `data:image/png;base64,${(await source.png().toBuffer()).toString('base64')}`
      const drawn = await rasterizeAnnotatedImageBytes(dataUrl, [text], { ...tools, renderer, shownWidth })
      const { info } = await sharp(drawn).trim({ background: '#000080' }).toBuffer({ resolveWithObject: true })
      return info.width / width
    }
    expect(await labelled(2400, 300)).toBeCloseTo(await labelled(300, 300), 1)
  })

  test('writes Chinese as characters, not as boxes, whatever else the label holds', async () => {
    const source = await aPicture('png')
    const label = (name: string) =>
      render(source, [{ tool: 'text', points: points([0.1, 0.5]), text: `${name}\0<&'%{pts}:` }])
    expect((await label('林岚')).equals(await label('周叔'))).toBe(false)
  })
})

test.each([
  ['data:image/svg+xml;base64,AAAA', '暂不支持标注 SVG+XML 图片'],
  [
    `data:image/png;base64,${btoa("ffconcat version 1.0\nfile 'source.png'")}`,
    '无法读取站位图底图尺寸，请选择有效图片',
  ],
])('what is no picture is refused: %s', async (source, error) => {
  await expect(rasterizeAnnotatedImageBytes(source, [FRAME], tools)).rejects.toThrow(error)
})

test('two renders run and eight wait; a failure frees its place', async () => {
  const attempt = () => rasterizeAnnotatedImageBytes('broken', [], tools).catch(({ message }) => message)
  const errors = await Promise.all(Array.from({ length: 11 }, attempt))
  expect(errors.indexOf('标注图片任务队列已满，请稍后重试')).toBe(10)
  expect(await attempt()).toBe('原图数据格式无效，无法保存标注图片')
})

test('no filter is made from a coordinate that is no number, and too many boxes are refused', () => {
  const injected = { tool: 'arrow', points: points([0, 0], ['1,movie=x', 1]) }
  expect(buildFilterAnnotationGraph(480, 240, [injected, { ...FRAME, tool: 'circle' }]).graph).toBe('format=rgb24')
  const scribble = { tool: 'pen', points: Array.from({ length: 41 }, (_, index) => ({ x: index % 2, y: index % 2 })) }
  expect(() => buildFilterAnnotationGraph(480, 240, [scribble])).toThrow('站位图标注过密')
})

describe('a blocking map', () => {
  test('is read from a segment, and no label lies on the furniture', () => {
    const layout = parseStoryboardBlockingMap(
      '- **站位坐标：** 林岚(0.5, .5, 面向左上)；周叔（1，0，下）。\n**家具坐标**: 长桌（0.7，0.7，0.3，0.3）\n镜头1',
    )
    expect(layout).toEqual({
      characters: [
        { name: '林岚', x: 0.5, y: 0.5, facing: '左上' },
        { name: '周叔', x: 1, y: 0, facing: '下' },
      ],
      furniture: [{ name: '长桌', min: { x: 0.3, y: 0.3 }, max: { x: 0.7, y: 0.7 } }],
    })
    const marks = buildBlockingMapMarks(layout)
    const table = marks.find(({ tool, color }) => tool === 'rectangle' && color === '#94a3b8')!
    expect(marks.find(({ text }) => text === 'C1 林岚')!.points[0]!.y - 0.045).toBeGreaterThan(table.points[1]!.y)
  })

  test.each([
    ['家具坐标：无', '缺少站位坐标'],
    ['站位坐标：甲（1.2，0，上）', '站位坐标格式无效'],
    ['站位坐标：甲（少年）（0，0，上）', '站位坐标格式无效'],
    ['站位坐标：甲（0，0，上） 甲（1，1，下）', '站位坐标包含重复人物'],
    ['站位坐标：甲（0，0，上）\n家具坐标：桌（0.2，0.2，0.2，0.4）', '家具「桌」的矩形面积必须大于零'],
    [`站位坐标：甲（0，0，上）\n家具坐标：${'凳（0，0，0.1，0.1）'.repeat(25)}`, '家具坐标最多支持 24 项'],
    ['站位坐标：甲（0，0，上）\n家具坐标：地毯（0，0，1，1）', '站位图空间不足，无法放置「甲」标签'],
  ])('is refused for %s', (text, error) => {
    expect(() => buildBlockingMapMarks(parseStoryboardBlockingMap(text))).toThrow(error)
  })
})
