import { expect, test } from 'vitest'
import { tellsOfLine } from './fate'

test.each([
  // What the host's requests fail with.
  ['砚舟写作写作模型请求失败（503）：服务繁忙', true],
  ['云端GPT 作图专线 V2 请求失败：云端暂时没有应答（HTTP 502），请稍后重试。', true],
  ['云端没有回答（HTTP 504 · HUMANIZE_GATEWAY_TIMEOUT）', true],
  ['云端服务返回了异常页面（503 请求失败），请稍后重试。', true],
  ['云端素材接口请求失败：503', true],
  ['图片生成接口 请求失败：429 Too Many Requests', true],
  ['503 Service Unavailable', true],
  ['Embedding API error 500: overloaded', true],
  ['Task unavailable: 503', true],
  ['MANAGED_CODEX_LOCAL_IMAGE_HTTP_503', true],
  ['Request failed with status code 408', true],
  ['Error code: 429 - rate limited', true],
  ['{"statusCode":502}', true],
  ['与模型的连接失败或中断（UND_ERR_SOCKET），请检查网络后重试。', true],
  ['写作流超过 90 秒未收到数据', true],
  // What is wrong with the work itself, or lasts.
  ['砚舟写作写作模型请求失败（402）：余额不足', false],
  ['模型账户余额不足。处理办法：请到模型服务商处充值（模型服务返回 429：insufficient_quota）', false],
  ['正文只有 523 字', false],
  ['模型只返回 523 字，目标 800', false],
  ['分镜生成失败：503 号房间没有出现在正文里', false],
  ['《第 503 集》拆分失败（523 字）', false],
  ['字数：523', false],
  ['单个镜头超过 15 秒', false],
  ['这不像一篇网络小说', false],
])('"%s" is a fault of the line: %s', (message, expected) => {
  expect(tellsOfLine(message)).toBe(expected)
})
