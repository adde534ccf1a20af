import { defineAsyncComponent, h, type FunctionalComponent } from 'vue'
import { translate, type DictionaryKey } from '../dictionary'
import CardNodeLoadingIndicator from './CardNodeLoadingIndicator.vue'

type Kind = 'formula' | 'diagram'

function notice(kind: Kind, state: 'pending' | 'error', text: DictionaryKey): FunctionalComponent {
  const role = state === 'error' ? 'alert' : 'status'
  const content = () =>
    kind === 'diagram' && state === 'pending'
      ? h(CardNodeLoadingIndicator, { label: translate(text) })
      : h('span', { class: 'card-generated-notice', role }, translate(text))
  return () =>
    h(
      'div',
      {
        class: 'card-generated',
        'data-generated-content-kind': kind,
        'data-generated-content-render-state': state,
      },
      content(),
    )
}

const onFirstUse = { delay: 0, timeout: 10_000 }

export const FormulaNodeContent = defineAsyncComponent({
  ...onFirstUse,
  loader: () => import('../formula/FormulaNodeContent.vue'),
  loadingComponent: notice('formula', 'pending', 'formula.loading'),
  errorComponent: notice('formula', 'error', 'formula.loadError'),
})

export const DiagramNodeContent = defineAsyncComponent({
  ...onFirstUse,
  loader: () => import('../diagram/DiagramNodeContent.vue'),
  loadingComponent: notice('diagram', 'pending', 'diagram.loading'),
  errorComponent: notice('diagram', 'error', 'diagram.loadError'),
})
