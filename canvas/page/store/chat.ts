import { createTimer } from '@shared/async/timer'
import { canvasErrorMessage } from '@shared/canvas/errors/message'
import { asList, asRecord, asText, errorMessage, parseJson } from '@shared/values'
import { computed, ref, shallowRef } from 'vue'
import type { ChatMessage } from '../../board/card'
import { askBackendFor } from '../backend'
import type { Canvas } from './canvas'

/** Laying out a long answer anew for every word would hold up the whole canvas. */
const NOTE_INTERVAL_MS = 100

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
  const draft = computed({
    get: () => board.value?.content.draft ?? '',
    set: (text) => edit((content) => ({ ...content, draft: text })),
  })
  const failure = ref('')
  const running = ref<{ chapter: string; stop(): void }>()
  const isAnswering = computed(() => running.value?.chapter === chapterId.value)

  async function ask(): Promise<void> {
    const question = draft.value.trim()
    if (!question || running.value) return
    const models = catalog.value?.modelsByType.agent ?? []
    const model = models.find(({ writing }) => writing?.isDefault) ?? models[0]
    if (!model) {
      failure.value = '当前账号没有可用的对话模型'
      return
    }
    const chapter = chapterId.value
    const stopping = new AbortController()
    running.value = { chapter, stop: () => stopping.abort() }
    failure.value = ''
    const asked: ChatMessage[] = [...messages.value, { role: 'user', content: question }]
    edit((content) => ({ ...content, chat: asked, draft: '' }))

    let answer = ''
    // The board has the answer as far as it has come: a canvas that closes or crashes loses nothing that was paid for.
    const note = (isUnfinished?: boolean) => {
      const message: ChatMessage = { role: 'assistant', content: answer, isUnfinished }
      edit((content) => ({ ...content, chat: [...asked, message] }), { chapter })
    }
    const noting = createTimer(() => note(true))
    try {
      const body = { model: model.value, messages: asked }
      const stream = await askBackendFor('/api/vq/chat', { body, signal: stopping.signal })
      if (stream.body)
        for await (const text of readStream(stream.body)) {
          answer += text
          if (answer) noting.startWithin(NOTE_INTERVAL_MS)
        }
      if (!answer) throw new Error('助手没有回答，请重试')
      note()
    } catch (error) {
      if (answer) note(true)
      if (!stopping.signal.aborted) failure.value = errorMessage(error, '助手没有回答，请重试')
    }
    noting.cancel()
    running.value = undefined
  }

  /** What was cleared can come back until the next question. */
  const cleared = shallowRef<{ chapter: string; chat: ChatMessage[] }>()
  const isCleared = computed(() => messages.value.length === 0 && cleared.value?.chapter === chapterId.value)

  function clear(): void {
    cleared.value = { chapter: chapterId.value, chat: messages.value }
    edit((content) => ({ ...content, chat: [] }), { keep: true })
  }

  const bringBack = () => edit((content) => ({ ...content, chat: cleared.value?.chat ?? [] }))

  return { messages, draft, failure, running, isAnswering, ask, isCleared, clear, bringBack }
}
