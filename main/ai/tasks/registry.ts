import type { AiTaskHandler } from '@shared/ai/handler'
import { adaptationHandlers } from './adaptation/handlers'
import { assetHandlers } from './assets/handlers'
import { bootstrapHandlers } from './bootstrap/handlers'
import { fusionHandlers } from './fusion/handlers'
import { globalAssistantHandlers } from './global-assistant/handlers'
import { marketHandlers } from './market/handlers'
import { openingHandlers } from './opening/handlers'
import { outlineHandlers } from './outline/handlers'
import { referenceHandlers } from './reference/handlers'
import { reviewHandlers } from './review/handlers'
import { screenplayHandlers } from './screenplay/handlers'
import { storyHandlers } from './story/handlers'
import { storyboardHandlers } from './storyboard/handlers'
import { writingHandlers } from './writing/handlers'

export type GetTaskHandler = (task: string) => AiTaskHandler | Promise<AiTaskHandler>

function unsupportedTaskError(task: string): Error {
  return new Error(`当前版本不支持此 AI 任务：${task || '（未指定）'}`)
}

export function createTaskRegistry(handlers: readonly AiTaskHandler[]): (task: string) => AiTaskHandler {
  const byKind = new Map<string, AiTaskHandler>()
  for (const handler of handlers) {
    if (byKind.has(handler.name)) throw new Error(`${handler.name} has two handlers`)
    byKind.set(handler.name, handler)
  }
  return (task) => {
    const handler = byKind.get(task)
    if (!handler) throw unsupportedTaskError(task)
    return handler
  }
}

export const getTaskHandler = createTaskRegistry([
  ...writingHandlers,
  ...globalAssistantHandlers,
  ...outlineHandlers,
  ...assetHandlers,
  ...reviewHandlers,
  ...screenplayHandlers,
  ...openingHandlers,
  ...storyHandlers,
  ...storyboardHandlers,
  ...bootstrapHandlers,
  ...referenceHandlers,
  ...adaptationHandlers,
  ...fusionHandlers,
  ...marketHandlers,
])
