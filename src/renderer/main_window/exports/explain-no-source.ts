import type { ReconstructionProbe } from "../../../../shared/exports/export-requests.ts";

/** Why a source can't be given back as the files from which it was imported. Nothing until that is known. */
export function explainNoSource(probe: ReconstructionProbe | undefined): string {
  switch (probe?.reason) {
    case undefined:
      return "";
    case "no-source-archive":
      return "The imported files are no longer kept";
    case "archive-corrupted":
      return "The kept files are damaged";
    case "missing-provenance":
      return "The messages are not kept in their original form";
    default:
      return "Only for Evernote notes and mail archives";
  }
}
