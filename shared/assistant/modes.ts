export const GLOBAL_ASSISTANT_MODE_OPTIONS = [
  { id: 'ingest', label: '录入', description: '整理长设定、粗大纲和项目草稿' },
  { id: 'correct', label: '修正', description: '纠正世界观、人设和大纲跑偏' },
  { id: 'audit', label: '审计', description: '检查 OOC、冲突和伏笔问题' },
] as const

export type GlobalAssistantMode = (typeof GLOBAL_ASSISTANT_MODE_OPTIONS)[number]['id']
