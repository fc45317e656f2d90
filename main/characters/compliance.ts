// Checks the pictures of characters one after the other, and keeps each verdict in the character's profile.
import { announceEntity } from '@main/assets/rows'
import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import { fateOf } from '@shared/ai/fate'
import type { CharacterAssetValidationProgress, ProjectValidationOutcome } from '@shared/channels/characters'
import { isFailedRequest, normalizeCharacterAssetCompliance } from '@shared/characters/compliance'
import type { CharacterAssetCompliance, CharacterAssetComplianceEntry } from '@shared/characters/types'
import { sanitizeLog } from '@shared/logging/redact'
import {
  asList,
  asRecord,
  errorMessage,
  nowIso,
  parseJson,
  recordList,
  trimmedText,
  type UnknownRecord,
  uniqueTrimmedList,
} from '@shared/values'
import { askOnce, createInsistence, type Insist } from './insist'

export type ComplianceWorkspace = Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'writeRecords'>

interface ComplianceOptions {
  workspace: ComplianceWorkspace
  checkImage(projectId: string, image: string, name: string, insist: Insist): Promise<CharacterAssetComplianceEntry>
  /** Ends a run where it stands; its image stays "processing". */
  signal: AbortSignal
}

interface Check {
  projectId: string
  characterId: string
  imagePaths?: readonly string[]
  force: boolean
  onVerdict?(imagePath: string, verdict: CharacterAssetComplianceEntry): void
  /** Without it, a request that fails is not repeated: the author is there, and can ask again. */
  insistFor?(imagePath: string): Insist
}

const COLUMNS = 'id, name, character_images_json, appearance_variants_json, character_profile_json'

function readRow(db: SqliteDatabase, { projectId, characterId }: Check): UnknownRecord {
  const row = db
    .prepare(`SELECT ${COLUMNS} FROM characters WHERE project_id = ? AND id = ?`)
    .get(projectId, characterId)
  if (!row) throw new Error('当前项目角色不存在')
  return asRecord(row)
}

function imagesOf(row: UnknownRecord): string[] {
  const variantImages = recordList(parseJson(row.appearance_variants_json)).flatMap(({ images }) => asList(images))
  return uniqueTrimmedList([...asList(parseJson(row.character_images_json)), ...variantImages])
}

const profileOf = (row: UnknownRecord) => asRecord(parseJson(row.character_profile_json))
const complianceOf = (row: UnknownRecord) => normalizeCharacterAssetCompliance(profileOf(row).assetCompliance)

/** Only this image's entry, since another check of the character may be under way. */
function persistCompliance(
  db: SqliteDatabase,
  check: Check,
  image: string,
  entry: CharacterAssetComplianceEntry | undefined,
): void {
  const row = readRow(db, check)
  const profile = { ...profileOf(row), assetCompliance: { ...complianceOf(row), [image]: entry } }
  db.prepare('UPDATE characters SET character_profile_json = ? WHERE project_id = ? AND id = ?').run(
    JSON.stringify(profile),
    check.projectId,
    check.characterId,
  )
}

export function createCharacterAssetComplianceService({ workspace, checkImage, signal }: ComplianceOptions) {
  async function verdictOn(
    { projectId, insistFor }: Check,
    image: string,
    name: string,
  ): Promise<CharacterAssetComplianceEntry> {
    const verdict = await checkImage(projectId, image, name, insistFor?.(image) ?? askOnce).catch(
      (error): CharacterAssetComplianceEntry => {
        if (fateOf(error) === 'disowned') throw error
        return {
          status: 'failed',
          checkedAt: nowIso(),
          errorMessage: errorMessage(error, 'Seedance 素材校验失败'),
        }
      },
    )
    signal.throwIfAborted()
    // The provider may quote the signed address.
    return verdict.errorMessage ? { ...verdict, errorMessage: sanitizeLog(verdict.errorMessage) } : verdict
  }

  /** What it answers also tells of requests that failed; only verdicts are kept. */
  async function validate(check: Check): Promise<CharacterAssetCompliance> {
    signal.throwIfAborted()
    const db = await workspace.ensureWorkspaceDb()
    const row = readRow(db, check)
    const name = `${trimmedText(row.name) || '角色'}参考图`
    const before = complianceOf(row)
    const targets = imagesOf(row)
      .filter((image) => !check.imagePaths?.length || check.imagePaths.includes(image))
      .filter((image) => check.force || before[image]?.status !== 'active')

    const entity = { projectId: check.projectId, entityId: check.characterId }
    const verdicts = new Map<string, CharacterAssetComplianceEntry>()
    for (const image of targets) {
      const store = (entry?: CharacterAssetComplianceEntry) =>
        runWithSqliteBusyRetry(() => persistCompliance(db, check, image, entry))
      await store({ status: 'processing' })
      const verdict = await verdictOn(check, image, name).catch(async (error) => {
        if (fateOf(error) === 'disowned') await store(before[image])
        throw error
      })
      await store(isFailedRequest(verdict) ? before[image] : verdict)
      verdicts.set(image, verdict)
      // The map shares its column with the profile: a page that saved another field would write its old map back.
      await announceEntity(workspace, { ...entity, entityType: 'character' })
      check.onVerdict?.(image, verdict)
    }
    return { ...complianceOf(readRow(db, check)), ...Object.fromEntries(verdicts) }
  }

  async function validateAll(
    projectId: string,
    force: boolean,
    report: (progress: CharacterAssetValidationProgress) => void,
  ): Promise<ProjectValidationOutcome> {
    const db = await workspace.ensureWorkspaceDb()
    const rows = recordList(
      db.prepare(`SELECT ${COLUMNS} FROM characters WHERE project_id = ? ORDER BY sort_order, id`).all(projectId),
    )
    const total = rows.flatMap(imagesOf).length
    const outcome: ProjectValidationOutcome = {
      complianceByCharacter: {},
      characterCount: rows.length,
      totalImages: total,
      errors: [],
    }
    let completed = 0
    const insist = createInsistence(signal)
    for (const row of rows) {
      const character = { characterId: trimmedText(row.id), characterName: trimmedText(row.name) || '未命名角色' }
      const onVerdict: Check['onVerdict'] = (imagePath, { status, errorMessage }) => {
        if (status !== 'active' && status !== 'failed') return
        report({ projectId, ...character, imagePath, status, completed: ++completed, total, errorMessage })
      }
      const insistFor = (imagePath: string) =>
        insist((isWaiting) => {
          const status = isWaiting ? 'waiting' : 'processing'
          report({ projectId, ...character, imagePath, status, completed, total })
        })
      try {
        const check = { projectId, ...character, force, onVerdict, insistFor }
        outcome.complianceByCharacter[character.characterId] = await validate(check)
      } catch (error) {
        if (fateOf(error) === 'disowned') throw error
        outcome.errors.push({ ...character, error: errorMessage(error, '角色素材校验失败') })
      }
    }
    return outcome
  }

  return { validate, validateAll }
}
