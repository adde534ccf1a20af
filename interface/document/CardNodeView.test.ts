import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import CardNodeView from './CardNodeView.vue'
import type { ImageNode } from './types'

test.each([
  [undefined, 'Изображение не добавлено'],
  ['', 'Изображение недоступно на этом устройстве'],
])('a card with the picture %j tells what is missing', (assetUrl, label) => {
  const node = { id: 'a', type: 'image', x: 0, y: 0, w: 9, h: 9, z: 1, style: {} } as ImageNode
  const props = { node, assetUrl, gridStep: 20, emitEvent: () => {} }
  expect(mount(CardNodeView, { props: props as never }).text()).toBe(label)
})
