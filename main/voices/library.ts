// A character's voices: two columns of its row, and the files that they name, kept in step.
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { buildProjectCharacterVoiceRelativePath } from '@main/asset-files/paths'
import { announceEntity } from '@main/assets/rows'
import { sha256Of } from '@main/support/file-digests'
import { assetMimeFromExtension } from '@main/support/media-types'
import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { CharacterVoiceReference } from '@shared/characters/types'
import {
  appendCharacterVoiceCandidate,
  type CharacterVoices,
  normalizeCharacterVoiceHistory,
  normalizeCharacterVoiceReference,
  replaceCharacterVoiceReference,
} from '@shared/characters/voice-reference'
import { asRecord, errorCode, parseJson } from '@shared/values'

export interface VoiceOwner {
  projectId: string
  characterId: string
}

export interface NewVoice extends Partial<CharacterVoiceReference> {
  bytes: Buffer
  ext: string
}

export type VoiceWorkspace = Pick<WorkspaceStore, 'assets' | 'ensureWorkspaceDb' | 'readProject' | 'writeRecords'>

const ROW = 'project_id = ? AND id = ?'

const allOf = ({ current, history }: CharacterVoices) => (current ? [current, ...history] : history)

export function resolveCharacterVoiceById(voices: CharacterVoices, voiceId: string): CharacterVoiceReference {
  const voice = allOf(voices).find(({ id }) => id === voiceId)
  if (!voice) throw new Error('角色声音不存在或不属于当前角色')
  return voice
}

function persistCharacterVoiceColumns(
  db: SqliteDatabase,
  owner: VoiceOwner,
  { current, history }: CharacterVoices,
): void {
  const { changes } = db
    .prepare(`UPDATE characters SET voice_reference_json = ?, voice_reference_history_json = ? WHERE ${ROW}`)
    .run(JSON.stringify(current), JSON.stringify(history), owner.projectId, owner.characterId)
  if (!changes) throw new Error('角色尚未写入工作区，请先保存角色后重试')
}

export function createVoiceLibrary(workspace: VoiceWorkspace) {
  const { assets } = workspace
  const queue = createKeyedSerialQueue()

  /** The row holds over what a page has published. */
  async function characterVoiceContext(owner: VoiceOwner) {
    const project = await workspace.readProject(owner.projectId)
    const character = project?.workspace.characters.find(({ id }) => id === owner.characterId)
    if (!character) throw new Error('当前项目角色不存在')
    const db = await workspace.ensureWorkspaceDb()
    const select = db.prepare(`SELECT voice_reference_json, voice_reference_history_json FROM characters WHERE ${ROW}`)
    const row = asRecord(select.get(owner.projectId, owner.characterId))
    const [current = character.voiceReference, history = character.voiceReferenceHistory] = [
      row.voice_reference_json,
      row.voice_reference_history_json,
    ].map(parseJson)
    const voices: CharacterVoices = {
      current: normalizeCharacterVoiceReference(current, owner),
      history: normalizeCharacterVoiceHistory(history, owner),
    }
    return { db, character, voices }
  }

  const removeFile = (path: string) => rm(assets.assetFilePathFromRelative(path), { force: true }).catch(() => {})

  async function writeVoice(owner: VoiceOwner, { bytes, ext, ...facts }: NewVoice): Promise<CharacterVoiceReference> {
    const id = `voice-${randomUUID()}`
    const audioPath = buildProjectCharacterVoiceRelativePath({ ...owner, voiceId: id, ext })
    const stored = { ...facts, id, audioPath, mimeType: assetMimeFromExtension(ext), sha256: sha256Of(bytes) }
    const voice = normalizeCharacterVoiceReference(stored, owner)
    if (!voice) throw new Error(`${facts.source === 'uploaded' ? '上传的' : ''}角色声音保存路径校验失败`)
    await assets.saveBufferToAsset(bytes, audioPath)
    return voice
  }

  /** Reads, changes and writes as one step of the character. No request or dialog may be awaited inside. */
  function inTurn<T>(
    owner: VoiceOwner,
    step: (voices: CharacterVoices, persist: (next: CharacterVoices) => Promise<CharacterVoices>) => Promise<T>,
  ): Promise<T> {
    return queue.run(`${owner.projectId}\0${owner.characterId}`, async () => {
      const { db, voices } = await characterVoiceContext(owner)
      const outcome = await step(voices, async (next) => {
        await runWithSqliteBusyRetry(() => persistCharacterVoiceColumns(db, owner, next))
        return next
      })
      const { projectId, characterId: entityId } = owner
      await announceEntity(workspace, { projectId, entityType: 'character', entityId })
      return outcome
    })
  }

  /** An upload becomes current; a generated voice waits as a candidate unless there is no other. */
  function add(owner: VoiceOwner, audio: NewVoice) {
    const place = audio.source === 'uploaded' ? replaceCharacterVoiceReference : appendCharacterVoiceCandidate
    return inTurn(owner, async (voices, persist) => {
      const digest = sha256Of(audio.bytes)
      const twin = allOf(voices).find(({ sha256 }) => sha256 === digest)
      // The file of a known voice may be gone, and uploading it again is how an author would mend that.
      if (twin) await assets.saveBufferToAsset(audio.bytes, twin.audioPath)
      const added = twin ?? (await writeVoice(owner, audio))
      try {
        return { added, voices: await persist(place({ ...owner, ...voices, next: added })) }
      } catch (error) {
        if (!twin) await removeFile(added.audioPath)
        throw error
      }
    })
  }

  return {
    characterVoiceContext,
    add,
    makeCurrent: (owner: VoiceOwner, voiceId: string) =>
      inTurn(owner, async (voices, persist) =>
        persist(
          replaceCharacterVoiceReference({ ...owner, ...voices, next: resolveCharacterVoiceById(voices, voiceId) }),
        ),
      ),
    /** No candidate moves up. */
    remove: (owner: VoiceOwner, voiceId: string) =>
      inTurn(owner, async (voices, persist) => {
        const { audioPath } = resolveCharacterVoiceById(voices, voiceId)
        const current = voices.current?.id === voiceId ? null : voices.current
        const left = await persist({ current, history: voices.history.filter(({ id }) => id !== voiceId) })
        if (!allOf(left).some((voice) => voice.audioPath === audioPath)) await removeFile(audioPath)
        return left
      }),
    read: ({ audioPath }: CharacterVoiceReference) =>
      assets.readAssetAsDataUrl(audioPath).catch((error) => {
        throw errorCode(error) === 'ENOENT' ? new Error('角色声音文件在本机缺失，且云端没有可用副本') : error
      }),
    settled: queue.settled,
  }
}
