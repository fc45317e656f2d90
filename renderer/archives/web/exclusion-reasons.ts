/** The backend names most reasons in English. */
const REASONS: Record<string, string> = {
  'Desktop chats and private assistant state omitted': '桌面聊天和助手私有状态不迁移',
  'Desktop execution history omitted': '桌面 AI 运行记录不迁移',
  'Private fields or existing cloud identities omitted': '已排除私密字段或旧云端标识',
  'Desktop run provenance is unavailable': '桌面运行来源无法迁移',
  'Base appearance absent from archive': '归档缺少基础造型',
  'Voice recording unavailable': '录音不可用',
  'Desktop image compliance receipts omitted': '桌面图片合规记录不迁移',
  'Existing cloud asset references omitted': '旧云素材引用不迁移',
  'Source document link unavailable; snapshot content retained': '来源链接不可用，已保留内容快照',
  'Allocation source absent from archive': '归档缺少分配来源',
  'Desktop generation state omitted': '桌面生成状态不迁移',
  'Desktop viewport omitted': '桌面视图位置不迁移',
  'Project metadata not selected': '未选择项目信息',
  'Desktop project Skill configurations omitted': '桌面项目技能配置不迁移',
  'Desktop assistant templates omitted': '桌面助手模板不迁移',
  'Nonportable project fields omitted': '已排除无法迁移的项目字段',
  'Unsupported manifest module': '暂不支持此归档模块',
  'Declared records absent from archive': '归档实际记录少于清单声明',
  'Reference original not selected or without a migrated reference work': '未选择参考原文，或对应参考作品未迁移',
  'Unreferenced project file; no portable owner or canvas state': '文件没有可迁移的所属记录或画布状态',
  'Unsupported or out-of-scope archive entry': '归档条目不受支持或超出迁移范围',
}

/**
 * The first matching pattern wins. Each is anchored at one end only, because the text at the other
 * end varies: any reason that ends in "file missing from archive" gets the same sentence, whatever
 * stands before it.
 */
const PATTERNS: [RegExp, string][] = [
  [/^Not selected/, '本次未选入迁移范围'],
  [/target module not selected$/, '引用的内容所在模块未选中'],
  [/target absent from archive$/, '归档缺少被引用的内容'],
  [/file missing from archive$/, '归档缺少被引用的媒体文件'],
  [/external, inline or out-of-scope reference$/, '媒体引用属于外部、内嵌或超范围内容'],
]

/**
 * The whole text has to consist of Han characters, the listed punctuation, digits and whitespace.
 * One Latin letter makes it fail, and so does an empty string, as at least one character is
 * needed.
 */
const CHINESE = /^[\p{Script=Han}，。；：（）、\d\s]+$/u

/** Why something of an archive stays behind, in the author's language. */
export function exclusionReason({ module, reason }: { module: string; reason: string }): string {
  // For these two modules the reason is not looked at, so no wording from the backend can change
  // the answer.
  if (module === 'aiRuns') return '桌面 AI 运行记录不迁移'
  if (module === 'assistantSessions') return '桌面聊天和助手私有状态不迁移'
  const [, matching] = PATTERNS.find(([pattern]) => pattern.test(reason)) ?? []
  if (matching) return matching
  // The check for an own key keeps a reason such as "constructor" from finding a member that the
  // object inherits.
  if (Object.hasOwn(REASONS, reason)) return REASONS[reason] ?? ''
  // A reason already in Chinese is shown as it came. Unknown English or mixed text becomes the
  // general sentence, so it never reaches the author raw.
  return CHINESE.test(reason) ? reason : '此项未通过迁移检查'
}
