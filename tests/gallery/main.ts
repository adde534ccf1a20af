import { createApp } from 'vue'
import '../../interface/styles'
import Gallery from './Gallery.vue'
import { measureCard } from './measure'

createApp(Gallery).mount('#app')
Object.assign(window, {
  drawDiagram: async (source: string) =>
    (await import('@/document/diagram/renderDiagram')).renderDiagram(source, 'gallery', 0, 'default'),
  lessonOutcomes: async () => (await import('./arrange')).lessonOutcomes(),
  measureCard,
  hammer: async (...given: Parameters<typeof import('./hammer').hammer>) => (await import('./hammer')).hammer(...given),
  arrangeCard: async (...given: Parameters<typeof import('./arrange').arrangeCard>) =>
    (await import('./arrange')).arrangeCard(...given),
})
