import { EventEmitter } from 'node:events'
import { readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { packSkill, type SkillPublication } from '@local-cloud/skills/shelf'
import { startSignedIn } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ZipFile } from 'yazl'
import { cloudSkillOperations } from './operations'
import { createCloudSkillService } from './service'
import { createCloudSkillWorker } from './worker-client'

const FILES = { 'SKILL.md': '---\nversion: 2.1.0\n---\n每段以潮声收尾。' }
const TASK = { task: 'global-assistant', context: {} }

async function setUp(publication: Partial<SkillPublication> = {}) {
  const { cloud, client } = await startSignedIn()
  for (const { skillId } of await cloud.skills.list()) await cloud.skills.withdraw(skillId)
  await cloud.skills.publish({ skillId: 'tide', files: FILES, ...publication })
  const outside = temporaryDirectory()
  const serviceIn = (name: string) =>
    createCloudSkillService({
      cloud: client,
      userDataDir: join(outside, name),
      appVersion: '1.0.0',
      worker: cloudSkillOperations,
    })
  const writtenFiles = () =>
    readdirSync(outside, { recursive: true, encoding: 'utf8' }).filter((path) => statSync(join(outside, path)).isFile())
  const downloads = () => cloud.requestsTo('/api/desktop/skills/artifacts').length
  return { cloud, client, outside, service: serviceIn('data'), serviceIn, writtenFiles, downloads }
}

/** The writer refuses bad names, so a harmless one of the same length is swapped in the bytes. */
async function withEntryNamed(name: string): Promise<Buffer> {
  const harmless = 'z'.repeat(name.length)
  const bytes = await packSkill({ ...FILES, [harmless]: '坏' })
  return Buffer.from(bytes.toString('latin1').replaceAll(harmless, name), 'latin1')
}

function withLink(): Promise<Buffer> {
  const zip = new ZipFile()
  zip.addBuffer(Buffer.from('/etc/passwd'), 'SKILL.md', { mode: 0o120777 })
  zip.end()
  return buffer(zip.outputStream)
}

/** Overwrites a field of the last entry's record in the archive's directory. */
async function declaring(offset: number, value: number, content: Buffer): Promise<Buffer> {
  const bytes = await packSkill({ ...FILES, last: content })
  bytes.writeUInt32LE(value, bytes.lastIndexOf('PK\x01\x02') + offset)
  return bytes
}

const manyFiles = Object.fromEntries(Array.from({ length: 500 }, (_, index) => [`${index}.md`, '']))

test.each<[string, () => Promise<Buffer> | Partial<SkillPublication>]>([
  ['云 Skill 制品包含不安全路径：../x', () => withEntryNamed('../x')],
  ['云 Skill 制品包含不安全路径：..\\x', () => withEntryNamed('..\\x')],
  ['云 Skill 制品包含不安全路径：/tmp/x', () => withEntryNamed('/tmp/x')],
  ['云 Skill 制品包含不安全路径：C:/x', () => withEntryNamed('C:/x')],
  ['云 Skill 制品禁止包含符号链接：SKILL.md', withLink],
  ['云 Skill 文件数超过上限：501/500', () => ({ files: { ...FILES, ...manyFiles } })],
  ['云 Skill 制品根目录缺少 SKILL.md', () => ({ files: { 'tide/SKILL.md': '潮' } })],
  ['云 Skill 解压体积超过 50 MB 上限', () => declaring(24, 1024, Buffer.alloc(51 * 1024 * 1024))],
  ['下载的技能里有损坏的文件：last，请重新同步技能', () => declaring(16, 1, Buffer.from('潮'))],
  ['SKILL_CHECKSUM_MISMATCH', () => ({ checksum: 'a'.repeat(64) })],
  ['SKILL_RESOLVE_INVALID', () => ({ version: '../1' })],
  ['SKILL_ARTIFACT_URL_INVALID', () => ({ artifactUrl: '//elsewhere.test/api/desktop/skills/artifacts/tide/2.1.0' })],
  ['当前技能需要不受支持的入口或远程服务', () => ({ manifest: { entry: 'run.js' } })],
])('a release fails with %s, and nothing of it is left', async (error, make) => {
  const made = await make()
  const { service, writtenFiles } = await setUp(Buffer.isBuffer(made) ? { bytes: made } : made)
  expect(await service.syncCloudSkills()).toMatchObject([{ status: 'error', error }])
  expect(writtenFiles()).toEqual([expect.stringMatching(/state\.json$/)])
})

