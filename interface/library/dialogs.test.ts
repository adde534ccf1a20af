import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { profileKey } from '@/profile/profile'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import { useUiStore } from '@/shared/ui'
import CardSelectionsModal from './CardSelectionsModal.vue'
import StudyRouteEditorModal from './StudyRouteEditorModal.vue'
import { deckView, studyRoute } from './sampleViews'

let dialog: VueWrapper
beforeEach(() => setActivePinia(createPinia()))
afterEach(() => dialog.unmount())

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)]
const button = (text: string) => all('button').find((each) => each.textContent?.trim() === text) as HTMLButtonElement
async function fill(selector: string, value: string) {
  const field = document.querySelector<HTMLInputElement>(selector)!
  field.value = value
  field.dispatchEvent(new Event('input'))
  await flushPromises()
}

const pick = (...ids: string[]) => ids.map((id) => ({ id, title: `Карточка ${id}` }))

test('a card placed in one section is not offered in another', async () => {
  const route = studyRoute({ Первая: ['a'], Вторая: [], '-': ['b'] })
  dialog = mount(StudyRouteEditorModal, { props: { route, cards: pick('a', 'b', 'c') }, attachTo: document.body })
  expect(all('.route-section input').map((input) => (input as HTMLInputElement).value)).toEqual([
    'Первая',
    'Вторая',
    'Без секции',
  ])
  all('.route-section')[1]!.querySelector<HTMLElement>('.item-selection > .btn')!.click()
  await flushPromises()
  expect(all('.picker-panel .menu-item').map((item) => item.textContent?.trim())).toEqual(['Карточка c'])
})

test('a new route needs a name, titled sections and a card; switched-off quizzes are saved as such', async () => {
  dialog = mount(StudyRouteEditorModal, { props: { cards: pick('a') }, attachTo: document.body })
  const save = () => button('Сохранить маршрут')
  await fill('input.input', 'Путь')
  await fill('.route-section input', 'Начало')
  expect(save().disabled).toBe(true)
  all('.item-selection > .btn')[0]!.click()
  await flushPromises()
  all('.picker-panel .menu-item')[0]!.click()
  document.querySelector<HTMLElement>('[role=switch]')!.click()
  await flushPromises()
  expect(save().disabled).toBe(false)
  document.querySelector('form')!.dispatchEvent(new Event('submit'))
  expect(dialog.emitted('save')).toMatchObject([
    [{ title: 'Путь', quizPolicy: 'disabled', sections: [{ sectionId: null, title: 'Начало', cardIds: ['a'] }] }],
  ])
})

test('the keyboard goes on where cards are moved and taken out, and in a new section', async () => {
  const route = studyRoute({ Первая: ['a', 'b', 'c'] })
  dialog = mount(StudyRouteEditorModal, { props: { route, cards: pick('a', 'b', 'c') }, attachTo: document.body })
  const press = async (label: string) => {
    const pressed = document.querySelector<HTMLElement>(`[aria-label="${label}"]`) ?? button(label)
    pressed.focus()
    pressed.click()
    await flushPromises()
    const focused = document.activeElement
    return focused?.getAttribute('aria-label') ?? focused?.getAttribute('placeholder')
  }
  expect(await press('Поднять: Карточка c')).toBe('Поднять: Карточка c')
  expect(await press('Поднять: Карточка c')).toBe('Опустить: Карточка c')
  expect(await press('Убрать: Карточка a')).toBe('Убрать: Карточка b')
  expect(await press('Убрать: Карточка b')).toBe('Убрать: Карточка c')
  expect(await press('Добавить секцию')).toBe('Название секции')
})

const selection = (more = {}) => ({
  ...deckView({ id: 's', title: 'Экзамен', kind: 'selection', ...more }),
  containsCard: true,
})
const openSelections = async (edits: Partial<LocalLibraryAdapter['edits']>) => {
  dialog = mount(CardSelectionsModal, {
    props: {
      cardId: 'c',
      cardTitle: 'Клетка',
      currentSelectionId: 's',
    },
    global: {
      stubs: { RouterLink: true },
      provide: { [profileKey as symbol]: { library: { listSelections: async () => [selection()], edits } } },
    },
    attachTo: document.body,
  })
  await flushPromises()
}

test('a selection created after a failure is not created twice', async () => {
  const createDeck = vi
    .fn()
    .mockRejectedValueOnce(new Error())
    .mockResolvedValue(selection({ id: 'n', title: 'Новая' }))
  await openSelections({ createDeck })
  await fill('.inline-create input', 'Новая')
  document.querySelector('.inline-create')!.dispatchEvent(new Event('submit'))
  await flushPromises()
  // It is still named, so whoever is done wants it.
  button('Готово').click()
  await flushPromises()
  const [first, second] = createDeck.mock.calls
  expect(second).toEqual(first)
  expect(all('.check-list li')).toHaveLength(2)
  expect(dialog.emitted('close')).toHaveLength(1)
})

test('leaving the selection the user came from asks first', async () => {
  const setSelectionMembership = vi.fn().mockResolvedValue(null)
  await openSelections({ setSelectionMembership })
  const box = document.querySelector<HTMLInputElement>('.check-list input')!
  for (const agreed of [false, true]) {
    box.click()
    useUiStore().resolveConfirm(agreed)
    await flushPromises()
    expect(setSelectionMembership).toHaveBeenCalledTimes(agreed ? 1 : 0)
    if (!agreed) expect(box.checked).toBe(true)
  }
  // Emptied, it is gone.
  expect(all('.check-list li')).toHaveLength(0)
})
