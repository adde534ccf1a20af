const labels: Record<string, string> = { free: 'Бесплатный', pro: 'Основной', max: 'Максимальный' }

export const planLabel = (plan: string | null | undefined) =>
  plan ? (labels[plan.toLowerCase()] ?? plan) : labels.free!
