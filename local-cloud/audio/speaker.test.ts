import { GATEWAY_SPEAKER } from '@main/voices/gateway'
import { expect, test } from 'vitest'
import { readSpeechOrder } from './speaker'

test("an order for speech keeps the author's voice and pace, and no voice that only the maker's cloud knows", () => {
  const config = { text_prompt: '箱子上有她的名字。', audio_config: { speech_rate: 50 } }
  expect(readSpeechOrder({ ...config, speaker: 'nova' })).toEqual({
    prompt: config.text_prompt,
    voice: 'nova',
    speed: 1.5,
  })
  expect(readSpeechOrder({ ...config, speaker: GATEWAY_SPEAKER })).not.toHaveProperty('voice')
})
