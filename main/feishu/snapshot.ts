// What a publish tells the cloud of a project's characters, scenes and props.
import { sanitizeSegment } from '@main/asset-files/paths'
import { sha256Of } from '@main/support/file-digests'
import type { ProjectContent } from '@main/workspace/snapshot/project'
import { lookNameOf } from '@shared/characters/appearance'
import type { CharacterRecord } from '@shared/characters/types'
import { formatCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { createCurrentTitles } from '@shared/episodes/episode-titles'
import type { PropItemRecord } from '@shared/props/types'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { writtenText } from '@shared/stand-ins/texts'
import { stableStringify, uniqueTrimmedList } from '@shared/values'
import { labelled } from './summary'

const MB = 2 ** 20
export const MAX_FEISHU_ASSET_BYTES = 20 * MB

const SUPPORTED_IMAGE_MIME = new Map(
  Object.entries({
    'image/png': 'png',
    'image/jpeg': 'jpg',
    'image/webp': 'webp',
    'image/gif': 'gif',
    'image/bmp': 'bmp',
  }),
)
const TOLD_AS_THEY_ARE = /^(?:图片数据格式无效|图片类型不受支持|图片内容为空|图片超过飞书单素材)/
const NAMELESS = { character: '未命名人物', scene_location: '未命名场景', prop: '未命名道具' }

export interface FeishuPublishAsset {
  assetKey: string
  sha256: string
  fileName: string
  mime: string
  size: number
}

interface PreflightFailure {
  assetKey: string
  entityType: string
  sourceId: string
  displayName: string
  error: string
}

const MOST_NAMED = 3

/** The cloud counts the pictures that could not go along. Only here is it known which they are. */
export function describeFailures(failures: readonly PreflightFailure[]): string {
  const named = failures.slice(0, MOST_NAMED).map(({ assetKey, displayName, error }) => {
    const position = Number(assetKey.slice(assetKey.lastIndexOf(':') + 1))
    return `${displayName}第 ${position + 1} 张：${error}`
  })
  return named.join('；') + (failures.length > MOST_NAMED ? `；等 ${failures.length} 张` : '')
}

function parseDataUrl(text: string): { bytes: Buffer; mime: string; extension: string } {
  const [head, written = ''] = /^data:([^;,]*);base64,/.exec(text) ?? []
  if (!head || head.length === text.length) throw new Error('图片数据格式无效')
  const mime = written.toLowerCase()
  const extension = SUPPORTED_IMAGE_MIME.get(mime)
  if (!extension) throw new Error(`图片类型不受支持：${written || 'unknown'}`)
  const bytes = Buffer.from(text.slice(head.length), 'base64')
  if (bytes.length === 0) throw new Error('图片内容为空')
  if (bytes.length > MAX_FEISHU_ASSET_BYTES) {
    throw new Error(`图片超过飞书单素材 20 MB 限制（${(bytes.length / MB).toFixed(1)} MB）`)
  }
  return { bytes, mime, extension }
}

/** The team reads this text, so it names no path of the author's machine. */
function safePreflightError(error: unknown): string {
  const message = error instanceof Error ? error.message.trim() : ''
  return TOLD_AS_THEY_ARE.test(message) ? message.slice(0, 500) : '图片读取或转换失败，请确认原文件仍然存在且可访问'
}

const titlesOf = (passages: readonly { chapterTitle: string }[]) => passages.map(({ chapterTitle }) => chapterTitle)
const compacted = (passages: readonly { snippet: string }[]) =>
  uniqueTrimmedList(passages.map(({ snippet }) => snippet)).join('\n')

export type PreparedSnapshot = Awaited<ReturnType<typeof prepareFeishuPublishingSnapshot>>

export async function prepareFeishuPublishingSnapshot(
  { project, workspace }: Pick<ProjectContent, 'project' | 'workspace'>,
  resolveImage: (value: string) => Promise<string>,
  signal?: AbortSignal,
) {
  const assets: FeishuPublishAsset[] = []
  const preflightFailures: PreflightFailure[] = []
  const bytesByKey = new Map<string, Buffer>()
  const currentTitles = createCurrentTitles(workspace.chapters)
  const sourceTexts = (record: SceneLocationRecord | PropItemRecord) => ({
    episodes: currentTitles(record, record.chapterTitles),
    originalDescription: compacted(record.evidence) || writtenText(record.description),
  })

  async function withImages(
    entityType: keyof typeof NAMELESS,
    record: { id: string; name: string },
    images: string[],
    looks: CharacterRecord['appearanceVariants'] = [],
  ) {
    const [sourceId, displayName] = [record.id, record.name || NAMELESS[entityType]]
    const assetKeys: string[] = []
    for (const [position, image] of images.entries()) {
      signal?.throwIfAborted()
      if (!image.trim()) continue
      const assetKey = `${entityType}:${sourceId}:${position}`
      try {
        const { bytes, mime, extension } = parseDataUrl(await resolveImage(image.trim()))
        const shown = [displayName, lookNameOf(looks, image)].filter(Boolean).join('-')
        const fileName = `${sanitizeSegment(shown, NAMELESS[entityType])}-${position + 1}.${extension}`
        assets.push({ assetKey, sha256: sha256Of(bytes), fileName, mime, size: bytes.length })
        bytesByKey.set(assetKey, bytes)
        assetKeys.push(assetKey)
      } catch (error) {
        preflightFailures.push({ assetKey, entityType, sourceId, displayName, error: safePreflightError(error) })
      }
    }
    return { entityType, sourceId, displayName: record.name, assetKeys, baseAssetKey: assetKeys[0] }
  }

  const entities: Record<'characters' | 'sceneFamilies' | 'sceneLocations' | 'props', object[]> = {
    characters: [],
    sceneFamilies: workspace.sceneFamilies.map((family) => ({
      entityType: 'scene_family',
      sourceId: family.id,
      displayName: family.name,
      episodes: currentTitles(family, titlesOf(family.sourceRefs)),
      originalDescription: compacted(family.sourceRefs),
      descriptionSummary: labelled({ 场景说明: family.description, 统一视觉规则: family.sharedVisualRules }),
      assetKeys: [],
    })),
    sceneLocations: [],
    props: [],
  }
  for (const character of workspace.characters) {
    entities.characters.push({
      ...(await withImages('character', character, character.characterImages, character.appearanceVariants)),
      originalDescription: writtenText(character.description),
      descriptionSummary: labelled({
        角色定位: character.role,
        当前年龄: character.ageProfile.ageDescription,
        外型描述: character.appearanceDescription,
        正常声线: formatCharacterVoiceProfile(character.defaultVoiceProfile),
      }),
    })
  }
  for (const scene of workspace.sceneLocations) {
    entities.sceneLocations.push({
      ...(await withImages('scene_location', scene, scene.sceneImages)),
      ...sourceTexts(scene),
      descriptionSummary: labelled({
        场景说明: scene.description,
        视觉描述: scene.visualDescription,
        族组角色: scene.familyRole,
        资产状态: scene.assetState.stateLabel,
      }),
      parentSourceId: scene.familyId || undefined,
    })
  }
  for (const prop of workspace.propItems) {
    entities.props.push({
      ...(await withImages('prop', prop, prop.propImages)),
      ...sourceTexts(prop),
      descriptionSummary: labelled({
        视觉描述: prop.visualDescription,
        剧情功能: prop.storyFunction,
        当前状态: prop.currentState,
      }),
    })
  }

  const content = { projectId: project.id, projectTitle: project.title, entities, assets, preflightFailures }
  return { snapshot: { ...content, snapshotHash: sha256Of(stableStringify(content)) }, bytesByKey }
}
