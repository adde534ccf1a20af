import { createAiPanel } from '@/ai/aiPanel'
import { server } from '@/native/bridge'
import type { Account } from '@/profile/account'

export { createAccountProfile } from '@/account/accountProfile'

export const createAssistant = (account: Account) =>
  createAiPanel({
    userId: account.identity[0],
    workspaceId: account.identity[1],
    get online() {
      return account.online
    },
    get writable() {
      return account.canWrite
    },
    get isAdmin() {
      return account.isPlatformAdmin
    },
    send: (request, signal) => server.ai(account.identity, request, signal),
  })
