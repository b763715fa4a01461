/*
 * Looks up the row of a file's extension and adjusts it by what sniffRecordSet finds. The table
 * only proposes "promote"; it is offered exactly when there is a target to import with.
 */
import { extensionOf } from "../walk/name-of.ts";
import { EXTENSION_TABLE } from "./extension-table.ts";
import type { FileClassification, PreviewRenderer } from "./file-classification.ts";
import { sniffRecordSet } from "./sniff-record-set.ts";

const OTHER_FILE: FileClassification = {
  fileKind: "other",
  treatment: "reference",
  previewRenderers: ["base", "metadata"],
  entitySubtype: "filesystem",
};

/** How a file is treated and shown, by its name and, where another importer may read it, its first bytes. */
export function classifyFile(filename: string, headBytes?: Uint8Array): FileClassification {
  const row = EXTENSION_TABLE.get(extensionOf(filename)) ?? OTHER_FILE;
  const promoteTarget = sniffRecordSet(filename, headBytes);
  const others = row.previewRenderers.filter((renderer) => renderer !== "promote");
  // So an ".ics" file with other bytes keeps "base text metadata", without "promote".
  if (!promoteTarget) return { ...row, previewRenderers: others };
  // Where the row lists "promote" it keeps its place there; otherwise it goes to the end.
  const previewRenderers: readonly PreviewRenderer[] = row.previewRenderers.includes("promote")
    ? [...row.previewRenderers]
    : [...others, "promote"];
  // A new object, since the row is shared by all files of its kind.
  return { ...row, previewRenderers, promoteTarget };
}