test('a skill is downloaded once, survives a moved data folder, and goes when the cloud disables it', async () => {
  const { cloud, outside, service, serviceIn, downloads } = await setUp()
  await Promise.all([service.syncCloudSkills(), service.syncCloudSkills()])
  expect(cloud.requestsTo('/api/desktop/skills/catalog')).toHaveLength(1)

  renameSync(join(outside, 'data'), join(outside, 'moved'))
  const moved = serviceIn('moved')
  await moved.syncCloudSkills()
  const [root] = await moved.getActiveCloudSkillRoots()
  expect([root?.version, readFileSync(join(root!.rootDir, 'SKILL.md'), 'utf8'), downloads()]).toEqual([
    '2.1.0',
    FILES['SKILL.md'],
    1,
  ])

  await cloud.skills.disable('tide')
  expect(await moved.syncCloudSkills()).toMatchObject([{ status: 'unauthorized', error: '云技能已禁用' }])
  expect(await moved.getActiveCloudSkillRoots()).toEqual([])
})

test('an invocation undoes what was changed on the disk', async () => {
  const { outside, service, writtenFiles, downloads } = await setUp({
    files: { ...FILES, 'agent-skill.json': '{"instructionReferences":["extra.md"]}', 'extra.md': '不写月亮。' },
  })
  await service.syncCloudSkills()
  for (const path of writtenFiles()) if (/\.(zip|md)$/.test(path)) writeFileSync(join(outside, path), '篡改')
  const { instructions, definition } = await service.resolveCloudSkillForInvocation('tide', TASK, 'canvas-chat')
  expect(instructions).toMatch(/每段以潮声收尾。.*不写月亮。/s)
  expect([definition.cloud?.version, downloads()]).toEqual(['2.1.0', 2])
  await expect(service.resolveCloudSkillForInvocation('other', TASK, 'canvas-chat')).rejects.toThrow('云技能授权已撤销')
})

test('a sync that a sign-out overtakes writes nothing', async () => {
  const { cloud, client, service, writtenFiles } = await setUp()
  const stall = cloud.fault({ path: '/api/desktop/skills/resolve', stall: 'answer' })
  const refused = expect(service.syncCloudSkills()).rejects.toThrow('云技能账号已变化，请重新选择')
  await cloud.waitForRequest('/api/desktop/skills/resolve')
  await client.logoutDuskmere()
  await service.deactivateCloudSkills()
  stall.release()
  await refused
  expect([writtenFiles(), await service.readCloudSkillState()]).toEqual([[], []])
})

test('a worker that hangs fails all who wait for it, and is replaced', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const start = vi.fn(() => {
    const events = new EventEmitter()
    return Object.assign(events, { postMessage() {}, terminate: () => events.emit('exit', 1) })
  })
  const worker = createCloudSkillWorker(start)
  const load = () => worker.load({ rootDir: '', skillId: 'tide', task: TASK }).catch(({ message }) => message)
  const first = load()
  await vi.advanceTimersByTimeAsync(100_000)
  const second = load()
  await vi.advanceTimersByTimeAsync(20_000)
  const third = load()
  await worker.stop()
  expect(await Promise.all([first, second, third])).toEqual([
    'SKILL_WORKER_TIMEOUT',
    'SKILL_WORKER_TIMEOUT',
    'SKILL_WORKER_EXITED',
  ])
  expect(start).toHaveBeenCalledTimes(2)
})
