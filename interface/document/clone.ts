/**
 * A deep copy of plain data. Picked files and other objects with a class of their own are shared, not copied: a JSON copy
 * would lose them, and structuredClone refuses reactive objects.
 */
export function clonePlain<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(clonePlain) as Value
  if (value === null || typeof value !== 'object') return value
  const prototype = Object.getPrototypeOf(value)
  if (prototype !== Object.prototype && prototype !== null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, clonePlain(item)])) as Value
}
