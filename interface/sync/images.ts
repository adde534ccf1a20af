import { errorCode } from '@/shared/errors'
import { SyncFailure, type AssetReference, type Send } from '@/native/requests'

/** Where an image is read from when it isn't one of the account's own. */
export interface ImageSource {
  deck?: string
  program?: string
}

/** Answers the base64 text of an image of the server. */
export async function fetchImage(remote: Send, reference: AssetReference, source: ImageSource = {}): Promise<string> {
  const image = { id: reference.assetId, ...source }
  const fetch = async () => {
    const { expires, signature } = await remote<{ expires: number; signature: string }>({ type: 'download', ...image })
    return remote<{ base64: string; bytesHash: string }>({ type: 'download_bytes', ...image, expires, signature })
  }
  const answer = await fetch().catch((error) => {
    // The permission to read it ran out on a slow connection or while the computer slept.
    if (errorCode(error) === 'asset_url_expired') return fetch()
    throw error
  })
  if (answer.bytesHash !== reference.bytesHash) {
    throw new SyncFailure('Изображение изменилось во время загрузки.', 'download_asset_changed')
  }
  return answer.base64
}
