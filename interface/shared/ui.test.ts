import { createPinia, setActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import { useUiStore } from './ui'

test('a foreign title can’t turn round the warning that quotes it', () => {
  setActivePinia(createPinia())
  const ui = useUiStore()
  const warning = (title: string) => `Колода «${title}» будет удалена безвозвратно.`
  void ui.askConfirm({ title: warning('A\u202e'), message: warning('\u2067A'), warnings: [warning('A\u202b')] })
  ui.showToast(warning('A\u202e'))
  expect([ui.confirmTitle, ui.confirmMessage, ...ui.confirmWarnings, ui.toastText]).toEqual(Array(4).fill(warning('A')))
  ui.hideToast()
})
