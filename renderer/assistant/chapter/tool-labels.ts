import { BookOpen, List, PenLine, Search } from '@lucide/vue'
import type { AssistantToolCall } from '@shared/assistant/types'
import type { UnitWords } from '@shared/text/unit-words'
import { trimmedText } from '@shared/values'
import type { Component } from 'vue'

const ICONS = new Map<string, Component>(
  Object.entries({ read_chapter: BookOpen, edit_chapter: PenLine, list_chapters: List }),
)

const DATA_NAMES = new Map(
  Object.entries({
    characters: '角色设定',
    worldview: '世界观',
    plotThreads: '剧情线索',
    plot_threads: '剧情线索',
    knowledge: '项目知识库',
    deconstructionLibrary: '拆书知识库',
    deconstruction_library: '拆书知识库',
    style: '写作风格',
  }),
)

export const chapterToolIcon = ({ toolName }: AssistantToolCall) => ICONS.get(toolName) ?? Search

export function chapterToolLabel({ toolName, args }: AssistantToolCall, { unit, outline }: UnitWords): string {
  const dataType = trimmedText(args.entity_type ?? args.entityType)
  const skillId = trimmedText(args.skill_id)
  const labels = {
    read_chapter: trimmedText(args.chapter_id ?? args.chapterId) ? `读取${unit}` : `读取当前${unit}`,
    edit_chapter: `编辑${unit}`,
    search_project: '搜索项目',
    list_chapters: `${unit}列表`,
    read_project_data: `读取${dataType === 'outline' ? unit + outline : (DATA_NAMES.get(dataType) ?? '项目数据')}`,
    skill_load: skillId ? `加载技能：${skillId}` : '加载写作技能',
    skill_read_reference: trimmedText(args.file) ? '读取技能文件' : '读取技能参考',
    skill_glob: '浏览技能文件',
    skill_run_script: '执行技能脚本',
    knowledge_save_document: '保存知识文档',
  }
  return new Map(Object.entries(labels)).get(toolName) ?? toolName
}
