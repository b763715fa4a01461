import { Store } from "../../bridge/store.ts";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";

/** An entry or a part of one. */
export interface SuggestionSubject {
  readonly _id: number;
  readonly sourceUid: string;
}

interface SuggestionRequest {
  readonly subjects: readonly SuggestionSubject[];
  /** The address of the list where they were chosen. */
  readonly origin: string;
}

/** What the model is asked about, if anything. */
export const suggestionRequest = new Store<SuggestionRequest | null>(null);

/** Has the model inside the application suggest a title and labels for these together. */
export function suggestFor(chosen: readonly SuggestionSubject[]): void {
  if (chosen.length === 0) return;
  const subjects = chosen.map(({ _id, sourceUid }) => ({ _id, sourceUid }));
  onceFocusReturned(() => suggestionRequest.set({ subjects, origin: window.location.hash }));
}

export const dropSuggestion = (): void => suggestionRequest.set(null);
