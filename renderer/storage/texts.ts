import {
  DAYS_BEFORE_CLEANUP,
  type StorageCleanupRequest,
  type StorageOverview,
  type StorageProjectUsage,
  type WholeStorageCleanup,
} from '@shared/storage/types'

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

export function formatSize(bytes: number | null): string {
  if (bytes === null) return '暂不可用'
  const unit = Math.min(UNITS.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10))
  return `${(bytes / 1024 ** unit).toFixed(unit ? 1 : 0)} ${UNITS[unit]}`
}

export interface CleanupOffer {
  kind: WholeStorageCleanup
  name: string
  note: string
  action: string
  bytes(overview: StorageOverview): number
  /** Without one the clean-up runs at once. */
  question?: { title: string; content: string }
}

export const CLEANUP_OFFERS: readonly CleanupOffer[] = [
  {
    kind: 'safe-cache',
    name: '缓存',
    note: '缩略图等临时文件，需要时会重新生成。',
    action: '清理缓存',
    bytes: (overview) => overview.safeCacheBytes + overview.browserCacheBytes,
  },
  {
    kind: 'old-backups',
    name: '旧备份',
    note: '较早的自动备份；最近一份始终保留。',
    action: '清理备份',
    bytes: (overview) => overview.oldBackupBytes,
    question: {
      title: '清理旧备份',
      content: '将永久删除较早的自动备份，之后无法再恢复到那些时间点。最近的完整自动备份和数据库安全备份会保留。',
    },
  },
  {
    kind: 'database',
    name: '数据库空闲页',
    note: '删改内容后留下的空位；作品内容不变。',
    action: '整理数据库',
    bytes: (overview) => overview.databaseReclaimableBytes,
    question: {
      title: '整理数据库',
      content: '将收回删改后留下的空位，现有项目的内容全部保留。作品较多时需要一些时间，期间请不要退出。',
    },
  },
  {
    kind: 'deleted-pictures',
    name: '已删除的图片',
    note: '从图鉴中删除、别处也不再使用的图片文件。',
    action: '清理图片',
    bytes: (overview) => overview.deletedPictureBytes,
    question: {
      title: '清理已删除的图片',
      content:
        '这些图片会永久删除，以后恢复旧备份时也不会回来。别处还在用的图片会保留，团队作品的图片删除满 30 天才清理。',
    },
  },
  {
    kind: 'removed-cards',
    name: '移除的画布卡片',
    note: `移除超过 ${DAYS_BEFORE_CLEANUP} 天的卡片生成的图片、视频和音频。`,
    action: '清理卡片',
    bytes: (overview) => overview.removedCardBytes,
    question: {
      title: '清理移除的画布卡片',
      content: `移除超过 ${DAYS_BEFORE_CLEANUP} 天的卡片和它们生成的内容会永久删除，不能再从“已移除”放回；分镜带来的卡片可以重新带入，但要再次计费。其他卡片还在用的内容会保留。`,
    },
  },
  {
    kind: 'ended-jobs',
    name: '结束的长文任务',
    note: `结束超过 ${DAYS_BEFORE_CLEANUP} 天、成果都已收下的提取和拆书任务。`,
    action: '清理任务',
    bytes: (overview) => overview.endedJobBytes,
    question: {
      title: '清理结束的长文任务',
      content: `结束超过 ${DAYS_BEFORE_CLEANUP} 天的任务和通读记录会永久删除。以后再提取同样的章节，要重新通读、再次计费。没有收下的成果、已入库的资产和拆书文档都保留。`,
    },
  },
  {
    kind: 'deleted-projects',
    name: '已删除项目的残留',
    note: '遗留的文件，以及只含已删除项目的备份。',
    action: '清理残留',
    bytes: (overview) => overview.deletedProjectBytes,
    question: {
      title: '清理已删除项目的残留',
      content:
        '将永久删除已删除项目遗留的文件，以及仅包含已删除项目的自动备份，无法撤销。未删除的项目和共用备份会保留。',
    },
  },
]

/** Said of the backups, beside their size. */
export const LEFT_OUT_OF_BACKUPS =
  'IP 每日监控的数据较大时不进自动备份，可以重新同步。其余数据超过 20 GB 时，只备份文字、画布、任务记录和技能，不含图片和视频。'

const CACHE_KEPT = '当前打开的窗口缓存已保护，其余缓存会按需重新生成。'

export const WHAT_STAYED: Record<StorageCleanupRequest['kind'], string> = {
  'deleted-projects': '已清理确认删除的项目残留；保留未删除项目、当前工作状态和共用备份。',
  'deleted-pictures': '已保留仍在使用的图片；自动备份中的副本随旧备份一起释放空间。',
  'removed-cards': '已保留仍在使用的内容；自动备份中的副本随旧备份一起释放空间。',
  'ended-jobs': '已保留能继续的任务和还没有收下的成果。',
  'old-backups': '已保留最近的完整自动备份和数据库安全备份。',
  database: '已整理数据库空闲页，现有项目内容保留。',
  'safe-cache': CACHE_KEPT,
  'project-cache': CACHE_KEPT,
}

export const SESSIONS_PENDING = '少量会话文件将在下次启动时自动清理，无需重复操作。'

export function removalQuestion({ title, reclaimableBytes }: StorageProjectUsage, orders = '', unshared = '') {
  return {
    title: `移除“${title}”的本机项目`,
    content:
      `${orders}预计释放约 ${formatSize(reclaimableBytes)}。` +
      '将永久删除本机正文、项目资料、图片、音视频、画布、任务记录、审核草稿及项目专属 Skill，' +
      '并清理仅包含已删除项目的自动备份，无法撤销。团队云副本及包含未删除项目的共用备份保留。' +
      '建议先在项目设置中导出 .pvan 归档到其他磁盘。共享数据库的空闲页会复用，不计入预计释放量。' +
      unshared,
    positiveText: '永久移除本机项目',
  }
}
