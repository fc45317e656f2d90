import type { JsonModule } from '@shared/archives/json-envelope'

export interface JsonModuleTexts {
  label: string
  dialogTitle: string
  exported: string
  failed: string
}

function textsOf(label: string, subject = label): JsonModuleTexts {
  const [exported, failed] = [`${subject}已导出`, `导出${subject}失败，请稍后重试`]
  return { label, dialogTitle: `导出${label} JSON`, exported, failed }
}

/** `unit` is the project's word for its chapters. */
export function jsonModuleTexts(unit: string): Record<JsonModule, JsonModuleTexts> {
  return {
    project: { ...textsOf('完整项目', '项目数据'), failed: '导出 JSON 失败，请稍后重试' },
    characters: textsOf('角色资料'),
    scenes: textsOf('场景图谱'),
    props: textsOf('道具图谱'),
    outline: textsOf('大纲节点'),
    inspiration: textsOf('灵感卡片'),
    relations: textsOf('关系组织', '关系组织数据'),
    chapters: textsOf(`${unit}数据`),
  }
}
