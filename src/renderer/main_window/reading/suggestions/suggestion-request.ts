import { MAX_PREVIEW_BLOCKS } from "../../../../../shared/actions/block-preview-limits.ts";
import { Store } from "../../bridge/store.ts";
import { notify } from "../../notifications/notify.ts";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { activeVaultId } from "../../queries/vaults.ts";
import { ANY_ENTRY, type DatasourceKind } from "../../sources/datasource-kinds.ts";
import type { ChosenEntries } from "../chosen-entries.ts";
import { fetchChosen } from "../fetch-chosen.ts";

/** An entry or a part of one. */
export interface SuggestionSubject {
  readonly _id: number;
}

export interface SuggestionRequest {
  readonly subjects: readonly SuggestionSubject[];
  /** What they are called: "message", "messages". */
  readonly names: DatasourceKind["entry"];
  /** The address of the list where they were chosen. */
  readonly origin: string;
}

/** What the model is asked about, if anything. */
export const suggestionRequest = new Store<SuggestionRequest | null>(null);

/** Has the model inside the application suggest a title and labels for these together. */
export async function suggestFor(entries: ChosenEntries): Promise<void> {
  const origin = window.location.hash;
  try {
    const ids = await entries.readBlockIds();
    if (ids.length > MAX_PREVIEW_BLOCKS) {
      return notify("info", `The model reads up to ${MAX_PREVIEW_BLOCKS} entries at once. Choose fewer.`);
    }
    const subjects = (await fetchChosen(activeVaultId(), ids)).map(({ _id }) => ({ _id }));
    if (subjects.length > 0)
      onceFocusReturned(() => suggestionRequest.set({ subjects, names: entries.names ?? ANY_ENTRY, origin }));
  } catch (error) {
    notify("error", `What you have chosen could not be read. ${explainBriefly(error)}`);
  }
}

export const dropSuggestion = (): void => suggestionRequest.set(null);
