/*
 * Names a derived text by a digest of its source and its kind.
 */
import { digestOf } from "../../agent/memory/digest.ts";
import type { SourceBlock } from "./hydration/load-blocks-for-hydration.ts";

/** What a text was derived from, and how. */
export interface Derivation {
  readonly source: Pick<SourceBlock, "sourceUid" | "datastoreGuid">;
  readonly entitySubtype: string;
  readonly entityVariant: string;
}

export function toDerivedUid({ source, entitySubtype, entityVariant }: Derivation): string {
  // As JSON the parts stay apart: "ab", "c" and "a", "bc" would be alike if merely joined.
  const origin = [source.datastoreGuid, source.sourceUid, entitySubtype, entityVariant];
  return `augmentation:${digestOf(JSON.stringify(origin))}`;
}
