import { Store } from "../../bridge/store.ts";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";
import type { ChosenEntries } from "../chosen-entries.ts";

export type TextTaskId = "augment.summarize" | "augment.translate";

interface TextRequest {
  readonly entries: ChosenEntries;
  readonly task: TextTaskId;
  /** The address, and its vault, from which somebody went to choose a model. There they find the request again. */
  readonly left?: { readonly address: string; readonly vaultId: string } | undefined;
}

/** Of which entries a model is to write a summary or a translation, if of any. */
export const textRequest = new Store<TextRequest | null>(null);

export const writeAbout = (entries: ChosenEntries): void =>
  onceFocusReturned(() => textRequest.set({ entries, task: "augment.summarize" }));
