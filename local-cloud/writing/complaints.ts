// What a model server's refusal means to the author, and which setting helps.
import { cutText } from '@shared/values'
import type { SettingNames } from './upstream-options'

const LONGEST_QUOTE = 300

export interface Complaint {
  /** 200 when the refusal came as an answer. */
  status: number
  said: string
  /** The address that was asked. */
  endpoint: string
  retryAfterMs?: number
  /** The request had tools, which this server does not take. */
  lacksTools?: boolean
}

interface Cause {
  /** Looked for in the status and what was said. */
  signs: RegExp
  /** Stands for the status that the server did not give. */
  status: number
  advice(complaint: Complaint, settings: SettingNames): string
}

/** Several servers call no tools until they are told to at their start. */
const TOOLS_REFUSED =
  /(?:not|n't) support (?:\w+ ){0,3}(?:tool|function)s?\b|\b(?:tool|function)s?\b[\w ]*(?:(?:is|are) (?:not|un)|requires? )|\bno [\w ]+ supports? (?:tool|function)|不支持.{0,6}(?:工具|函数)/i

const CAUSES: Cause[] = [
  {
    signs: /^402 |insufficient.{0,10}(?:balance|quota|credit|fund)|exceeded your current quota|余额|欠费/i,
    status: 402,
    advice: () => '模型账户余额不足，请到模型服务商处充值',
  },
  {
    signs: /^401 |(?:invalid|incorrect).{0,12}(?:token\b|api.?key)|api.?key.{0,40}(?:invalid|incorrect)|authenticat/i,
    status: 403,
    advice: (_, { key }) => `模型服务不接受密钥，请检查 .env 中的 ${key}`,
  },
  {
    signs: /^413 |context.{0,12}(?:length|size|window)|(?:prompt|input) is too long|上下文/i,
    status: 413,
    advice: () =>
      '内容超过了模型的上下文长度，请减少参考内容，或换用上下文更长的模型，并在 .env 的 PLOTVANE_MODEL_CONTEXT 写明它的长度',
  },
  {
    signs: /model.{0,80}(?:not found|not exist|is required)|(?:no such|unknown|invalid) model|模型.{0,40}不存在/i,
    status: 404,
    advice: (_, { model }) => `模型服务没有找到这个模型，请检查 .env 中的 ${model}`,
  },
  {
    signs: /^40[45] /,
    status: 404,
    advice: ({ endpoint }, { url }) => `${endpoint} 不是模型的对话接口，请检查 .env 中的 ${url}，它通常以 /v1 结尾`,
  },
  {
    signs: /^429 /,
    status: 429,
    advice: ({ retryAfterMs }) =>
      `模型服务限制了请求次数，请${retryAfterMs ? `等 ${Math.ceil(retryAfterMs / 1000)} 秒` : '稍后'}再试`,
  },
  {
    signs: /^50[234] /,
    status: 502,
    advice: () => '模型服务暂时不能回答，请稍后重试；如果它在自己的机器上，请确认已启动完毕',
  },
]

export const refusesTools = (said: string) => TOOLS_REFUSED.test(said)

/** A proxy answers with a page. */
const quoted = (said: string) =>
  cutText(said.startsWith('<') ? (/<(?:title|h1)>([^<]*)/i.exec(said)?.[1] ?? '') : said, LONGEST_QUOTE, '…')

export function explainComplaint(complaint: Complaint, settings: SettingNames) {
  const { status, said, lacksTools } = complaint
  const quote = `模型服务${status === 200 ? '调用失败' : `返回 ${status}`}：${quoted(said)}`
  // The studio knows this wording, and then writes without tools.
  if (lacksTools) return { message: `当前模型不支持工具调用（${quote}）`, status: 400 }
  const cause = CAUSES.find(({ signs }) => signs.test(`${status} ${said}`))
  return {
    message: cause ? `${cause.advice(complaint, settings)}（${quote}）` : quote,
    // From the cloud, 401 means that the author's session has expired; here it is the model key that is wrong.
    status: status === 401 ? 403 : status === 200 ? (cause?.status ?? 502) : status,
  }
}

const UNREACHABLE = ['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'EHOSTUNREACH', 'ENETUNREACH', 'UND_ERR_CONNECT_TIMEOUT']
const UNTRUSTED = /CERT|SELF_SIGNED|UNABLE_TO_VERIFY/

/** Nothing for a failure that says enough by itself. */
export function explainConnectionFailure(code: string, url: string, settings: SettingNames) {
  if (UNREACHABLE.includes(code)) {
    // The studio asks again later: nobody has taken the request on.
    const advice = `请确认它已启动，并检查 .env 中的 ${settings.url}`
    return { status: 503, message: `连接不上模型服务 ${new URL(url).origin}，${advice}` }
  }
  if (UNTRUSTED.test(code)) {
    const advice = '如果是自己签发的证书，请用环境变量 NODE_EXTRA_CA_CERTS 指定它的文件后重新启动'
    return { status: 502, message: `${new URL(url).origin} 的证书不受信任（${code}）。${advice}` }
  }
  return undefined
}
