import { shallowRef, type InjectionKey, type Ref } from 'vue'
import type { ColorTone } from '@/document/palette'

/** The family and tone chosen last, shared by every colour grid of an editor. */
export interface ColorMemory {
  family: string
  tone: ColorTone
}

export type ColorKind = 'text' | 'highlight' | 'background' | 'tableHeaderBackground' | 'border'

export const newColorMemory = (): Ref<ColorMemory> => shallowRef({ family: 'mist', tone: 'soft' })
export const colorMemoryKey: InjectionKey<Ref<ColorMemory>> = Symbol('colour memory')
