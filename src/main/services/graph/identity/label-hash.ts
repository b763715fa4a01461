import { hash } from "node:crypto";
import type { ResolverInput } from "./resolver-records.ts";
import { sourceIdOf } from "./source-id-of.ts";

/** Finds entities of which only a label is known. Empty when the label says nothing. */
export function computeLabelHash(label: string): string {
  const text = label.normalize("NFC").trim().replaceAll(/\s+/g, " ").toLowerCase();
  return text === "" ? "" : digest("label", text);
}

/** Takes the place of the label's for a record that was kept apart: another one may well have the same name. */
export function computeRecordHash(
  input: Pick<ResolverInput, "sourceSystem" | "datastoreGuid" | "sourceId">,
): string {
  return digest("record", input.sourceSystem ?? "", input.datastoreGuid, sourceIdOf(input) ?? "");
}

function digest(...parts: readonly string[]): string {
  return hash("sha256", JSON.stringify(parts));
}
