import { hasCode } from '@/shared/errors'
import { SyncFailure, type AssetReference, type Send } from '@/native/requests'

/** Where an image is read from when it isn't one of the account's own. */
export interface ImageSource {
  deck?: string
  program?: string
}

/**
 * Whether the server has lost an image, fails on it, or answers something else in its place. Asking again won't help now,
 * and neither the other images nor the rest of a synchronisation may wait for it.
 */
export const isUndeliverable = (error: unknown) =>
  hasCode(error, 'http_404', 'unavailable', 'download_asset_changed', 'local_validation')

const unreadable = () => new SyncFailure('Сервер не отдал изображение.', 'unavailable')

/** Answers the base64 text of an image of the server. */
export async function fetchImage(remote: Send, reference: AssetReference, source: ImageSource = {}): Promise<string> {
  const image = { id: reference.assetId, ...source }
  const permit = async () => {
    const grant = await remote<{ expires?: unknown; signature?: unknown } | null>({ type: 'download', ...image })
    const { expires, signature } = grant ?? {}
    if (!Number.isSafeInteger(expires) || Number(expires) < 0 || typeof signature !== 'string') throw unreadable()
    return { expires, signature }
  }
  const read = (permission: Awaited<ReturnType<typeof permit>>) =>
    remote<{ base64?: unknown; bytesHash?: unknown } | null>({ type: 'download_bytes', ...image, ...permission })
  const answer = await read(await permit()).catch(async (error) => {
    // The permission ran out on a slow connection or while the computer slept, or the connection broke.
    if (!hasCode(error, 'asset_url_expired', 'network', 'timeout')) throw error
    const permission = await permit()
    return read(permission).catch((again) => {
      // The server does answer: it is this image that doesn't get through.
      throw hasCode(again, 'network', 'timeout') ? unreadable() : again
    })
  })
  if (typeof answer?.base64 !== 'string') throw unreadable()
  if (answer.bytesHash !== reference.bytesHash) {
    throw new SyncFailure('Изображение изменилось во время загрузки.', 'download_asset_changed')
  }
  return answer.base64
}
