/** An ISO date and time as a Russian reader writes it; any other text stays as it is. */
export function readableDateTime(value: string): string {
  const match = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d)/.exec(value)
  if (!match) return value
  const [, year, month, day, hours, minutes] = match
  return `${day}.${month}.${year}, ${hours}:${minutes}`
}
