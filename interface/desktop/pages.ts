import { defineAsyncComponent, h, type Component } from 'vue'

const files = import.meta.glob<{ default: Component }>([
  '../library/*Page.vue',
  '../learning/*Page.vue',
  '../document/*Page.vue',
  '../account/*Page.vue',
  '../help/*Page.vue',
])

const page = (file: string): Component => {
  const load = files[`../${file}.vue`]
  return load
    ? defineAsyncComponent(async () => (await load()).default)
    : () => h('p', { class: 'list-state' }, 'Этот экран ещё не готов.')
}

/** The screens that the main window shows for its routes; each loads when it is first opened. */
export const pages = {
  HelpPage: page('help/HelpPage'),
  LibraryPage: page('library/LibraryPage'),
  DeckPage: page('library/DeckPage'),
  DeckPrintPage: page('document/DeckPrintPage'),
  StudyPage: page('learning/StudyPage'),
  TestSessionPage: page('learning/TestSessionPage'),
  ReviewSessionPage: page('learning/ReviewSessionPage'),
  StatisticsPage: page('learning/StatisticsPage'),
  LibraryProgramPage: page('learning/LibraryProgramPage'),
  LibraryProgramRoutePage: page('learning/LibraryProgramRoutePage'),
  ProgramReviewPage: page('learning/ProgramReviewPage'),
  ProgramStudyPage: page('learning/ProgramStudyPage'),
  ProfileSettingsPage: page('account/ProfileSettingsPage'),
  BillingPage: page('account/BillingPage'),
}
