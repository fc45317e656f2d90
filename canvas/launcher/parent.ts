const CHECK_MS = 500

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** An orphan gets another parent, or on Windows keeps the id of one that is gone. */
export function endWithParent(): void {
  const parent = process.ppid
  setInterval(() => {
    if (process.ppid !== parent || !isRunning(parent)) process.exit(0)
  }, CHECK_MS).unref()
  // It can have died before this process looked. Then nobody reads the ready line.
  process.stdout.on('error', () => process.exit(0))
}
