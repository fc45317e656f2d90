import { createTimer } from '@shared/async/timer'
import { canvasErrorMessage } from '@shared/canvas/errors/message'
import { asList, asRecord, asText, errorMessage, parseJson } from '@shared/values'
import { computed, ref, shallowRef } from 'vue'
import type { ChatMessage } from '../../board/card'
import { askBackendFor } from '../backend'
import type { Canvas } from './canvas'

/** Laying out a long answer anew for every word would hold up the whole canvas. */
const NOTE_INTERVAL_MS = 100

/** Why an answer lacks its end, by the word with which the model has ended it. */
const CUT_ENDINGS = new Map<unknown, string>([
  ['length', '没有答完：回答达到了长度上限，可以请助手接着说。'],
  ['content_filter', '没有答完：模型服务的内容审核中断了回答，请换个说法，或换用别的模型。'],
])

/** The text that one event of the stream adds, and why none follows although the answer is not complete. */
function readEvent(line: string): { text: string; cut?: string } {
  if (!line.startsWith('data:')) return { text: '' }
  const event = asRecord(parseJson(line.slice('data:'.length)))
  if (event.error) throw new Error(canvasErrorMessage(event, { fallback: '助手的回答中断了。' }))
  const choice = asRecord(asList(event.choices)[0])
  return { text: asText(asRecord(choice.delta).content), cut: CUT_ENDINGS.get(choice.finish_reason) }
}

async function* readStream(body: ReadableStream<Uint8Array>): AsyncGenerator<ReturnType<typeof readEvent>> {
  const reader = body.pipeThrough(new TextDecoderStream() as ReadableWritablePair<string, Uint8Array>).getReader()
  let rest = ''
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    const lines = (rest + piece.value).split(/\r?\n/)
    rest = lines.pop() ?? ''
    for (const line of lines) yield readEvent(line)
  }
  yield readEvent(rest)
}

/** The conversation beside a board. It belongs to the chapter where the question was asked. */
export function createChat({ board, catalog, chapterId, edit }: Canvas) {
  const messages = computed(() => board.value?.content.chat ?? [])
  const draft = computed({
    get: () => board.value?.content.draft ?? '',
    set: (text) => edit((content) => ({ ...content, draft: text })),
  })
  /** By the chapter, each of which has a conversation of its own. */
  const failures = ref<Record<string, string>>({})
  const answering = ref<Record<string, { stop(): void } | undefined>>({})
  const failure = computed(() => failures.value[chapterId.value] ?? '')
  const running = computed(() => answering.value[chapterId.value])

  /** The account's default. The line that the author has chosen for writing is none of the canvas's. */
  const model = computed(() => {
    const models = catalog.value?.modelsByType.agent ?? []
    return models.find(({ writing }) => writing?.isDefault) ?? models[0]
  })

  async function ask(): Promise<void> {
    const question = draft.value.trim()
    const modelKey = model.value?.value
    if (!question || running.value) return
    if (!modelKey) {
      failures.value[chapterId.value] = '当前账号没有可用的对话模型'
      return
    }
    const chapter = chapterId.value
    const before = messages.value
    const stopping = new AbortController()
    answering.value[chapter] = { stop: () => stopping.abort() }
    failures.value[chapter] = ''
    const asked: ChatMessage[] = [...before, { role: 'user', content: question }]
    edit((content) => ({ ...content, chat: asked, draft: '' }))

    let answer = ''
    let cut = ''
    // The board has the answer as far as it has come: a canvas that closes or crashes loses nothing that was paid for.
    const note = (isUnfinished?: boolean) => {
      const message: ChatMessage = { role: 'assistant', content: answer, isUnfinished }
      edit((content) => ({ ...content, chat: [...asked, message] }), { chapter })
    }
    const noting = createTimer(() => note(true))
    try {
      const body = { model: modelKey, messages: asked }
      const stream = await askBackendFor('/api/vq/chat', { body, signal: stopping.signal })
      if (stream.body)
        for await (const event of readStream(stream.body)) {
          answer += event.text
          cut = event.cut ?? cut
          if (answer) noting.startWithin(NOTE_INTERVAL_MS)
        }
      if (cut || !answer) throw new Error(cut || '助手没有回答，请重试')
      note()
    } catch (error) {
      if (answer) note(true)
      // What was typed meanwhile is the next question.
      else edit((content) => ({ ...content, chat: before, draft: content.draft || question }), { chapter })
      if (!stopping.signal.aborted) failures.value[chapter] = errorMessage(error, '助手没有回答，请重试')
    }
    noting.cancel()
    answering.value[chapter] = undefined
  }

  /** What was cleared can come back until the next question. */
  const cleared = shallowRef<{ chapter: string; chat: ChatMessage[] }>()
  const isCleared = computed(() => messages.value.length === 0 && cleared.value?.chapter === chapterId.value)

  function clear(): void {
    cleared.value = { chapter: chapterId.value, chat: messages.value }
    edit((content) => ({ ...content, chat: [] }), { keep: true })
  }

  const bringBack = () => edit((content) => ({ ...content, chat: cleared.value?.chat ?? [] }))

  return { messages, draft, model, failure, running, ask, isCleared, clear, bringBack }
}
