import { nextTick } from 'vue'
import { AiStorage } from '@/ai/storage'
import { server } from '@/native/bridge'
import type { Account } from '@/profile/account'

export interface NotificationPreference {
  category: string
  channel: string
  enabled: boolean
}
export interface NotificationSettings {
  channels: { key: string; label: string }[]
  categories: { key: string; label: string; description: string; critical: boolean }[]
  preferences: NotificationPreference[]
}

/** What a person changes about the account. All of it happens on the server, and may end this device's session. */
export class AccountSettings {
  constructor(
    private readonly account: Account,
    private readonly settleWrites: () => Promise<unknown>,
  ) {}

  updateName = (name: string) => this.send({ type: 'update_name', name })

  requestEmailChange = (new_email: string, current_password: string) =>
    this.send<{ delivery_status?: string } | null>({ type: 'request_email_change', new_email, current_password })

  updatePassword = (current_password: string, password: string, password_confirmation: string) =>
    this.send({ type: 'update_password', current_password, password, password_confirmation })

  async deleteAccount(current_password: string) {
    this.requireServer()
    await this.settleWrites()
    await this.send({ type: 'delete_account', current_password })
    // The assistant ends with the screens of the account, and may keep a draft while it does.
    await nextTick()
    const [user, workspace] = this.account.identity
    new AiStorage(user, workspace).clear()
  }

  notifications = async () => (await this.send<{ data: NotificationSettings }>({ type: 'notification_settings' })).data

  updateNotifications = async (changes: NotificationPreference[]) =>
    (await this.send<{ data: NotificationSettings }>({ type: 'update_notification_settings', changes })).data

  private requireServer() {
    if (!this.account.isCurrent()) throw new Error('Войдите в профиль.')
    if (!this.account.online) throw new Error('Нет связи с сервером Сорвелы.')
  }

  private async send<T = unknown>(request: Record<string, unknown>) {
    this.requireServer()
    try {
      return await server.profile<T>(this.account.identity, request)
    } finally {
      await this.account.refresh()
    }
  }
}
