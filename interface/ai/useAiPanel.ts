import { inject, type InjectionKey } from 'vue'
import type { AiPanelStore } from './aiPanel'

export const aiPanelKey: InjectionKey<AiPanelStore> = Symbol('ai-panel')

/** Only for the library of an account. */
export const useAiPanel = () => inject(aiPanelKey, undefined)
