/** Nobody looks at the windows of automatic runs. */
export function mayShowWindows(): boolean {
  return !process.env.CI && process.env.NODE_ENV !== "test";
}
