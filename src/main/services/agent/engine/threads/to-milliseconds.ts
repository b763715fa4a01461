/** Now, for a time that can't be read. */
export function toMilliseconds(time: string): number {
  return Date.parse(time) || Date.now();
}
