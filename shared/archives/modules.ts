/** What a manifest counts and an import selects, in the order of both. */
export const ARCHIVE_MODULE_LABELS = {
  project: '项目信息',
  worldview: '世界观',
  characters: '角色与势力',
  relations: '关系组织',
  scenes: '场景图谱',
  props: '道具图谱',
  inspiration: '灵感卡片',
  outline: '大纲',
  plotThreads: '伏笔线',
  chapters: '章节正文',
  chapterVersions: '章节版本',
  chapterParallelDocuments: '剧本拆分文档',
  workflowDocuments: '流程文档',
  knowledgeDocuments: '知识文档',
  referenceWorks: '参考作品',
  aiRuns: 'AI 运行记录',
  assistantSessions: '助手会话',
  fusion: '融合画布',
  referenceNovelAssets: '参考原文资产',
}

export type ProjectArchiveModule = keyof typeof ARCHIVE_MODULE_LABELS
export type ModuleSelection = ReadonlySet<ProjectArchiveModule>

export const ALL_ARCHIVE_MODULES = Object.keys(ARCHIVE_MODULE_LABELS) as readonly ProjectArchiveModule[]

/** Each row names all that its module needs, so one pass suffices. */
const NEEDS: Partial<Record<ProjectArchiveModule, ProjectArchiveModule[]>> = {
  relations: ['characters'],
  chapters: ['outline'],
  chapterVersions: ['chapters', 'outline'],
  chapterParallelDocuments: ['chapters', 'outline'],
  workflowDocuments: ['outline'],
  referenceNovelAssets: ['referenceWorks'],
  aiRuns: ['knowledgeDocuments'],
}

/** The modules with all that they need. No list selects everything. */
export function expandModules(modules: readonly unknown[] = ALL_ARCHIVE_MODULES): ModuleSelection {
  const chosen = ALL_ARCHIVE_MODULES.filter((module) => modules.includes(module))
  return new Set(chosen.flatMap((module) => [module, ...(NEEDS[module] ?? [])]))
}
