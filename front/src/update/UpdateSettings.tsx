export function UpdateSettings() {
  return null
}
