import { collect } from '../writing/completion'
import type { Upstream } from '../writing/upstream'
import { type Frame, takeFrames } from './frames'
import { sampleEpisode } from './sample-episode'

export interface Video {
  file: string
  name: string
  prompt: string
}

/** Answers an account of one video. */
export type Watcher = (video: Video, signal: AbortSignal) => Promise<string>

function clock(seconds: number): string {
  const [minutes, rest] = [Math.floor(seconds / 60), Math.floor(seconds % 60)]
  return `${minutes}:${String(rest).padStart(2, '0')}`
}

const instructions = (name: string, frames: Frame[]) =>
  `下面是视频《${name}》按时间先后均匀截取的 ${frames.length} 张画面，每张之前标着它的时刻。你看不到完整视频，也听不到声音：只依据画面里的人物、动作、场景和字幕作答，两张画面之间只作稳妥的推断；看不出来的写明“画面中看不出”，不要编造台词、人名和情节。`

const toParts = ({ at, jpeg }: Frame) => [
  { type: 'text', text: clock(at) },
  { type: 'image_url', image_url: { url: `data:image/jpeg;base64,${jpeg.toString('base64')}` } },
]

/** Shows still pictures to a model that sees. */
function createModelWatcher(upstream: Upstream, model: string): Watcher {
  return async ({ file, name, prompt }, signal) => {
    const frames = await takeFrames(file, signal)
    const text = `${instructions(name, frames)}\n\n${prompt}`
    const content = [{ type: 'text', text }, ...frames.flatMap(toParts)]
    const request = { messages: [{ role: 'user', content }], stream: true }
    const answer = await collect(await upstream.complete(request, signal))
    if (!answer.text.trim()) throw new Error('模型没有给出分析，请确认它能看图片')
    const ending = answer.finishReason === 'length' ? '回答到达模型的长度上限，没有写完。' : ''
    return `${answer.text.trim()}\n\n（${ending}以上由 ${model} 依据 ${frames.length} 张画面和其中的字幕写成，没有听声音。）`
  }
}

export function createWatcher(upstream?: Upstream, model = '自备模型'): Watcher {
  return upstream ? createModelWatcher(upstream, model) : async ({ name }) => sampleEpisode(name)
}
