import { toAsciiDigits } from '@shared/text/unit-numbers'
import { collect, type Piece, type Pieces } from '../writing/completion'
import type { Upstream } from '../writing/upstream'
import { type Frame, takeFrames } from './frames'

const EPISODES = [
  {
    events:
      '暴雨夜，林晚拿着一封没有署名的信赶到渡口，船夫看见信封上的火漆，推说今晚不开船。她把三年前的旧船票拍在船头，船夫才松开缆绳。船到江心，对岸空了三年的宅子亮起一盏灯。',
    turn: '船夫收钱时只收一半，说另一半三年前有人替她付过。林晚从“找人的人”变成了“被等的人”。',
    hook: '灯下的人影抬起手，手腕上是林晚母亲下葬时戴的镯子。',
  },
  {
    events:
      '林晚推开宅门，桌上摆着两副碗筷，粥还冒着热气。管家沈叔拦住她，说宅子早已卖给周家。周家大小姐当众撕掉她的旧船票，逼她跪下捡；林晚不捡，只念出地契上的编号。',
    turn: '沈叔听见编号，当场改口叫她“小姐”。羞辱她的人，成了擅闯她家的人。',
    hook: '里屋传来咳嗽声，沈叔脸色煞白：“老爷三年前就死了。”',
  },
  {
    events:
      '林晚闯进里屋，床上没有人，只有一台反复播放咳嗽声的旧录音机。她从机盖里找到半张药方，落款是周家的私人医生。周家封住渡口，悬赏找她；船夫把她藏进货舱。',
    turn: '药方的日期比父亲的死期晚七天。“病故”不再成立，她要查的从下落变成了凶手。',
    hook: '货舱外有人敲了三下，是她和父亲小时候约定的暗号。',
  },
]

/** Answers the same for the same name. */
function sampleEpisode(name: string): string {
  const number = Number(/\d{1,9}/.exec(toAsciiDigits(name))?.[0] ?? 1)
  const { events, turn, hook } = EPISODES[(number + EPISODES.length - 1) % EPISODES.length]!
  return [
    `【示例】本地云没有连接能看画面的模型，没有看《${name}》；以下是一集短剧的示例分析，只用来试用流程。`,
    `本集事件：${events}`,
    `转折：${turn}`,
    `集尾钩子：${hook}`,
  ].join('\n\n')
}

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
