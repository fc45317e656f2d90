// What a model server's refusal means to the author, and which setting helps.
import { filterRefusal } from '@shared/ai/refusal'
import { REMEDY } from '@shared/ai/remedy'
import { cutText } from '@shared/values'
import type { SettingNames } from './upstream-options'

const LONGEST_QUOTE = 300

interface Complaint {
  /** 200 when the refusal came as an answer. */
  status: number
  said: string
  /** The address that was asked. */
  endpoint: string
  retryAfterMs?: number
  /** The request had tools, which this server does not take. */
  lacksTools?: boolean
}

/** What the model is asked for. */
export type ServiceKind = 'text' | 'image' | 'speech' | 'video'

export const SERVICE_NAMES: Record<ServiceKind, string> = {
  text: '模型服务',
  image: '图片模型服务',
  speech: '语音模型服务',
  video: '视频模型服务',
}
const INTERFACES: Record<ServiceKind, string> = { text: '对话', image: '作图', speech: '语音', video: '视频' }

interface Cause {
  /** Looked for in the status and what was said. */
  signs: RegExp
  /** Stands for the status that the server did not give. */
  status: number
  /** The server's own status would say that the line is at fault. */
  isCertain?: true
  /** A sentence on what is wrong, and one on what to do. */
  explain(complaint: Complaint, settings: SettingNames, kind: ServiceKind): string
}

/** The settings are read at the start only. */
const checkSetting = (name: string) => `${REMEDY}请检查 .env 中的 ${name}，改好后重新启动软件`

