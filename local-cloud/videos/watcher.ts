import { collect, type Piece, type Pieces } from '../writing/completion'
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

/** A shorter beginning tells no episode. */
const SHORTEST_BEGINNING = 200

const BROKEN = 'broken'
/** What became of an answer that has no end. */
const ENDINGS: Record<string, string> = {
  length: '回答到达模型的长度上限，没有写完。',
  content_filter: '回答被模型服务的内容审核截断，没有写完。',
  [BROKEN]: '与模型服务的连接中断，没有写完。',
}

/** What has come before the line broke is paid for, and the video is gone by now. */
async function* untilBroken(pieces: Pieces, signal: AbortSignal): AsyncGenerator<Piece> {
  let length = 0
  try {
    for await (const piece of pieces) {
      if (piece.kind === 'text') length += piece.delta.length
      yield piece
    }
  } catch (error) {
    signal.throwIfAborted()
    if (length < SHORTEST_BEGINNING) throw error
    yield { kind: 'end', finishReason: BROKEN }
  }
}

/** Shows still pictures to a model that sees. */
function createModelWatcher(upstream: Upstream, model: string): Watcher {
  return async ({ file, name, prompt }, signal) => {
    const frames = await takeFrames(file, signal)
    const text = `${instructions(name, frames)}\n\n${prompt}`
    const content = [{ type: 'text', text }, ...frames.flatMap(toParts)]
    const request = { messages: [{ role: 'user', content }], stream: true }
    const answer = await collect(untilBroken(await upstream.complete(request, signal), signal))
    if (!answer.text.trim()) throw new Error('模型没有给出分析，请确认它能看图片')
    const ending = ENDINGS[answer.finishReason] ?? ''
    return `${answer.text.trim()}\n\n（${ending}以上由 ${model} 依据 ${frames.length} 张画面和其中的字幕写成，没有听声音。）`
  }
}

export function createWatcher(upstream?: Upstream, model = '自备模型'): Watcher {
  return upstream ? createModelWatcher(upstream, model) : async ({ name }) => sampleEpisode(name)
}
