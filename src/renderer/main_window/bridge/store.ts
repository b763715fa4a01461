import { useSyncExternalStore } from "react";

/** A value outside of React that components can follow. */
export class Store<Value> {
  readonly #listeners = new Set<() => void>();
  #value: Value;

  constructor(initial: Value) {
    this.#value = initial;
  }

  get value(): Value {
    return this.#value;
  }

  readonly set = (next: Value | ((value: Value) => Value)): void => {
    const value = typeof next === "function" ? (next as (value: Value) => Value)(this.#value) : next;
    if (Object.is(value, this.#value)) return;
    this.#value = value;
    for (const listener of this.#listeners) listener();
  };

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };
}

export function useStore<Value>(store: Pick<Store<Value>, "subscribe" | "value">): Value {
  return useSyncExternalStore(store.subscribe, () => store.value);
}
