// Where the three panels differ in a text or a habit. What differs only by the kind's label stands in its flow.
import { labelledOptions } from '@renderer/design/options'
import type { AssetEntityType } from '@shared/images/types'

interface AssetWording {
  title: string
  /** The second line of an empty library. */
  emptyHint: string
  /** The tile of the first image. */
  cover: string
  created: string
  updated: string
  noImageFiles: string
  deleteOne: { title: string; content(name: string): string; positiveText: string }
  /** What goes with the records when all are deleted, and when some are. */
  goesWithAll: string
  goesWithSome: string
  /** What stays when only images are deleted. */
  keptBesideImages: string
  /** Absent for a kind whose descriptions cannot be cleared. */
  clearing?: { busy: string; scope: string }
  retouch: {
    label: string
    success: string
    successElsewhere?: string
    failure: string
    saveFailure: string
    started?: string
  }
  /** New images count as seen when one of them is previewed; for some kinds opening the editor is enough. */
  isSeenInEditor: boolean
  /** A redrawn image takes over the preview only from its own source, not from any image of the entity. */
  previewFollowsSourceOnly: boolean
}

export const ASSET_WORDING: Record<AssetEntityType, AssetWording> = {
  character: {
    title: '角色图鉴',
    emptyHint: '先写下名字和简介，再为角色定下形象与声音。',
    cover: '当前封面候选',
    created: '已新增角色草稿',
    updated: '角色信息已更新',
    noImageFiles: '请选择图片文件',
    deleteOne: {
      title: '确认删除角色',
      content: (name) => `确定要删除”${name}”吗？删除后角色资料将无法恢复。`,
      positiveText: '确认删除',
    },
    goesWithAll: '，以及关联的关系、组织归属和图鉴图片引用',
    goesWithSome: '同时会清理关联关系和组织归属；',
    keptBesideImages: '、形象版本、关系和声音',
    clearing: {
      busy: '角色外型正在生成，请等待生成完成后再清空描述',
      scope:
        '基础外型描述、面部/发型/身材/气质锚点、常驻服装/鞋履/配饰，以及所有形象版本的稳定特征、状态差异和生成提示词。角色简介、图片、声音、关系和形象版本均保留',
    },
    retouch: {
      label: '角色图片修图',
      success: '角色图片已按意见修改并保存',
      failure: '角色图片修图失败',
      saveFailure: '角色修图结果保存失败',
    },
    isSeenInEditor: true,
    previewFollowsSourceOnly: false,
  },
  scene: {
    title: '场景图谱',
    emptyHint: '记下故事发生的地点，再为它生成或上传画面。',
    cover: '封面',
    created: '已新增场景',
    updated: '场景已更新',
    noImageFiles: '请选择或拖入图片文件',
    deleteOne: { title: '确认删除场景', content: (name) => `确定删除“${name}”吗？`, positiveText: '确认删除' },
    goesWithAll: '',
    goesWithSome: '',
    keptBesideImages: '及关联资料',
    clearing: {
      busy: '场景视觉描述正在生成，请等待生成完成后再清空描述',
      scope: '视觉描述。场景说明、原文证据、图片、色卡、场景状态和族组规则均保留',
    },
    retouch: {
      label: '预览修图',
      success: '图片已按意见修改并保存',
      successElsewhere: '图片已按意见修改并保存到原场景',
      failure: '图片修图失败',
      saveFailure: '高清放大结果保存失败',
      started: '修图已开始，可继续处理其它图片',
    },
    isSeenInEditor: false,
    previewFollowsSourceOnly: true,
  },
  prop: {
    title: '道具图谱',
    emptyHint: '记下信物、兵器、文书这些推动情节的物件，再为它生成或上传图片。',
    cover: '封面',
    created: '道具已创建',
    updated: '道具已更新',
    noImageFiles: '请选择图片文件',
    deleteOne: { title: '删除道具', content: (name) => `确定删除「${name}」吗？`, positiveText: '删除' },
    goesWithAll: '',
    goesWithSome: '',
    keptBesideImages: '及关联资料',
    retouch: {
      label: '道具图片修图',
      success: '道具图片已按意见修改并保存',
      failure: '道具图片修图失败',
      saveFailure: '道具修图结果保存失败',
    },
    isSeenInEditor: true,
    previewFollowsSourceOnly: false,
  },
}

export const ASSET_IMPORTANCE_LABELS = { core: '核心', recurring: '常见', minor: '次要' } as const
export const ASSET_IMPORTANCE_OPTIONS = labelledOptions(ASSET_IMPORTANCE_LABELS)

export const IMAGE_LINE_OFF = '图片生成暂未接入当前云端线路，请先启用云端作图专线。'
