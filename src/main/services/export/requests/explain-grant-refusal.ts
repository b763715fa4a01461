import type { GrantRefusal } from "./output-path-grant-store.ts";

const EXPLANATIONS: Readonly<Record<GrantRefusal, string>> = {
  "grant-required": "Choose a folder for the export first.",
  "grant-already-used": "The folder has been used for an export. Choose it again.",
  "grant-not-found": "The folder was chosen before another vault was opened. Choose it again.",
  "grant-expired": "The folder was chosen too long ago. Choose it again.",
  "grant-path-mismatch": "This is not the folder that was chosen. Choose it again.",
  "grant-vault-mismatch": "The folder was chosen for another vault. Choose it again.",
};

export const explainGrantRefusal = (reason: GrantRefusal): string => EXPLANATIONS[reason];
