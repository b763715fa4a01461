import { Store } from "../../bridge/store.ts";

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
export function suggestFor(subjects: readonly SuggestionSubject[]): void {
  if (subjects.length > 0) suggestionRequest.set({ subjects, origin: window.location.hash });
}

export const dropSuggestion = (): void => suggestionRequest.set(null);
