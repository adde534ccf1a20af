import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import DatePicker from './DatePicker.vue'

test('takes a date as it is written here, and nothing that is none', async () => {
  const picker = mount(DatePicker, { props: { modelValue: '', placeholder: 'Дата от' }, attachTo: document.body })
  const input = picker.get('input')
  const write = (text: string, leave: () => void) => {
    input.element.focus()
    input.element.value = text
    leave()
    return picker.emitted('update:modelValue')?.at(-1)
  }
  const tab = () => input.element.blur()
  const clickElsewhere = () => document.body.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))

  expect(write('завтра', tab)).toBeUndefined()
  expect(write('завтра', clickElsewhere)).toBeUndefined()
  expect(write('31.05.2026', tab)).toEqual(['2026-05-31'])
  expect(write('1.2.26', clickElsewhere)).toEqual(['2026-02-01'])
  expect(write('2026-03-04', tab)).toEqual(['2026-03-04'])

  await picker.setProps({ modelValue: '2026-03-04' })
  write('завтра', tab)
  expect(input.element.value).toBe('2026-03-04')
  expect(write('', tab)).toEqual([''])
  await nextTick()
  expect(input.element.value).toBe('2026-03-04')
  picker.unmount()
})
