import { Store, useStore } from "../../bridge/store.ts";
import { useVault } from "../../queries/vault-context.ts";
import type { AppHome } from "../app-homes.ts";

interface ChosenSources {
  /** Names the vault, and the search in which the findings have their numbers. */
  readonly search: string;
  readonly findingIds: readonly number[];
  readonly homes: readonly AppHome[];
}

const NONE: ChosenSources = { search: "", findingIds: [], homes: [] };

/** What is to be imported together. It stays chosen while one looks elsewhere. */
const chosenStore = new Store<ChosenSources>(NONE);

export const chooseNone = (): void => chosenStore.set(NONE);

/** Findings have the same numbers in every vault: what is chosen belongs to one search of one vault. */
export function useChosenSources(scanId: number) {
  const search = `${useVault().id}:${scanId}`;
  const { findingIds, homes } = ofSearch(search, useStore(chosenStore));
  return {
    findingIds,
    homes,
    chooseFindings(ids: readonly number[], isChosen: boolean): void {
      change(search, isChosen, (chosen) => {
        const rest = chosen.findingIds.filter((id) => !ids.includes(id));
        return { findingIds: isChosen ? [...rest, ...ids] : rest };
      });
    },
    chooseHomes(wanted: readonly AppHome[], isChosen: boolean): void {
      change(search, isChosen, (chosen) => {
        const rest = chosen.homes.filter(({ path }) => wanted.every((each) => each.path !== path));
        return { homes: isChosen ? [...rest, ...wanted] : rest };
      });
    },
  };
}

const ofSearch = (search: string, chosen: ChosenSources): ChosenSources =>
  chosen.search === search ? chosen : { ...NONE, search };

/** An import that ends after one has gone to another vault takes nothing from what is chosen there. */
function change(
  search: string,
  isChosen: boolean,
  choose: (chosen: ChosenSources) => Partial<ChosenSources>,
): void {
  if (!isChosen && chosenStore.value.search !== search) return;
  const chosen = ofSearch(search, chosenStore.value);
  chosenStore.set({ ...chosen, ...choose(chosen) });
}
