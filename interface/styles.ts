// Both pages of the bundle draw from the same sheets.
import 'flatpickr/dist/flatpickr.css'
import 'katex/dist/katex.css'
import '../config/style/main.css'
