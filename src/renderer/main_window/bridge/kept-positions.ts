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

/** A name may hold words that were searched for, and these must not outlive their search. */
function digest(name: string): string {
  let [one, other] = [0xdeadbeef, 0x41c6ce57];
  for (let index = 0; index < name.length; index += 1) {
    const code = name.charCodeAt(index);
    one = Math.imul(one ^ code, 0x9e3779b1);
    other = Math.imul(other ^ code, 0x5f356495);
  }
  return (one >>> 0).toString(36) + (other >>> 0).toString(36);
}
