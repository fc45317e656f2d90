import { accessSync, constants, existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, parse, resolve } from 'node:path'
import { isInstalled } from '@main/support/installation'

export const APP_DATA_DIR_NAME = 'plotvane'
const EXTERNAL_DATA_DIR_NAME = 'PlotVaneData'
/** Earlier names of the directory. Old JSON exports carry them as their `app`. */
export const PREVIOUS_APP_DATA_DIR_NAME = 'vessa-writing'
export const LEGACY_APP_DATA_DIR_NAME = 'vessa'

interface UserDataPlace {
  userDataDir: string
  /** Holds the start-up log. */
  appDataDir: string
}

export interface Machine {
  env: NodeJS.ProcessEnv
  platform: NodeJS.Platform
  installed: boolean
  /** The root of the drive that the program lies on. */
  driveRoot: string
}

function thisMachine(): Machine {
  const { env, platform, execPath } = process
  return { env, platform, installed: isInstalled(), driveRoot: parse(execPath).root }
}

export function chooseUserDataPlace(machine: Machine = thisMachine()): UserDataPlace {
  const named = machine.env.PLOTVANE_USER_DATA_DIR?.trim()
  if (named) return { userDataDir: resolve(named), appDataDir: dirname(resolve(named)) }
  const appDataDir = systemAppDataDir(machine)
  return { userDataDir: resolvePreferredUserDataPath(appDataDir, machine), appDataDir }
}

function systemAppDataDir({ env, platform }: Machine): string {
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** Installed on Windows, a new library goes to the drive that the user chose for the program. */
function resolvePreferredUserDataPath(appDataDir: string, { installed, platform, driveRoot }: Machine): string {
  const usual = join(appDataDir, APP_DATA_DIR_NAME)
  if (holdsUserData(usual) || !installed || platform !== 'win32' || !driveRoot) return usual
  const external = join(driveRoot, EXTERNAL_DATA_DIR_NAME)
  return holdsUserData(external) || canWrite(external) ? external : usual
}

function holdsUserData(directory: string): boolean {
  return existsSync(join(directory, 'data', 'workspace.db'))
}

function canWrite(directory: string): boolean {
  try {
    mkdirSync(directory, { recursive: true })
    accessSync(directory, constants.W_OK)
    return true
  } catch {
    return false
  }
}
