/** What the learner is asked before a session that has more to do is left. */
export const leavingStudy = {
  title: 'Выйти из обучения?',
  message: 'Текущая сессия будет закрыта. Вы сможете вернуться к обучению позже.',
  okText: 'Выйти',
  cancelText: 'Продолжить обучение',
}
export const leavingReview = {
  title: 'Выйти из повторения?',
  message: 'Текущая сессия будет закрыта. Уже отправленные оценки останутся сохранены.',
  okText: 'Выйти',
  cancelText: 'Продолжить повторение',
}
