import { spawn } from 'node:child_process'

// Each runs `cat`, which ends with its input, and so with this process too.
const INHIBITORS: Partial<Record<NodeJS.Platform, [program: string, ...args: string[]]>> = {
  linux: ['systemd-inhibit', '--what=idle:sleep', '--who=砚舟写作', '--why=采集 IP 列表', 'cat'],
  darwin: ['caffeinate', '-i', 'cat'],
}

/** Keeps the machine from falling asleep until the answered function is called. Without a program for that it may. */
export function keepAwake(): () => void {
  const [program, ...args] = INHIBITORS[process.platform] ?? []
  if (!program) return () => {}
  const child = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'] })
  child.on('error', () => {})
  child.stdin.on('error', () => {})
  return () => void child.stdin.end()
}
