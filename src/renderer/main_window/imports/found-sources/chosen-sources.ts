import { Store } from "../../bridge/store.ts";
import type { AppHome } from "../app-homes.ts";

interface ChosenSources {
  readonly findingIds: readonly number[];
  readonly homes: readonly AppHome[];
}

const NONE: ChosenSources = { findingIds: [], homes: [] };

/** What is to be imported together. It stays chosen while one looks elsewhere. */
export const chosenStore = new Store<ChosenSources>(NONE);

export const chooseNone = (): void => chosenStore.set(NONE);

export function chooseFindings(ids: readonly number[], isChosen: boolean): void {
  const { findingIds, ...others } = chosenStore.value;
  const rest = findingIds.filter((id) => !ids.includes(id));
  chosenStore.set({ ...others, findingIds: isChosen ? [...rest, ...ids] : rest });
}

export function chooseHomes(chosen: readonly AppHome[], isChosen: boolean): void {
  const { homes, ...others } = chosenStore.value;
  const rest = homes.filter(({ path }) => chosen.every((each) => each.path !== path));
  chosenStore.set({ ...others, homes: isChosen ? [...rest, ...chosen] : rest });
}
