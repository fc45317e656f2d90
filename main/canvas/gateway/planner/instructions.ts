// What every plan has to look like, whatever the canvas asks for.
import type { UnknownRecord } from '@shared/values'

const text = (description: string) => ({ type: 'string', description })

/** Lines that enforce a schema want every member required and no other allowed. */
const strictObject = (properties: UnknownRecord) => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
  additionalProperties: false,
})

export const MANAGED_CODEX_PLAN_OUTPUT_SCHEMA = strictObject({
  status: text('本轮结果的状态，只用画布说明里给出的取值'),
  reply: text('直接说给作者听的话'),
  requiresConfirmation: { type: 'boolean', description: '执行 actions 之前是否必须先由作者确认' },
  question: text('缺少关键信息时要问作者的一个问题；不需要提问时为空文本'),
  options: { type: 'array', description: 'question 的可选回答；没有时为空列表', items: { type: 'string' } },
  actions: {
    type: 'array',
    description: '要在画布上依次执行的操作；只是回答或提问时为空列表',
    items: strictObject({
      type: text('画布说明里列出的操作名'),
      argsJson: text('这个操作的参数：一个 JSON 对象的文本，没有参数时为 {}'),
      as: text('给操作结果起的名字，供后面的操作引用；不需要时为空文本'),
    }),
  },
})

export const MANAGED_CODEX_STRICT_SCHEMA_INSTRUCTIONS = [
  '## 输出协议',
  '',
  '最终回答只有一个符合所给 JSON Schema 的对象：前后不加说明，不用代码块。上文若要求别的输出格式，以本协议为准；操作名、参数和状态取值仍以上文为准。',
  '- 你只制定计划，操作由画布在你回答之后执行。reply 说明打算做什么、为什么这样做，不能说成已经完成。',
  '- 能从画布、附图和对话里判断的事不要问。确实缺少决定结果的信息时，在 question 里只问最要紧的一个，options 给 2 至 4 个可以直接选的短答案，actions 留空。',
  '- actions 按执行顺序排列，每项只做一件事。需要前一项的结果时，用 as 给它起名，再按上文的写法引用。',
  '- 卡片、素材和模型的标识只能照抄上文给出的，不能猜测或编造。',
  '- 计划会生成图片、视频或音频，或者会删除、覆盖作者的内容时，requiresConfirmation 为 true。',
  '- argsJson 是写成文本的 JSON 对象，里面的双引号和换行都要转义，例如 "argsJson": "{\\"title\\":\\"渡口夜景\\"}"。',
].join('\n')

export const MANAGED_CODEX_OUTPUT_REPAIR_INSTRUCTIONS = [
  '## 重新输出',
  '',
  '你上一次的回答里，至少有一个 argsJson 不是合法的 JSON 对象文本，整份计划因此无法执行。请重新给出完整的计划，并逐项检查 argsJson：',
  '- 以 { 开头、以 } 结尾，键和文本值都用双引号；',
  '- 文本值里的双引号写成 \\"，换行写成 \\n；',
  '- 没有注释、省略号和多余的逗号；没有参数时写 {}。',
].join('\n')
