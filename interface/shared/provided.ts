import type { InjectionKey, Ref } from 'vue'

// The names under which the window's root hands its services to the screens below it.
const key = <T>(name: string) => name as unknown as InjectionKey<T>

/** Who uses the device, as the frame of every screen shows it; null until the profile is known. */
export interface ShellAccount {
  installation?: boolean
  name: string
  email?: string
  planId?: string | null
  isPlatformAdmin: boolean | null
  signIn?: () => void
  /** Why the account that was used here isn't any more. */
  notice?: string
  dismissNotice?: () => void
  openAbout?: () => void
  manageDevices?: () => void
  logout?: () => Promise<unknown>
  /** Changes that the account's server hasn't received yet. */
  unsent?: number
}
export const localShellAccountKey = key<Ref<ShellAccount | null>>('localShellAccount')

export interface ImageDrop {
  point: { x: number; y: number }
  read(): Promise<File[]>
}
/** Subscribes to images dropped onto this window from outside; answers the way to stop. */
export const nativeImageDropKey = key<(handler: (drop: ImageDrop) => void) => Promise<() => void>>('native-image-drop')
