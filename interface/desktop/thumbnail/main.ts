import { createApp, h } from 'vue'
import '@/styles'
import './thumbnail.css'
import ThumbnailPage from './ThumbnailPage.vue'
import { listenForJobs } from './thumbnailJobs'

type Renderer = { webkit?: { messageHandlers?: { thumbnail?: { postMessage(message: string): void } } } }

// Opened in an ordinary browser the page still draws; nobody is there to be told.
const renderer = (window as Renderer).webkit?.messageHandlers?.thumbnail
const post = (message: object) => renderer?.postMessage(JSON.stringify(message))

const job = listenForJobs(post)
createApp({ render: () => h(ThumbnailPage, { job: job.value }) }).mount('#app')
post({ loaded: true })
