/**
 * Stands for a name that the browser keeps or writes into its address. Names may hold titles and words that were searched
 * for, and these must not outlive what they are about.
 */
export function digest(name: string): string {
  let one = 0xdeadbeef;
  let other = 0x41c6ce57;
  for (let index = 0; index < name.length; index += 1) {
    const code = name.charCodeAt(index);
    one = Math.imul(one ^ code, 0x9e3779b1);
    other = Math.imul(other ^ code, 0x5f356495);
  }
  return (one >>> 0).toString(36) + (other >>> 0).toString(36);
}
