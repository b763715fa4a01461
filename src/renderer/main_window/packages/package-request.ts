import { Store } from "../bridge/store.ts";
import { onceFocusReturned } from "../primitives/once-focus-returned.ts";
import type { ChosenEntries } from "../reading/chosen-entries.ts";
import type { PackedIds } from "./gather-passages.ts";

export interface PackageRequest {
  /** "this entry", "12 messages". */
  readonly what: string;
  readonly readIds: () => Promise<PackedIds>;
  /** What the package may be called. */
  readonly title?: string;
}

/** Of what a package is being prepared, if of anything. */
export const packageRequest = new Store<PackageRequest | null>(null);

export const pack = (request: PackageRequest): void => onceFocusReturned(() => packageRequest.set(request));

export const packEntries = (entries: ChosenEntries, title?: string): void =>
  pack({ what: entries.what, readIds: entries.readBlockIds, ...(title && { title }) });
