import { defineAsyncComponent, type Component } from 'vue'
import LibraryPage from '@/library/LibraryPage.vue'
import UnbuiltPage from './UnbuiltPage.vue'

const files = import.meta.glob<{ default: Component }>([
  '../library/DeckPage.vue',
  '../learning/*Page.vue',
  '../document/*Page.vue',
  '../account/*Page.vue',
  '../help/*Page.vue',
])

const page = (file: string): Component => {
  const load = files[`../${file}.vue`]
  return load ? defineAsyncComponent(async () => (await load()).default) : UnbuiltPage
}

/** The screens that the main window shows for its routes. All but the first load when they are opened. */
export const pages = {
  LibraryPage,
  HelpPage: page('help/HelpPage'),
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
