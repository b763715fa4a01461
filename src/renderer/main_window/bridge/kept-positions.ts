import { digest } from "./digest.ts";
import { writeLog } from "./write-log.ts";

const KEY = "kestrune.positions";
const MOST_KEPT = 300;
const WRITTEN_AFTER_MS = 400;

/** The one that was kept last stands at the end. */
const positions = new Map<string, unknown>(read());
let timer: ReturnType<typeof setTimeout> | undefined;

/** Where one was in what this names, such as a list or a document, also before a restart. */
export const findPosition = <Position>(name: string): Position | undefined =>
  positions.get(digest(name)) as Position | undefined;

export function keepPosition(name: string, position: unknown): void {
  const key = digest(name);
  positions.delete(key);
  positions.set(key, position);
  if (positions.size > MOST_KEPT) positions.delete(positions.keys().next().value!);
  if (timer) return;
  timer = setTimeout(write, WRITTEN_AFTER_MS);
  window.addEventListener("pagehide", write, { once: true });
}

function read(): [string, unknown][] {
  try {
    return JSON.parse(localStorage.getItem(KEY) ?? "[]");
  } catch {
    return [];
  }
}

function write(): void {
  clearTimeout(timer);
  timer = undefined;
  try {
    localStorage.setItem(KEY, JSON.stringify([...positions]));
  } catch (error) {
    writeLog("warn", "The positions in lists and texts could not be kept", { error });
  }
}
