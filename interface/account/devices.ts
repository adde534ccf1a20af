import type { DeviceSession } from '@/native/bridge'
import { dateAndTime } from '@/shared/text'

const platforms: Record<string, string> = { android: 'Android', linux: 'Linux', macos: 'macOS', windows: 'Windows' }

export function deviceSubtitle({ current, platform, app_version, last_used_at }: DeviceSession) {
  const used = last_used_at ? new Date(last_used_at) : undefined
  return [
    current && 'Это устройство',
    platforms[platform] ?? platform,
    app_version && `Версия ${app_version}`,
    `Проверка входа · ${used && !Number.isNaN(used.getTime()) ? dateAndTime(used) : '—'}`,
  ]
    .filter(Boolean)
    .join(' · ')
}
