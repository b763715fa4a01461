import { type ComponentType, type LazyExoticComponent, lazy } from "react";

interface Module<Props> {
  readonly default: ComponentType<Props>;
}

/** A part of the window in a file of its own. */
export type LazyPart<Props> = LazyExoticComponent<ComponentType<Props>> & {
  /** Has the file fetched before the part is shown. What fails is tried again then. */
  readonly fetch: () => Promise<void>;
};

/**
 * Like `lazy`, but once it is fetched it is drawn at once: for anything that React must wait for, however shortly, it
 * shows the placeholder for a third of a second.
 */
export function lazyPart<Props>(load: () => Promise<Module<Props>>): LazyPart<Props> {
  let module: Module<Props> | undefined;
  const fetch = async () => {
    module = await load().catch(() => undefined);
  };
  // biome-ignore lint/suspicious/noThenProperty: React goes on at once when a promise answers at once
  const answer = { then: (use: (module: Module<Props>) => void) => use(module!) };
  const part = lazy(() => (module ? (answer as unknown as Promise<Module<Props>>) : load()));
  return Object.assign(part, { fetch });
}

const wantedSoon: LazyPart<never>[] = [];

/** For a part that is likely to be shown: `fetchSoon` has it fetched. */
export function lazySoon<Props>(load: () => Promise<Module<Props>>): LazyPart<Props> {
  const part = lazyPart(load);
  wantedSoon.push(part as unknown as LazyPart<never>);
  return part;
}

/** One after the other, and then what the fetched parts are likely to show in turn. */
export async function fetchSoon(): Promise<void> {
  for (const part of wantedSoon) await part.fetch();
}
