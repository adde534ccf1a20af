import { onScopeDispose, shallowRef } from 'vue'
import type { PointerKind, WindowSize } from '../model/viewport'

export function useWindowSize() {
  const read = (): WindowSize => ({ width: window.innerWidth, height: window.innerHeight })
  const size = shallowRef(read())
  const pointer: PointerKind = {
    coarse: matchMedia('(any-pointer: coarse)').matches,
    primaryCoarse: matchMedia('(pointer: coarse) and (hover: none)').matches,
  }
  const update = () => (size.value = read())
  window.addEventListener('resize', update)
  onScopeDispose(() => window.removeEventListener('resize', update))
  return { size, pointer }
}
