import { defineStore } from 'pinia'
import { nextTick } from 'vue'
import { withoutTurning } from './text'

export type ToastType = 'success' | 'error' | 'warning' | 'info'
export interface ToastAction {
  label: string
  href?: string
  run: () => unknown
}

export type ConfirmVariant = 'default' | 'danger' | 'secondary'
export type ConfirmChoice = 'confirm' | 'cancel' | 'alternative'
export interface ConfirmOptions {
  title?: string
  message?: string
  warnings?: string[]
  okText?: string
  cancelText?: string
  variant?: ConfirmVariant
  alternativeText?: string
  alternativeVariant?: ConfirmVariant
}

/** Where the keyboard was when a toast with an action appeared. */
export interface ToastOrigin {
  element: HTMLElement
  dialog: HTMLElement | null
}

const noQuestion = () => ({
  confirmOpen: false,
  confirmTitle: '',
  confirmMessage: '',
  confirmWarnings: [] as string[],
  confirmOkText: 'Подтвердить',
  confirmCancelText: 'Отмена',
  confirmVariant: 'default' as ConfirmVariant,
  confirmAlternativeText: '',
  confirmAlternativeVariant: 'default' as ConfirmVariant,
  confirmResolver: null as ((choice: ConfirmChoice) => void) | null,
})

/** One toast and one question at a time, for every screen of the window. */
export const useUiStore = defineStore('ui', {
  state: () => ({
    learningViewportExpanded: null as boolean | null,
    toastOpen: false,
    toastText: '',
    toastType: 'success' as ToastType,
    toastTimer: null as ReturnType<typeof setTimeout> | null,
    toastAction: null as ToastAction | null,
    toastOrigin: null as ToastOrigin | null,
    ...noQuestion(),
  }),
  actions: {
    showToast(
      text: string,
      type: ToastType = 'success',
      duration = type === 'error' ? 4000 : 2500,
      action: ToastAction | null = null,
    ) {
      if (this.toastTimer) clearTimeout(this.toastTimer)
      const focused = document.activeElement
      this.toastOrigin =
        action && focused instanceof HTMLElement && focused !== document.body
          ? { element: focused, dialog: focused.closest<HTMLElement>('[role="dialog"]') }
          : null
      this.toastText = withoutTurning(text)
      this.toastType = type
      this.toastAction = action
      this.toastOpen = true
      this.toastTimer = setTimeout(() => this.hideToast(), duration)
    },
    hideToast() {
      if (this.toastTimer) clearTimeout(this.toastTimer)
      this.toastTimer = null
      this.toastOpen = false
      this.toastAction = null
    },
    async runToastAction() {
      const { toastAction: action, toastOrigin: origin } = this
      this.hideToast()
      await action?.run()
      await nextTick()
      // The action may have opened a dialog, which then keeps the keyboard.
      if (document.activeElement === document.body && origin?.element.isConnected) origin.element.focus()
    },
    /** Answers true only when the user agreed. */
    async askConfirm(options: ConfirmOptions): Promise<boolean> {
      return (await this.askConfirmChoice(options)) === 'confirm'
    },
    askConfirmChoice(options: ConfirmOptions): Promise<ConfirmChoice> {
      return new Promise((resolve) => this.openConfirm(options, resolve))
    },
    openConfirm(options: ConfirmOptions, resolve: (choice: ConfirmChoice) => void) {
      this.settleConfirm('cancel')
      this.confirmTitle = withoutTurning(options.title ?? 'Подтвердите действие')
      this.confirmMessage = withoutTurning(options.message ?? '')
      this.confirmWarnings = (options.warnings ?? []).map(withoutTurning)
      this.confirmOkText = options.okText ?? 'Подтвердить'
      this.confirmCancelText = options.cancelText ?? 'Отмена'
      this.confirmVariant = options.variant ?? 'default'
      this.confirmAlternativeText = options.alternativeText ?? ''
      this.confirmAlternativeVariant = options.alternativeVariant ?? 'default'
      this.confirmResolver = resolve
      this.confirmOpen = true
    },
    resolveConfirm(ok: boolean) {
      this.settleConfirm(ok ? 'confirm' : 'cancel')
    },
    resolveConfirmAlternative() {
      this.settleConfirm('alternative')
    },
    settleConfirm(choice: ConfirmChoice) {
      const resolve = this.confirmResolver
      this.confirmOpen = false
      this.confirmResolver = null
      resolve?.(choice)
    },
  },
})