/** Several servers call no tools until they are told to at their start. */
const TOOLS_REFUSED =
  /(?:not|n't) support (?:\w+ ){0,3}(?:tool|function)s?\b|\b(?:tool|function)s?\b[\w ]*(?:(?:is|are) (?:not|un)|requires? )|\bno [\w ]+ supports? (?:tool|function)|不支持.{0,6}(?:工具|函数)/i

/** Pictures as such, not their format or size. */
const PICTURES_REFUSED =
  /(?:not|n't) support (?:\w+ ){0,2}(?:images?|image_url|vision|multi-?modal)\b(?! (?:format|type|size|edit|gen))|\bno [\w ]+ supports? image|\bimage(?:s|_url)?(?: inputs?)? (?:(?:is|are) )?(?:not supported|unsupported|only supported)|unknown (?:variant|part type)\W*image|not an? (?:multi-?modal|vision|vlm)\b|at most 0 image|required for image input|不支持(?:输入)?(?:图[片像]|视觉|多模态)(?!格式|尺寸|大小|编辑|生成)/i

const connectionLost = (service: string) => `与${service}的连接中断${REMEDY}请检查网络后重试`

const CAUSES: Cause[] = [
  {
    signs:
      /content exists risk|content.?(?:filter|safety|(?:management )?policy)|inspection.?failed|(?:inappropriate|prohibited|sensitive).?(?:content|information|words?)|\bnsfw\b|safety system|moderation|(?:不安全|不当|敏感)(?:或..)?(?:内容|信息|词)|违禁词|(?:内容|文本|图片|提示词).{0,6}(?:违规|违禁|审核|不合规|风控|安全检测)/i,
    status: 400,
    isCertain: true,
    explain: (_, _settings, kind) =>
      filterRefusal(SERVICE_NAMES[kind], kind === 'text' ? undefined : '提示词或参考素材'),
  },
  {
    signs: PICTURES_REFUSED,
    status: 400,
    isCertain: true,
    explain: (_, { model }, kind) =>
      `${SERVICE_NAMES[kind]}的这个模型不接受图片${REMEDY}请在 .env 的 ${model} 中换成能看图片的模型，改好后重新启动软件`,
  },
  {
    signs:
      /^402 |insufficient.{0,10}(?:balance|quota|credit|fund)|exceeded your current quota|free tier.{0,40}exhausted|arrearage|余额|欠费|额度(?:不足|已?用[尽完])/i,
    status: 402,
    explain: () => `模型账户余额不足${REMEDY}请到模型服务商处充值`,
  },
  {
    signs:
      /^401 |(?:invalid|incorrect).{0,12}(?:token\b|api.?key)|api.?key.{0,40}(?:invalid|incorrect|not valid)|authenticat/i,
    status: 403,
    explain: (_, { key }, kind) => `${SERVICE_NAMES[kind]}不接受密钥${checkSetting(key)}`,
  },
  {
    signs:
      /^413 |context.{0,12}(?:length|size|window)|(?:prompt|input) is too long|input length|max message tokens|上下文|输入.{0,4}长度/i,
    status: 413,
    explain: (_, _settings, kind) =>
      kind === 'text'
        ? `内容超过了模型的上下文长度${REMEDY}请减少参考内容，或换用上下文更长的模型，并在 .env 的 PLOTVANE_MODEL_CONTEXT 写明它的长度`
        : `内容超过了${SERVICE_NAMES[kind]}的上限${REMEDY}请缩短提示词或减少参考素材`,
  },
  {
    signs: /model.{0,80}(?:not found|not exist|is required)|(?:no such|unknown|invalid) model|模型.{0,40}不存在/i,
    status: 404,
    explain: (_, { model }, kind) => `${SERVICE_NAMES[kind]}没有找到这个模型${checkSetting(model)}`,
  },
  {
    signs: /^40[45] /,
    status: 404,
    explain: ({ endpoint }, { url }, kind) =>
      `${endpoint} 不是模型的${INTERFACES[kind]}接口${checkSetting(url)}，它通常以 /v1 结尾`,
  },
  {
    signs: /^429 |rate.?limit|too many requests|\b429\b|请求频率|速率限制|限流/i,
    status: 429,
    explain: ({ retryAfterMs }, _, kind) =>
      `${SERVICE_NAMES[kind]}限制了请求次数${REMEDY}请${retryAfterMs ? `等 ${Math.ceil(retryAfterMs / 1000)} 秒` : '稍后'}再试`,
  },
  {
    signs: /^403 /,
    status: 403,
    explain: (_, { key, model }, kind) =>
      `${SERVICE_NAMES[kind]}拒绝了访问${checkSetting(`${key} 能否使用 ${model} 中的模型`)}`,
  },
  {
    signs: /other side closed|fetch failed|socket hang up|^200 terminated$/,
    status: 502,
    explain: (_, _settings, kind) => connectionLost(SERVICE_NAMES[kind]),
  },
  {
    signs: /^(?:408|5\d\d) |\b503\b|overloaded|\bbusy\b|繁忙/i,
    status: 503,
    explain: (_, _settings, kind) =>
      `${SERVICE_NAMES[kind]}暂时不能回答${REMEDY}请稍后重试；如果它在自己的机器上，请确认已启动完毕`,
  },
]

const causeOf = ({ status, said }: Pick<Complaint, 'status' | 'said'>) =>
  CAUSES.find(({ signs }) => signs.test(`${status} ${said}`))

export const refusesTools = (said: string) => TOOLS_REFUSED.test(said)

/** Once nothing else has helped: the complaint names tools, in whatever words, and nothing else explains it. */
export const blamesTools = (complaint: Pick<Complaint, 'status' | 'said'>) =>
  /\btool|\bfunction|工具|函数/i.test(complaint.said) && !causeOf(complaint)

/** A proxy answers with a page. */
const quoted = (said: string) =>
  cutText(said.startsWith('<') ? (/<(?:title|h1)>([^<]*)/i.exec(said)?.[1] ?? '') : said, LONGEST_QUOTE, '…')

/** The last resort. */
const withRemedy = (quote: string) =>
  quote.includes(REMEDY)
    ? quote
    : `${quote.replace(/[.。]$/, '')}${REMEDY}请按这条说明检查 .env 中的模型设置，或调整内容后重试`

export function explainComplaint(complaint: Complaint, settings: SettingNames, kind: ServiceKind = 'text') {
  const { status, said, lacksTools } = complaint
  const cause = causeOf(complaint)
  const isAnswered = status === 200 || cause?.isCertain
  const quote = `${SERVICE_NAMES[kind]}${isAnswered ? '调用失败' : `返回 ${status}`}：${quoted(said)}`
  // The studio knows this wording, and then writes without tools.
  if (lacksTools) return { message: `当前模型不支持工具调用（${quote}）`, status: 400 }
  return {
    message: cause ? `${cause.explain(complaint, settings, kind)}（${quote}）` : withRemedy(quote),
    // From the cloud, 401 means that the author's session has expired; here it is the model key that is wrong.
    status: status === 401 ? 403 : isAnswered ? (cause?.status ?? 502) : status,
  }
}

const UNREACHABLE = ['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'EHOSTUNREACH', 'ENETUNREACH', 'UND_ERR_CONNECT_TIMEOUT']
const BROKEN = ['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']
const SILENT = ['ETIMEDOUT', 'UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT']
const UNTRUSTED = /CERT|SELF_SIGNED|UNABLE_TO_VERIFY/

/** Nothing for a failure that says enough by itself. */
export function explainConnectionFailure(
  code: string,
  url: string,
  settings: SettingNames,
  kind: ServiceKind = 'text',
) {
  const service = SERVICE_NAMES[kind]
  if (UNREACHABLE.includes(code)) {
    // The studio asks again later: nobody has taken the request on.
    const advice = `${checkSetting(settings.url)}；如果它在自己的机器上，请确认已启动`
    return { status: 503, message: `连接不上 ${new URL(url).origin} 的${service}${advice}` }
  }
  if (BROKEN.includes(code)) return { status: 502, message: connectionLost(service) }
  if (SILENT.includes(code)) return { status: 504, message: `${service}太久没有回答${REMEDY}请稍后重试` }
  if (UNTRUSTED.test(code)) {
    const advice = '请检查地址；如果是自己签发的证书，请用环境变量 NODE_EXTRA_CA_CERTS 指定它的文件后重新启动'
    return { status: 502, message: `${new URL(url).origin} 的证书不受信任（${code}）${REMEDY}${advice}` }
  }
  return undefined
}
