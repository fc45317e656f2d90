import { asRecord, isRecord } from '@shared/values'

interface PlatformCapabilities {
  isDesktopShell: boolean
  jimengLocal: boolean
  libtvCli: boolean
  localComfyUi: boolean
  localFfmpeg: boolean
  autoUpdate: boolean
  localStorageManagement: boolean
}

function hasFunctions(owner: unknown, ...names: string[]): boolean {
  return names.every((name) => typeof asRecord(owner)[name] === 'function')
}

export function detectPlatformCapabilities(): PlatformCapabilities {
  const { plotVane, vqDesktopBridge } = asRecord(globalThis)
  const advertiser = asRecord(vqDesktopBridge)

  function advertised(name: keyof PlatformCapabilities, fallback = false): boolean {
    const own = advertiser[name]
    const flag = [asRecord(advertiser.capabilities)[name], own].find((value) => typeof value === 'boolean')
    return flag ?? (typeof own === 'function' || isRecord(own) || fallback)
  }

  return {
    isDesktopShell: Boolean(plotVane ?? vqDesktopBridge),
    jimengLocal: advertised('jimengLocal', hasFunctions(asRecord(plotVane).jimengLocal, 'getStatus')),
    libtvCli: advertised('libtvCli'),
    localComfyUi: advertised('localComfyUi'),
    localFfmpeg: advertised('localFfmpeg'),
    autoUpdate: advertised('autoUpdate', hasFunctions(plotVane, 'checkUpdate', 'installUpdate')),
    localStorageManagement: advertised(
      'localStorageManagement',
      hasFunctions(plotVane, 'getStorageOverview', 'cleanupStorage'),
    ),
  }
}
