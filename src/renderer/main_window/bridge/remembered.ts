import { Store } from "./store.ts";

/** A small choice about the window itself, such as a panel's width, that the browser keeps between runs. */
export function remembered<Value>(name: string, initial: Value): Store<Value> {
  const key = `kestrune.${name}`;
  const store = new Store<Value>(read(key) ?? initial);
  store.subscribe(() => localStorage.setItem(key, JSON.stringify(store.value)));
  return store;
}

function read<Value>(key: string): Value | undefined {
  try {
    return JSON.parse(localStorage.getItem(key) ?? "null") ?? undefined;
  } catch {
    return undefined;
  }
}
