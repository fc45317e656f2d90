import type { CanvasAudioModel, ManagedAudioExecution } from '@shared/canvas/catalog/types'
import { asRecord, asText, type UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { createTestInternet } from '../../media-fetch/testing'
import { startTestGateway, TEST_SCOPE } from '../testing'
import { normalizeManagedCanvasAudioSuccessPayload } from './answer'
import { parseManagedCanvasAudioRequest } from './request'

const SOUND = { protocol: 'canvas-audio-proxy', modelId: 'seed-audio-1.0' } as const
const SPEECH = {
  protocol: 'audio-gateway',
  modelId: 'seed-tts-2.0',
  gatewayModel: 'volcengine-speech::seed-tts-2.0',
} as const

function anAudioModel(mode: string, managedAudio: ManagedAudioExecution, isDefault = false): CanvasAudioModel {
  return {
    value: `line::${mode}-${isDefault}`,
    label: '',
    provider: 'line',
    providerName: '',
    pricing: null,
    aspectRatios: [],
    resolutions: [],
    supportedReferenceTypes: ['text'],
    managedAudio,
    timeEstimate: '',
    maxInputs: 1,
    supportedAudioFormats: [],
    audio: {
      ...{ isDefault, formats: [], sampleRates: [], maxPromptChars: 3000, maxDurationSeconds: 120 },
      ...{ supportsSpeaker: true, supportsReferenceAudio: true, supportsReferenceImage: true },
    },
    audioModes: [{ label: '', value: mode, allowedInputs: {} }],
    advancedParams: [],
  }
}

test('a line is spoken by the model of its mode, in the way that the model is reached', async () => {
  const { cloud, catalog, post } = await startTestGateway()
  catalog.audio = [
    anAudioModel('tts', SPEECH),
    anAudioModel('seed-audio', { ...SOUND, modelId: 'other' }),
    anAudioModel('seed-audio', SOUND, true),
  ]
  const speak = async (body: object): Promise<UnknownRecord> => {
    const response = await post('/api/v2/proxy/audio', { text_prompt: '潮水退了。', ...body })
    return { ...asRecord(await response.json()), httpStatus: response.status }
  }
  const answers = [await speak({ mode: 'tts' }), await speak({})]
  for (const { httpStatus, audio, mimeType } of answers) {
    expect([httpStatus, mimeType]).toEqual([200, 'audio/wav'])
    expect(Buffer.from(asText(audio), 'base64').toString('latin1', 0, 4)).toBe('RIFF')
  }
  const speech = { text_prompt: '潮水退了。', audio_config: { format: 'wav', sample_rate: 24_000 } }
  const headers = { 'x-vq-billing-project-id': TEST_SCOPE.projectId }
  expect(cloud.requestsTo('/api/desktop/audio/generate')).toMatchObject([
    {
      headers,
      body: { requestBody: { ...speech, model: SPEECH.gatewayModel, speaker: 'zh_female_vv_uranus_bigtts' } },
    },
  ])
  const proxied = cloud.requestsTo('/api/desktop/canvas-pro/api/v2/proxy/audio')
  expect(proxied).toMatchObject([{ headers, body: { ...speech, model: 'seed-audio-1.0', mode: 'seed-audio' } }])

  expect(await speak({ model: 'line::gone' })).toMatchObject({ httpStatus: 403, code: 'MANAGED_MODEL_UNAVAILABLE' })
  cloud.fault({ path: '/api/desktop/audio/generate', status: 200, body: { code: 2001, message: '文本包含违禁内容' } })
  expect(await speak({ mode: 'tts' })).toMatchObject({
    success: false,
    message: expect.stringMatching(/^文本包含违禁内容/),
  })
})

const voice = { speaker: 'lin' }
const image = { image_data: 'AAAA' }
test.each([
  [{ mode: 'TTS', references: [] }, { mode: 'tts' }],
  [{ text: '𠮷'.repeat(3000) }, { mode: 'seed-audio', speaker: '' }],
  [{ text: '𠮷'.repeat(3001) }, undefined],
  [{ mode: 'song' }, undefined],
  [{ references: [image] }, { references: [image] }],
  [{ references: [image, image] }, undefined],
  [{ references: [image, voice] }, undefined],
  [{ references: [voice, voice, voice, voice] }, undefined],
  [{ references: [{ ...voice, ...image }] }, undefined],
  [{ references: [{ audio_url: 'http://example.com/a.mp3' }] }, undefined],
  [{ mode: 'source-separation', references: [voice] }, { mode: 'source-separation' }],
  [{ mode: 'source-separation' }, undefined],
  [
    { audio_config: { format: 'FLAC', sample_rate: '22050', pitch_rate: 99, speech_rate: 'fast' } },
    { audioConfig: { format: 'wav', sample_rate: 22_050, pitch_rate: 12, speech_rate: 0, loudness_rate: 0 } },
  ],
  [{ audioConfig: { format: 'mp3', sample_rate: 9000 } }, { audioConfig: { format: 'mp3', sample_rate: 24_000 } }],
])('request %#', (given, expected) => {
  const request = parseManagedCanvasAudioRequest({ text: '潮', ...given })
  if (expected) expect(request).toMatchObject(expected)
  else expect(request).toBeUndefined()
})

test('the audio reaches the canvas in one form', async () => {
  const address = 'https://media.example/a.mp3'
  const internet = createTestInternet({ [address]: { headers: { 'content-type': 'audio/mpeg' }, body: 'ID3' } })
  const normalize = (payload: object) => normalizeManagedCanvasAudioSuccessPayload({ ...payload }, internet, 'wav')
  expect(await normalize({ audio: 'data:audio/mpeg;base64,SU\nQz' })).toEqual({ audio: 'SUQz', mimeType: 'audio/mpeg' })
  expect(await normalize({ url: address })).toMatchObject({ audio: 'SUQz', mimeType: 'audio/mpeg' })
  await expect(normalize({ data: 'S===' })).rejects.toThrow('CANVAS_MANAGED_AUDIO_BASE64_INVALID')
  await expect(normalize({ success: true })).rejects.toThrow('CANVAS_MANAGED_AUDIO_EMPTY')
})
