import type { AdaptationSession } from '../session'

export async function openLocalRun({ error }: AdaptationSession): Promise<void> {
  error.value = '这一轮由旧版本创建，目前只能查看和编辑，不能继续分析。'
}

export const runLocalStep = openLocalRun
