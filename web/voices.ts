/*
 * Lets the page generate, upload, read, export, restore and delete the voices of a character.
 * Generating and uploading both end in an answer from the voices address, which is checked for a
 * usable voice before the page gets the new state. Restoring and deleting pass on the state the
 * backend reports, where having no voice is a valid result. Nothing is kept here between calls;
 * the two that add a voice capture a fence first, so that their requests belong to the session in
 * which they began.
 */
import type { AnswerOf } from '@shared/channels'
import type { StoredVoices } from '@shared/channels/voices'
import type { CharacterVoiceReference } from '@shared/characters/types'
import { asList, asRecord, asText, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { answerTo } from './core/actions'
import type { WebContext } from './core/context'
import { orderError } from './core/lost-orders'
import { pickScopedBrowserFiles } from './files/choose-files'
import { downloadBrowserPath, resolveExportDownloadPath } from './files/downloads'
import type { WebMembers } from './members'

const VOICES = '/api/vq-web/voices'

/** Without its file a voice is of no use. */
export function isValidVoiceReference(value: unknown): value is CharacterVoiceReference {
  // An id alone is not enough: { id: 'v1', fileName: 'a.wav' } passes, while { id: 'v1' } fails,
  // as one of the four places must be filled in.
  if (!isRecord(value) || !trimmedText(value.id)) return false
  return [value.audioPath, value.url, value.mediaId, value.fileName].some((place) => trimmedText(place))
}

/** The state of a character's voices after one was added, under `made`; nothing when the answer has no usable one. */
function readVoices(data: unknown, made: 'generatedVoiceReference' | 'uploadedVoiceReference') {
  const answer = asRecord(data)
  // The current voice and the added one stand in for each other, so an answer that names just one
  // of them yields both. If both are there they may differ, and each has to be valid.
  const voiceReference = answer.voiceReference ?? answer[made]
  const added = answer[made] ?? voiceReference
  if (!isValidVoiceReference(voiceReference) || !isValidVoiceReference(added)) return undefined
  const history = answer.voiceReferenceHistory
  // Without a history the current voice becomes the whole of it. A history that is sent is kept
  // even when empty, less its unusable entries.
  const voiceReferenceHistory = Array.isArray(history) ? history.filter(isValidVoiceReference) : [voiceReference]
  return { voiceReference, voiceReferenceHistory, added }
}

export function createVoiceMembers(context: WebContext) {
  const { request, rawRequest, readRawJson, runLong, captureFence } = context
  const { dataOf, failed, failure, required, queryString } = context

  const addressOf = ({ projectId, characterId, voiceId }: UnknownRecord) =>
    `${VOICES}?${queryString({ projectId, characterId, voiceId })}`

  /** As the backend has them: the page puts them into its store. */
  function storedVoices(data: unknown): { success: true } & StoredVoices {
    const { voiceReference, voiceReferenceHistory } = asRecord(dataOf(data))
    return {
      success: true,
      voiceReference: (voiceReference ?? null) as StoredVoices['voiceReference'],
      voiceReferenceHistory: [...asList(voiceReferenceHistory)] as StoredVoices['voiceReferenceHistory'],
    }
  }

  return {
    // Takes two requests: the first produces the sound, the second hands that result to the voices
    // address together with the same order. The page gets its new state from the second answer, so
    // a failure of either one fails the call.
    async generateCharacterVoice(payload) {
      const fence = captureFence()
      const projectId = trimmedText(payload.projectId)
      const characterId = trimmedText(payload.characterId)
      if (!projectId) return required('projectId')
      if (!characterId) return required('characterId')
      const [sampleText, voiceDescription] = [asText(payload.sampleText), asText(payload.voiceDescription)]
      const order = { projectId, characterId, sampleText, voiceDescription }
      // Empty parts are dropped before joining: 'calm' and 'Hello' give two lines, while a missing
      // description gives 'Hello' without a leading line break.
      const requestBody = {
        text_prompt: [voiceDescription, sampleText].filter(Boolean).join('\n'),
        audio_config: { format: 'wav', sample_rate: 24000 },
      }
      const spoken = await runLong('', () =>
        request('/api/desktop/audio/generate', 'POST', { ...order, requestBody }, projectId, fence),
      )
      if (!spoken.ok) return failed(orderError(spoken.error, '声音'))
      const sync = { action: 'syncGenerated', ...order, generated: dataOf(spoken.data) }
      const answer = await request(VOICES, 'POST', sync, projectId, fence)
      if (!answer.ok) return failed(orderError(answer.error, '声音'))
      const voices = readVoices(dataOf(answer.data), 'generatedVoiceReference')
      if (!voices) return failed('Generated voice response is missing voiceReference')
      // The helper's neutral name is taken out here, and the voice goes back under the name that
      // belongs to this call.
      const { added, ...stored } = voices
      return { success: true, ...stored, generatedVoiceReference: added }
    },

    async uploadCharacterVoice(payload) {
      const fence = captureFence()
      try {
        const [file] = await pickScopedBrowserFiles(context, fence, { accept: 'audio/*' })
        // Choosing no file counts as a success that was canceled, so the page has no error to
        // show.
        if (!file) return { success: true, canceled: true } as AnswerOf<'uploadCharacterVoice'>
        const projectId = asText(payload.projectId)
        const body = new FormData()
        body.append('file', file)
        body.append('projectId', projectId)
        body.append('characterId', asText(payload.characterId))
        // No content type is set, because the browser has to write it itself with the boundary of
        // the form data.
        const response = await rawRequest(VOICES, { method: 'POST', body, projectId }, fence)
        // The raw response is judged by its status before its body is read as JSON.
        if (!response.ok) return failed(`HTTP ${response.status}`)
        const voices = readVoices(dataOf(await readRawJson(response, fence)), 'uploadedVoiceReference')
        if (!voices) return failed('Uploaded voice response is missing voiceReference')
        const { added, ...stored } = voices
        return { success: true, canceled: false, ...stored, uploadedVoiceReference: added }
      } catch (cause) {
        return { canceled: false, ...failed(cause) }
      }
    },

    async readCharacterVoice(payload) {
      const answer = await request(addressOf({ ...payload }), 'GET', undefined, payload.projectId)
      return answerTo<'readCharacterVoice'>(context, answer)
    },

    async saveCharacterVoice(payload) {
      // The action follows the payload, so that no field of the payload can replace it.
      const answer = await request(VOICES, 'POST', { ...payload, action: 'export' }, payload.projectId)
      if (!answer.ok) return failure(answer)
      const offer = asRecord(dataOf(answer.data))
      const path = resolveExportDownloadPath('character-voice', offer)
      if (!path) return failed('Export response did not include a download URL')
      const name = trimmedText(offer.fileName) || 'character-voice.wav'
      if (!downloadBrowserPath(name, path)) return failed('Browser download is unavailable for this voice')
      // If the backend names no filePath, the page is told the path that was downloaded from.
      return { success: true, canceled: false, filePath: trimmedText(offer.filePath) || path }
    },

    async restoreCharacterVoice(payload) {
      const answer = await request(VOICES, 'POST', { action: 'restore', ...payload }, payload.projectId)
      return answer.ok ? storedVoices(answer.data) : failure(answer)
    },
    async deleteCharacterVoice(payload) {
      const answer = await request(addressOf({ ...payload }), 'DELETE', undefined, payload.projectId)
      return answer.ok ? storedVoices(answer.data) : failure(answer)
    },
  } satisfies WebMembers
}
