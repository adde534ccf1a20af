import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import CardNodeView from './CardNodeView.vue'
import type { ImageNode } from './types'

vi.mock('./render/pictureMemory', () => ({ holdPicture: async () => ({ copy: 'blob:copy', release() {} }) }))

const image = { id: 'a', type: 'image', x: 0, y: 0, w: 9, h: 9, z: 1, style: {} } as ImageNode

test.each([
  [undefined, 'Изображение не добавлено'],
  ['', 'Изображение недоступно на этом устройстве'],
])('a card with the picture %j tells what is missing', (assetUrl, label) => {
  const props = { node: image, assetUrl, gridStep: 20, emitEvent: () => {} }
  expect(mount(CardNodeView, { props: props as never }).text()).toBe(label)
})

test('an enlarged picture is shown from the whole one again, not from the small copy made for its former size', async () => {
  const props = { node: image, assetUrl: 'blob:whole', gridStep: 20, emitEvent: () => {} }
  const view = mount(CardNodeView, { props: props as never })
  const source = () => view.get('img').attributes('src')
  await view.get('img').trigger('load')
  await flushPromises()
  expect(source()).toBe('blob:copy')
  await view.setProps({ node: { ...image, x: 5, w: 10 } } as never)
  expect(source()).toBe('blob:copy')
  await view.setProps({ node: { ...image, w: 20 } } as never)
  expect(source()).toBe('blob:whole')
})
