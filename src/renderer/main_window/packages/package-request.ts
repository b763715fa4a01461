import { Store } from "../bridge/store.ts";
import { onceFocusReturned } from "../primitives/once-focus-returned.ts";
import type { ChosenEntries } from "../reading/chosen-entries.ts";

interface PackageRequest {
  readonly entries: ChosenEntries;
  /** What the package may be called. */
  readonly title?: string;
}

/** Of what a package is being prepared, if of anything. */
export const packageRequest = new Store<PackageRequest | null>(null);

export const packEntries = (entries: ChosenEntries, title?: string): void =>
  onceFocusReturned(() => packageRequest.set({ entries, ...(title && { title }) }));
