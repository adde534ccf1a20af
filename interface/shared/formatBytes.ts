const KIB = 1024
const MIB = KIB * KIB

/** "512 Б", "2 КБ", "1.5 МБ" */
export function formatBytes(bytes: number): string {
  if (bytes < KIB) return `${bytes} Б`
  if (bytes < MIB) return `${Math.round(bytes / KIB)} КБ`
  return `${(bytes / MIB).toFixed(1).replace(/\.0$/, '')} МБ`
}
