// Sample answers for the canvas's assistants, made from the story or the prompt that they were given.
import { NOT_A_MODEL } from './sample-cards'

/**
 * Used in rotation when more scenes are asked for than there are shots.
 */
const SHOTS = [
  { cameraAngle: '大远景，高机位', cameraMovement: '缓慢推近', lighting: '雨夜冷光，对岸一点暖灯', mood: '不安' },
  { cameraAngle: '中景，平视', cameraMovement: '跟随', lighting: '船头提灯的侧光', mood: '戒备' },
  { cameraAngle: '特写，低机位', cameraMovement: '静止', lighting: '灯焰在脸上晃动', mood: '震动' },
]

const afterLabel = (prompt: string, label: string) => new RegExp(`^${label}：(.*)$`, 'm').exec(prompt)?.[1] ?? ''

/** The story, sentence by sentence, in as many scenes as were asked for. */
function scenes(prompt: string): string {
  // A prompt that states no number gets one scene.
  const count = Number(/生成恰好 (\d+) 个/.exec(prompt)?.[1] ?? 1)
  // Each sentence keeps its closing mark: "雨停了。灯亮了！" gives two. With two sentences and five
  // scenes, the fourth takes the second sentence and the first shot. An empty story falls back to
  // the stock sentence.
  const sentences = afterLabel(prompt, '故事').match(/[^。！？]+[。！？]*/g) ?? ['渡口亮起一盏灯。']
  const names = [...prompt.matchAll(/^- @([^:：\n]+)/gm)].map(([, name = '']) => name)
  return JSON.stringify({
    styleAnchor: '【示例】写实电影质感，冷青色调',
    characterDNA: Object.fromEntries(names.map((name) => [name, '【示例】青布长衫，右手戴一枚旧银戒'])),
    scenes: Array.from({ length: count }, (_, index) => ({
      ...SHOTS[index % SHOTS.length],
      sceneNumber: index + 1,
      description: `【示例】${sentences[index % sentences.length]}`,
    })),
  })
}

/**
 * For canvas-prompt, the text after the last "原文：" line comes back unchanged with a sample line
 * below it.
 */
export const CANVAS_SAMPLES: Record<string, (prompt: string) => string> = {
  'canvas-storyboard-brainstorm': () =>
    `【示例】雨夜，林晚带着一封没有署名的信赶到渡口。船到江心，对岸空了三年的宅子亮起一盏灯。灯下的人抬起手，腕上是她母亲下葬时戴的镯子。${NOT_A_MODEL}`,
  'canvas-storyboard-optimize': (prompt) => `【示例】${afterLabel(prompt, '原始故事')}`,
  'canvas-storyboard-scenes': scenes,
  'canvas-prompt': (prompt) =>
    `${prompt.slice(prompt.lastIndexOf('原文：\n') + '原文：\n'.length)}\n【示例】中景平视，侧逆光勾出轮廓，空气里有薄雾。`,
}
