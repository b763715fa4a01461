/** Logs and live events only tell about an invocation: whatever happens to them, it goes on unchanged. */
export function quietly(tell: () => void): void {
  try {
    tell();
  } catch {
    // The log itself may be what failed.
  }
}
