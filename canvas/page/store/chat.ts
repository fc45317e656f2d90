import { canvasErrorMessage } from '@shared/canvas/errors/message'
import { asList, asRecord, asText, errorMessage, parseJson } from '@shared/values'
import { computed, ref } from 'vue'
import type { ChatMessage } from '../../board/card'
import { askBackendFor } from '../backend'
import type { Canvas } from './canvas'

/** The text that one event of the stream adds. */
function textOf(line: string): string {
  if (!line.startsWith('data:')) return ''
  const event = asRecord(parseJson(line.slice('data:'.length)))
  if (event.error) throw new Error(canvasErrorMessage(event, { fallback: '助手的回答中断了。' }))
  return asText(asRecord(asRecord(asList(event.choices)[0]).delta).content)
}

async function* readStream(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  const reader = body.pipeThrough(new TextDecoderStream() as ReadableWritablePair<string, Uint8Array>).getReader()
  let rest = ''
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    const lines = (rest + piece.value).split(/\r?\n/)
    rest = lines.pop() ?? ''
    for (const line of lines) yield textOf(line)
  }
  yield textOf(rest)
}

/** The conversation beside a board. It belongs to the chapter where the question was asked. */
export function createChat({ board, catalog, chapterId, edit }: Canvas) {
  const messages = computed(() => board.value?.content.chat ?? [])
  const answer = ref('')
  const failure = ref('')
  const running = ref<{ chapter: string; stop(): void }>()
  const isAnswering = computed(() => running.value?.chapter === chapterId.value)

  const append = (chapter: string, message: ChatMessage) =>
    edit((content) => ({ ...content, chat: [...content.chat, message] }), { chapter })

  async function ask(question: string): Promise<void> {
    if (running.value) return
    const models = catalog.value?.modelsByType.agent ?? []
    const model = models.find(({ writing }) => writing?.isDefault) ?? models[0]
    if (!model) {
      failure.value = '当前账号没有可用的对话模型'
      return
    }
    const chapter = chapterId.value
    const stopping = new AbortController()
    running.value = { chapter, stop: () => stopping.abort() }
    failure.value = answer.value = ''
    append(chapter, { role: 'user', content: question })
    try {
      const body = { model: model.value, messages: messages.value }
      const stream = await askBackendFor('/api/vq/chat', { body, signal: stopping.signal })
      if (stream.body) for await (const text of readStream(stream.body)) answer.value += text
      if (!answer.value) throw new Error('助手没有回答，请重试')
    } catch (error) {
      if (!stopping.signal.aborted) failure.value = errorMessage(error, '助手没有回答，请重试')
    }
    // Also a part of an answer is worth keeping.
    if (answer.value) append(chapter, { role: 'assistant', content: answer.value })
    answer.value = ''
    running.value = undefined
  }

  const clear = () => edit((content) => ({ ...content, chat: [] }), { keep: true })

  return { messages, answer, failure, running, isAnswering, ask, clear }
}
