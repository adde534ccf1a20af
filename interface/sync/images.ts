import { errorCode } from '@/shared/errors'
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
  ['http_404', 'unavailable', 'download_asset_changed', 'local_invalid'].includes(errorCode(error) ?? '')

const unreadable = () => new SyncFailure('Сервер не отдал изображение.', 'unavailable')

/** Answers the base64 text of an image of the server. */
export async function fetchImage(remote: Send, reference: AssetReference, source: ImageSource = {}): Promise<string> {
  const image = { id: reference.assetId, ...source }
  const fetch = async () => {
    const grant = await remote<{ expires?: unknown; signature?: unknown } | null>({ type: 'download', ...image })
    const { expires, signature } = grant ?? {}
    if (!Number.isSafeInteger(expires) || Number(expires) < 0 || typeof signature !== 'string') throw unreadable()
    return remote<{ base64?: unknown; bytesHash?: unknown } | null>({
      type: 'download_bytes',
      ...image,
      expires,
      signature,
    })
  }
  const answer = await fetch().catch((error) => {
    // The permission to read it ran out on a slow connection or while the computer slept.
    if (errorCode(error) === 'asset_url_expired') return fetch()
    throw error
  })
  if (typeof answer?.base64 !== 'string') throw unreadable()
  if (answer.bytesHash !== reference.bytesHash) {
    throw new SyncFailure('Изображение изменилось во время загрузки.', 'download_asset_changed')
  }
  return answer.base64
}
