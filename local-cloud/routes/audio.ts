import { wavDurationSeconds } from '@main/voices/audio'
import { asRecord, errorMessage } from '@shared/values'
import { readSpeechOrder, type Speaker } from '../audio/speaker'
import { type Exchange, type Route, route } from '../route'

const STOPPED = '生成在中途停止，这段声音没有收到，请重新生成'
const CODES = { badRequest: 1001, modelFailed: 2001 }

export function audioRoutes(speaker: Speaker): Route[] {
  async function generate({ request, answer }: Exchange) {
    const order = readSpeechOrder(asRecord(request.body.requestBody))
    if (!order.prompt) return answer.json({ code: CODES.badRequest, message: '缺少 text_prompt' }, 400)
    const outcome = await speaker.speak(order, answer.signal).then(
      (wav) => ({ code: 0, audio: wav.toString('base64'), duration: wavDurationSeconds(wav) }),
      (error) => ({ code: CODES.modelFailed, message: answer.signal.aborted ? STOPPED : errorMessage(error) }),
    )
    return answer.json(outcome, outcome.code ? 502 : 200)
  }

  return [route('POST', '/api/desktop/audio/generate', generate)]
}
