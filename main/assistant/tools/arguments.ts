import { scalarText, type UnknownRecord } from '@shared/values'

export const textParameter = (description: string) => ({ type: 'string', description })

export const textListParameter = (description: string) => ({ type: 'array', items: { type: 'string' }, description })

export function requiredText(args: UnknownRecord, name: string): string {
  const text = scalarText(args[name])
  if (!text) throw new Error(`参数 ${name} 不能为空`)
  return text
}
