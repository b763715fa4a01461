import { Store } from "./store.ts";
import { writeLog } from "./write-log.ts";

/** A small choice about the window itself, such as a panel's width, that the browser keeps between runs. */
export function remembered<Value>(name: string, initial: Value): Store<Value> {
  const key = `kestrune.${name}`;
  const store = new Store<Value>(read(key) ?? initial);
  store.subscribe(() => write(key, store.value));
  return store;
}

/** The browser's room may be used up. Whoever chose something has it until the window is closed. */
function write(key: string, value: unknown): void {
  try {
    localStorage.setItem(key, JSON.stringify(value));
  } catch (error) {
    writeLog("warn", "The browser could not keep what the window remembers", { key, error });
  }
}

function read<Value>(key: string): Value | undefined {
  try {
    return JSON.parse(localStorage.getItem(key) ?? "null") ?? undefined;
  } catch {
    return undefined;
  }
}
