import { createApp } from 'vue'
import '../../interface/styles'
import Gallery from './Gallery.vue'

createApp(Gallery).mount('#app')
