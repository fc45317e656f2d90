/*
 * Answers one turn of the author's talk with the assistant. Each request carries its own messages;
 * in front of them goes a system prompt built afresh from the open episode and its stored board,
 * so the model sees the cards as last saved. The gateway's stream is then piped to the page
 * unchanged. An episode must be open, or the request ends with 409.
 */
import { pipeline } from 'node:stream/promises'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, pickFields } from '@shared/values'
import { z } from 'zod'
import { boardContentSchema } from '../../board/card'
import { CARD_KIND_NAMES } from '../../board/kinds'
import type { Backend } from '../backend'
import { type Exchange, HttpError, readJson } from '../http/exchange'

const MAX_SCRIPT_LENGTH = 30_000
const MAX_CARDS_LENGTH = 20_000
const MAX_MESSAGES = 30
const SHORTENED = '……（以下省略）'

/** All of the texts. Where there is no room for them as they are, the longest end early, and say so. */
function withinRoom(texts: readonly string[], room: number): string[] {
  // The room is shared out from the shortest text up, so what a short one leaves goes to the
  // longer ones. With room 60 and lengths 10, 20 and 100, the shares of 20 and 25 are not used up,
  // and the last text gets the remaining 30: 22 characters of its own and the 8 of the notice.
  let left = room
  const byLength = texts.map((text, at) => ({ text, at })).sort((a, b) => a.text.length - b.text.length)
  const fitted = byLength.map(({ text, at }, index) => {
    const share = Math.max(0, Math.floor(left / (texts.length - index)) - SHORTENED.length)
    const told = text.length > share + SHORTENED.length ? text.slice(0, share) + SHORTENED : text
    left -= told.length
    return { told, at }
  })
  // Back to the order of the cards, which the sort by length had changed.
  return fitted.sort((a, b) => a.at - b.at).map(({ told }) => told)
}

const requestSchema = z.object({ model: z.string(), messages: boardContentSchema.shape.chat })

/** What the assistant knows: its task, the episode's text and the cards as they are on disk. */
function systemPrompt({ boards, session }: Backend): string {
  const { opened } = session
  if (!opened) throw new HttpError(409, '画布还没有打开剧集')
  const { cards } = boards.read(opened.scope.chapterId).content
  const listed = cards.map(({ kind, title, prompt, segment }) => {
    const standing = segment?.isReplaced ? '｜原分镜，已改动或删去' : ''
    return `【${CARD_KIND_NAMES[kind]}｜${title || '未命名'}${standing}】\n${prompt}`
  })
  const script = getPlainTextFromEditorContent(opened.scriptSnapshot?.text).slice(0, MAX_SCRIPT_LENGTH)
  return [
    '你是砚舟画布的创作助手，熟悉短剧的分镜、画面提示词和配音，陪作者把一集剧本做成图片、视频和语音。',
    '回答用中文，先给结论，能直接用的内容写完整，不说客套话。',
    '作者要提示词时，写清主体、动作、景别与运镜、光线和氛围；保留 @ 开头的名字和“@图片1”这类参考标记，人物外貌、场景和道具以剧本与卡片为准，不另编设定。',
    '你只能谈话，不能替作者修改卡片或开始生成。需要改动时给出可以粘贴的文字，并说明放进哪张卡片。',
    `项目：《${opened.projectTitle}》；本集：${opened.chapterTitle}`,
    ...(script ? [`本集剧本：\n${script}`] : []),
    ...(listed.length ? [`画布上的卡片：\n${withinRoom(listed, MAX_CARDS_LENGTH).join('\n\n')}`] : []),
  ].join('\n\n')
}

/** Hands the model's answer on as it is written. */
export async function chat(backend: Backend, exchange: Exchange): Promise<void> {
  const { model, messages } = requestSchema.parse(asRecord(await readJson(exchange)))
  // Only the last 30 messages go along, reduced to role and content.
  const said = pickFields(messages.slice(-MAX_MESSAGES), 'role', 'content')
  const conversation = [{ role: 'system', content: systemPrompt(backend) }, ...said]
  const body = { model, requestBody: { model, messages: conversation, stream: true } }
  const answer = await backend.gateway.post('/api/v2/vq/agent/llm', body, exchange.hungUp)
  // Checked before any header is sent, so that a refusal can still become an error answer.
  if (!answer.ok || !answer.body) throw await backend.gateway.failure(answer)
  exchange.response.writeHead(200, { 'cache-control': 'no-store', 'content-type': 'text/event-stream' })
  await pipeline(answer.body, exchange.response)
}
