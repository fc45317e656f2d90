import { toAsciiDigits } from '@shared/text/unit-numbers'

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
export function sampleEpisode(name: string): string {
  const number = Number(/\d{1,9}/.exec(toAsciiDigits(name))?.[0] ?? 1)
  const { events, turn, hook } = EPISODES[(number + EPISODES.length - 1) % EPISODES.length]!
  return [
    `【示例】本地云没有连接能看画面的模型，没有看《${name}》；以下是一集短剧的示例分析，只用来试用流程。`,
    `本集事件：${events}`,
    `转折：${turn}`,
    `集尾钩子：${hook}`,
  ].join('\n\n')
}
