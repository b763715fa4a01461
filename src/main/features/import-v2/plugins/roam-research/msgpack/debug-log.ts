/** Writes to the console, if the environment asks for it. */
export function openDebugLog(variable: string, prefix: string): ((...words: unknown[]) => void) | undefined {
  return process.env[variable] === "true" ? (...words) => console.log(prefix, ...words) : undefined;
}
