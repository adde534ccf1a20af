import { createApp } from 'vue'
import '../../interface/styles'
import Gallery from './Gallery.vue'
import { measureCard } from './measure'

createApp(Gallery).mount('#app')
Object.assign(window, { measureCard })
