// Sample answers for a story's material, where a filled-in template would be too thin to try a panel with.

const IDEAS = [
  ['没有署名的信', '林晚发现信封上的火漆是自己三年前丢失的那枚印章盖的。', '信物'],
  ['船夫认得她', '船夫收钱时少要了一半，说另一半三年前已经有人替她付过。', '旧账'],
  ['空宅里的灯', '对岸的灯每晚亮一刻钟，恰好是渡船过江所需的时间。', '悬念'],
  ['多出来的乘客', '船到江心，吃水比两个人该有的深了一寸。', '危机'],
]

function sampleInspirations(prompt: string) {
  // The last focus line wins when the prompt has several. Without one, type is undefined and
  // JSON.stringify leaves the member out.
  const type = [...prompt.matchAll(/^灵感焦点：(.+)$/gm)].at(-1)?.[1]
  return {
    entries: IDEAS.map(([title, idea, tag]) => ({
      type,
      title: `示例：${title}`,
      content: `【示例】${idea}（本地云的示例，不是模型的创作。）`,
      tags: ['示例', tag],
    })),
  }
}

function sampleWorldviewEntry(prompt: string) {
  return {
    type: /^- 词条分类：(.+)$/m.exec(prompt)?.[1] ?? '法则',
    title: '示例：夜渡之约',
    content:
      '【示例】入夜后过江的人不付船钱，只须留下一句真话；说了谎的，船会在天亮时回到原来的渡口。船夫因此知道两岸所有的秘密，却终身不得上岸。（本地云的示例，不是模型的创作。）',
  }
}

/** One paragraph under each heading that the prompt asks for. */
function sampleAuditReport(prompt: string): string {
  // Takes the text between the output format heading and the next second-level heading.
  // Third-level headings do not end it, because the pattern wants a space after two number signs.
  const format = /^## 输出格式$([\s\S]*?)^## /m.exec(prompt)?.[1] ?? ''
  // The first heading gets the overall grade, and each later one gets a stock bullet.
  const [summary, ...others] = format.match(/^### .+$/gm) ?? []
  return [
    `${summary}\n\n【示例】整体健康度：**良**。这份报告由本地云给出，没有读过你的作品，只用来试用流程。`,
    ...others.map((heading) => `${heading}\n\n- 示例：连接模型后，这里是依据世界状态得出的结论。`),
  ].join('\n\n')
}

/**
 * Returns undefined for a task type that has no sample here, so a caller can tell this from an
 * answer.
 */
export function sampleStoryAnswer(taskType: string, prompt: string): string | undefined {
  if (taskType === 'inspiration-pack') return JSON.stringify(sampleInspirations(prompt))
  if (taskType === 'worldview-entry' || taskType === 'worldview-enhance')
    return JSON.stringify(sampleWorldviewEntry(prompt))
  return taskType === 'story-deep-audit' ? sampleAuditReport(prompt) : undefined
}
