import { type ComponentType, type LazyExoticComponent, lazy } from "react";

interface Module<Props> {
  readonly default: ComponentType<Props>;
}

const fetches: (() => Promise<void>)[] = [];

/**
 * Like `lazy`, for what will soon be wanted: `fetchSoon` fetches it ahead of that. Then it is drawn at once, while
 * React shows the placeholder of anything that it must wait for, however shortly, for a third of a second.
 */
export function lazySoon<Props>(
  load: () => Promise<Module<Props>>,
): LazyExoticComponent<ComponentType<Props>> & { readonly fetch: () => Promise<void> } {
  let module: Module<Props> | undefined;
  const fetch = async () => {
    module = await load();
  };
  fetches.push(fetch);
  // biome-ignore lint/suspicious/noThenProperty: React goes on at once when a promise answers at once
  const answer = { then: (use: (module: Module<Props>) => void) => use(module!) };
  const part = lazy(() => (module ? (answer as unknown as Promise<Module<Props>>) : load()));
  return Object.assign(part, { fetch });
}

/** One after the other, with what the fetched parts will want in turn. What can't be had now is tried again when it is shown. */
export async function fetchSoon(): Promise<void> {
  for (const fetch of fetches) await fetch().catch(() => {});
}
